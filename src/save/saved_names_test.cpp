#include "engine/base/text.h"
#include "engine/registry/type_info.h"
#include "save/format/save_fields.h"

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <set>

namespace game {
namespace {

constexpr const char* kList = "src/save/saved_names.txt";

// By record or enumeration, each with its members and their types or numbers.
using Names = std::map<std::string, std::map<std::string, std::string>>;

void Collect(const ValueType* type, Names& names, std::set<const ValueType*>& seen) {
    if (!type || !seen.insert(type).second) return;
    if (const EnumInfo* kinds = type->Enum())
        for (const EnumInfo::Member& member : kinds->Members())
            names[kinds->Name()][member.name] = std::to_string(member.value);
    if (const TypeInfo* record = type->Record())
        for (const FieldInfo& field : record->Fields()) {
            names[record->Name()][field.Name()] = field.Type().Name();
            Collect(&field.Type(), names, seen);
        }
    Collect(type->Element(), names, seen);
}

Names SavedNames() {
    Names names;
    std::set<const ValueType*> seen;
    for (const auto& fields : {MainSaveFields(), RunFileFields()})
        for (const SaveField* field : fields)
            if (field->type) Collect(&field->type(), names, seen);
    return names;
}

Names ListedNames() {
    Names names;
    std::ifstream file(kList);
    for (std::string line; std::getline(file, line);) {
        const std::vector<std::string> words = Split(line, " ", EmptyParts::Drop);
        for (std::size_t i = 1; i < words.size(); ++i) {
            const std::size_t colon = words[i].find(':');
            names[words[0]][words[i].substr(0, colon)] = words[i].substr(colon + 1);
        }
    }
    return names;
}

// What a record's file doesn't name is taken for absent, without a word. So a member that got another name
// would be lost from every player's profile, and no test that writes and reads with one program could tell.
TEST(SavedNames, StayAsPlayersHaveThem) {
    const Names names = SavedNames(), listed = ListedNames();
    for (const auto& [owner, members] : listed)
        for (const auto& [member, type] : members) {
            const auto now = names.find(owner);
            EXPECT_TRUE(now != names.end() && now->second.contains(member) && now->second.at(member) == type)
                << owner << "." << member << " stands in players' files: keep its name and its " << type
                << ".";
        }
    for (const auto& [owner, members] : names) {
        std::string line = owner;
        for (const auto& [member, type] : members) line += " " + member + ":" + type;
        const auto before = listed.find(owner);
        EXPECT_TRUE(before != listed.end() && before->second.size() >= members.size())
            << "What is new in it wants a place in " << kList << ":\n"
            << line;
    }
}

}  // namespace
}  // namespace game
