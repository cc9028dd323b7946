#include "camp/in_run_event_manager.h"
#include "camp/rescue/in_run_event_catalog.h"
#include "core/vocabulary/game_mode.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/enumerators.h"
#include "engine/base/json.h"
#include "engine/base/text.h"
#include "engine/content/content_files.h"
#include "engine/registry/type_info.h"
#include "engine/storage/persistent_directory.h"
#include "field/grid/input/key_board_data.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "save/achievement_save_manager.h"
#include "save/format/save_fields.h"
#include "skills/loot/loot_chest_seed_context.h"
#include "ui/front_end/settings/display_setting.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <set>

namespace game {
namespace {

constexpr const char* kList = "src/save/saved_names.txt";
// Its line in the list. These belong to no record, enumeration or content: settings, files, and what a run
// keeps with its units. Each is a text somewhere in the code.
constexpr const char* kTexts = "Text";

// By file, record, enumeration or kind of content, each with its members and their types or numbers. An id
// has neither.
using Names = std::map<std::string, std::map<std::string, std::string>>;

void AddType(const ValueType* type, Names& names, std::set<const ValueType*>& seen) {
    if (!type || !seen.insert(type).second) return;
    if (const EnumInfo* kinds = type->Enum())
        for (const EnumInfo::Member& member : kinds->Members())
            names[kinds->Name()][member.name] = std::to_string(member.value);
    if (const TypeInfo* record = type->Record())
        for (const FieldInfo& field : record->Fields()) {
            names[record->Name()][field.Name()] = field.Type().Name();
            AddType(&field.Type(), names, seen);
        }
    AddType(type->Element(), names, seen);
}

// One that files hold as a plain number or as a text.
template <class Enum>
void AddEnumeration(const std::string& name, Names& names) {
    for (const Enum value : kEvery<Enum>)
        names[name][std::string(EnumeratorName(value))] = std::to_string(static_cast<int>(value));
}

void AddIds(const JsonValue& record, const std::string& kind, Names& names) {
    for (const char* key : {"ID", "id"})
        if (const JsonValue* id = record.Find(key); id && id->IsText()) names[kind][id->AsText()];
}

// Whatever is bought, found or carried is kept by its id.
void AddContent(Names& names) {
    for (const ContentFile* file : GameContent().FindBelow("SO", "json")) {
        const JsonValue record = ParseJson(ReadTextFile(file->file));
        const JsonValue* kind = record.IsObject() ? record.Find("class") : nullptr;
        if (!kind) continue;
        AddIds(record, kind->AsText(), names);
        if (const JsonValue* parts = record.Find("definitions"); parts && parts->IsArray())
            for (const JsonValue& part : parts->Items()) AddIds(part, kind->AsText(), names);
    }
    for (const std::string_view land : SceneUnlockProgress::SceneIds) names["Land"][std::string(land)];
    for (const InRunEventDefinition& rescue : InRunEventCatalog::All()) {
        names["Rescue"][rescue.EventId];
        names["Rescued"][rescue.NpcId];
    }
}

Names SavedNames() {
    Names names;
    std::set<const ValueType*> seen;
    const auto addFile = [&](const char* file, const std::vector<const SaveField*>& fields) {
        for (const SaveField* field : fields) {
            if (!field->type) continue;
            names[file][std::string(field->key)] = field->type().Name();
            AddType(&field->type(), names, seen);
        }
    };
    addFile("mainsave.json", MainSaveFields());
    addFile("autosave.json", RunFileFields());
    AddType(&ValueTypeOf<SaveFileWrapper>(), names, seen);
    AddType(&ValueTypeOf<AchievementSaveManager::AchievementSaveData>(), names, seen);
    AddEnumeration<AchievementKey>("AchievementKey", names);
    AddEnumeration<EGameMode>("EGameMode", names);
    AddEnumeration<LevelState>("LevelState", names);
    AddEnumeration<InRunEventLifecycle>("InRunEventLifecycle", names);
    AddEnumeration<LootChestType>("LootChestType", names);
    AddEnumeration<LootChestSource>("LootChestSource", names);
    AddEnumeration<ScreenMode>("ScreenMode", names);
    AddEnumeration<EKeyBoardType>("EKeyBoardType", names);
    AddEnumeration<EKeySlot>("EKeySlot", names);
    AddContent(names);
    for (const FilePath& file : {SaveFilePolicy::GetPath(kMainSave), SaveFilePolicy::GetPath(kAutoSave),
                                 AchievementSaveManager::GetSavePath()})
        names["File"][file.lexically_relative(PersistentDirectory()).string()];
    return names;
}

Names ListedNames() {
    Names names;
    for (const std::string& line : Split(ReadTextFile(kList), "\n", EmptyParts::Drop)) {
        const std::vector<std::string> words = Split(line, " ", EmptyParts::Drop);
        for (std::size_t i = 1; i < words.size(); ++i) {
            const std::vector<std::string> parts = Split(words[i], ":");
            names[words[0]][parts[0]] = parts.size() > 1 ? parts[1] : "";
        }
    }
    return names;
}

// What a file names and the game no longer knows is taken for absent, without a word. So a member that got
// another name would be lost from every player's profile, and no test that writes and reads with one program
// could tell. Enumerations of records are saved by number: there another name may go into the list.
TEST(SavedNames, StayAsPlayersHaveThem) {
    Names listed = ListedNames();
    listed.erase(kTexts);
    const Names names = SavedNames();
    for (const auto& [owner, members] : listed)
        for (const auto& [member, type] : members) {
            const auto now = names.find(owner);
            EXPECT_TRUE(now != names.end() && now->second.contains(member) && now->second.at(member) == type)
                << owner << "." << member << " stands in players' files: keep its name"
                << (type.empty() ? "" : " and its " + type) << ". What has left the game for good leaves "
                << kList << ", too.";
        }
    for (const auto& [owner, members] : names) {
        std::string added;
        for (const auto& [member, type] : members)
            if (!listed[owner].contains(member)) added += " " + member + (type.empty() ? "" : ":" + type);
        EXPECT_TRUE(added.empty()) << "Players will have this in their files. Add it to " << kList
                                   << ", to the line that begins with the same word:\n"
                                   << owner << added;
    }
}

TEST(SavedNames, OfNoRecordStandInTheCode) {
    std::string code;
    for (const auto& entry : std::filesystem::recursive_directory_iterator("src"))
        if (const std::string name = entry.path().filename().string();
            (name.ends_with(".cpp") || name.ends_with(".h")) && !name.ends_with("_test.cpp"))
            code += ReadTextFile(entry.path());
    const Names listed = ListedNames();
    ASSERT_TRUE(listed.contains(kTexts));
    for (const auto& [name, type] : listed.at(kTexts))
        EXPECT_TRUE(code.find('"' + name + '"') != code.npos)
            << name << " stands in players' files: keep its name.";
}

}  // namespace
}  // namespace game
