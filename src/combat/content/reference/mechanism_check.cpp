/*
 * Goes through JSON records and collects one line of text for each fault in their mechanism texts.
 * CheckMechanisms hands the records below SO, by their class, and the rows of the trait table to a
 * single MechanismCheck, which gathers lines until TakeFaults moves them out. CheckField parses a
 * text, asks the families for faults, and only when they have none runs the source's own parse and
 * asks whether a table knows the id. Wanted completes a line with what DescribeMechanisms says of
 * the value, so it depends on the layout of that text.
 */
#include "combat/content/obstacles/obstacle_configuration.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/content/reference/mechanism_families.h"
#include "combat/content/reference/mechanism_reference.h"
#include "engine/content/content_text.h"

#include <algorithm>
#include <set>

namespace game {
namespace {

constexpr const char* kTraitTable = "DataTable/JsonData/EnemyTag";

// What the value, or the text as a whole, should be. The rules' own words are Chinese.
std::string Wanted(std::string_view id, std::string_view field, std::optional<std::int32_t> position) {
    // Built once and kept for later faults. The title starts with a newline so that it matches
    // only at the start of a line, and the newline put in front lets the very first line match
    // too.
    static const std::string all = "\n" + DescribeMechanisms();
    const std::string title = "\n" + std::string(id) + " " + std::string(field) + ": ";
    std::size_t begin = all.find(title);
    if (begin == all.npos) return {};
    begin += title.size();
    // Its values follow, each on an indented line.
    for (std::int32_t line = -1; line < position.value_or(-1); ++line) {
        // After the last line, find gives npos and adding 1 wraps to 0, where the leading newline
        // fails the test for indentation.
        begin = all.find('\n', begin) + 1;
        if (all.compare(begin, 2, "  ") != 0) return {};
    }
    // Skips the indentation and the printed position: "  1  linked towers" is taken from "linked"
    // on.
    if (position) begin = all.find_first_not_of(" 0123456789", begin);
    const std::string text = all.substr(begin, all.find('\n', begin) - begin);
    return " Wanted: " + (text == "must be empty" ? "nothing" : text);
}

class MechanismCheck {
public:
    // Rows without an ID are passed over. A class with several texts is checked once for each, as
    // a tower is for MechParams and TagParams.
    void CheckRow(const ContentText& text, const JsonValue& row, std::string_view className) {
        const JsonValue* id = row.Find("ID");
        if (!id) return;
        for (const MechanismSource& source : MechanismSources())
            if (source.className == className) CheckField(text, row, *id, source);
    }
    std::vector<std::string> TakeFaults() { return std::move(faults_); }

private:
    void CheckField(const ContentText& text, const JsonValue& row, const JsonValue& id,
                    const MechanismSource& source) {
        const JsonValue* written = row.Find(source.field);
        // A record that lacks the field is checked as if its text were empty, and the fault then
        // points at the ID.
        const std::string place = text.Place(written ? *written : id) + std::string(source.field) + " of ";
        CombatConfigurationSnapshot snapshot;
        try {
            snapshot =
                CombatConfigurationSnapshot::Parse(id.AsText(), written ? written->AsText() : std::string());
        } catch (const Error&) {
            return;  // The check of all records tells of texts that can't be read at all.
        }
        // Rows and descriptions are searched by this id, while parse and the printed line take the
        // id as written.
        const std::string normalId = IdFor(source, id.AsText());
        const std::size_t before = faults_.size();
        // Several families may stumble over one value in the same words.
        std::set<std::string> told;
        for (const MechanismFamily* family : source.families())
            for (const MechanismFault& fault : family->Check(normalId, snapshot.Values())) {
                const std::string at =
                    fault.position ? ", position " + std::to_string(*fault.position) : std::string();
                std::string line = place + id.AsText() + at + ": " + fault.message +
                                   Wanted(normalId, source.field, fault.position);
                if (told.insert(line).second) faults_.push_back(std::move(line));
            }
        // Parsing now would meet one of these faults again and tell it twice.
        if (faults_.size() > before) return;
        // What only several values together break.
        try {
            source.parse(id.AsText(), snapshot.Values());
        } catch (const Error& failure) {
            faults_.push_back(place + id.AsText() + ": " + failure.Message() +
                              Wanted(normalId, source.field, {}));
            return;
        }
        const auto readsIt = [&](const MechanismFamily* family) {
            return family->TryFindRow(normalId, snapshot.Values().size()) != nullptr;
        };
        // An empty text for an id without a row is fine; only values that nobody reads are a
        // fault.
        if (!snapshot.Values().empty() && std::ranges::none_of(source.families(), readsIt))
            faults_.push_back(place + id.AsText() + ": no table of the rules reads them");
    }

    static std::string IdFor(const MechanismSource& source, const std::string& id) {
        return source.className == "ObstacleDataSO"
                   ? std::string(ObstacleRuntimeConfiguration::NormalizeId(id))
                   : id;
    }

    // Shared by the rows of a whole run. TakeFaults moves it out, so it belongs after the last
    // row.
    std::vector<std::string> faults_;
};

}  // namespace

std::vector<std::string> CheckMechanisms(const ContentFiles& files) {
    MechanismCheck check;
    for (const ContentFile* file : files.FindBelow("SO", "json")) {
        const ContentText text(*file);
        if (const JsonValue* className = text.Json().Find("class"))
            check.CheckRow(text, text.Json(), className->AsText());
    }
    if (const ContentFile* traits = files.TryFind(kTraitTable, "json")) {
        const ContentText text(*traits);
        // The class name is given here because the rows of this table are looked up without a
        // "class" of their own.
        for (const JsonValue& row : text.Json().Items()) check.CheckRow(text, row, "EnemyTag");
    }
    return check.TakeFaults();
}

}  // namespace game
