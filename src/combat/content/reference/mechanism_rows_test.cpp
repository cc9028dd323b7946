/*
 * Tests the rows of the rules without any content files. For each id it builds the shortest list
 * that fits, then damages it and compares what the source's parse throws with what Check of the
 * families reports. The other tests look the ids up in the catalog and make sure that rows of one
 * family can be told apart.
 */
#include "combat/content/definitions/content_catalog.h"
#include "combat/content/reference/mechanism_families.h"
#include "engine/base/error.h"

#include <gtest/gtest.h>

#include <set>

namespace game {
namespace {

// An empty string stands for a list that parsed without an Error.
std::string FailureOf(const MechanismSource& source, std::string_view id, MechanismValues values) {
    try {
        source.parse(id, values);
    } catch (const Error& failure) {
        return failure.Message();
    }
    return {};
}

// The fault that reading meets first, as the checker of content tells it.
std::string FirstFault(const MechanismSource& source, std::string_view id, MechanismValues values) {
    // Families are asked in their listed order, which has to be the order in which parse reads
    // them for the messages to match.
    for (const MechanismFamily* family : source.families()) {
        const auto faults = family->Check(id, values);
        if (!faults.empty()) return faults[0].message;
    }
    return {};
}

// The shortest list that all families of the id take: ones, and a text where one is wanted.
std::vector<TableValue> ShortestList(const MechanismSource& source, std::string_view id) {
    std::vector<TableValue> values;
    for (const MechanismFamily* family : source.families()) {
        // The last of several rows is the one for short lists.
        const MechanismRow* row = family->TryFindRow(id, 0);
        if (!row) continue;
        // The list only grows, so the most demanding family decides. A row that asks for 2 values
        // but reads position 4 gives a list of 5.
        values.resize(std::max(values.size(), static_cast<std::size_t>(row->count.least)), 1.0f);
        for (const MechanismRead& read : row->reads) {
            // Optional values would make the list longer than it needs to be.
            if (read.isOptional) continue;
            const auto at = static_cast<std::size_t>(read.position);
            values.resize(std::max(values.size(), at + 1), 1.0f);
            if (read.as == ReadAs::Text) values[at] = "E_Corpse";
        }
    }
    return values;
}

// Several families or rows may name the same id; the set has it tested once.
std::set<std::string_view> IdsOf(const MechanismSource& source) {
    std::set<std::string_view> ids;
    for (const MechanismFamily* family : source.families())
        for (const MechanismRow* row : family->Rows()) ids.insert(row->ids.begin(), row->ids.end());
    return ids;
}

TEST(MechanismRows, EveryIdTakesAFittingListAndRefusesOthers) {
    for (const MechanismSource& source : MechanismSources())
        for (const std::string_view id : IdsOf(source)) {
            SCOPED_TRACE(std::string(id) + " " + std::string(source.field));
            std::vector<TableValue> values = ShortestList(source, id);
            EXPECT_EQ(FailureOf(source, id, values), "");
            // Nothing can be cut off or replaced in an empty list.
            if (values.empty()) continue;

            // One value fewer than the shortest list must be refused, and the complaint must name
            // the full length, which shows that ShortestList added nothing needless.
            const std::vector<TableValue> tooShort(values.begin(), values.end() - 1);
            const std::string complaint = FailureOf(source, id, tooShort);
            EXPECT_EQ(complaint,
                      std::string(id) + " 需要至少 " + std::to_string(values.size()) + " 个机制参数。");
            EXPECT_EQ(complaint, FirstFault(source, id, tooShort));

            for (TableValue& value : values) {
                // Puts a bool in one place at a time and restores the value afterwards, so that
                // each comparison is about a single wrong value. The two messages are compared
                // instead of asking for a failure, so a position that no row reads can pass with
                // both empty.
                const TableValue fitting = std::exchange(value, true);
                EXPECT_EQ(FailureOf(source, id, values), FirstFault(source, id, values));
                value = fitting;
            }
        }
}

TEST(MechanismRows, AreAboutContentThatExists) {
    for (const MechanismSource& source : MechanismSources()) {
        // The ids of enemy traits aren't looked up in this catalog.
        if (source.className == "EnemyTag") continue;
        for (const std::string_view id : IdsOf(source))
            EXPECT_TRUE(CombatContentDefinitionCatalog::IsKnown(id)) << id;
    }
}

TEST(MechanismRows, FamiliesNameEachIdOnceForAList) {
    for (const MechanismSource& source : MechanismSources())
        for (const MechanismFamily* family : source.families()) {
            // The key includes the least count because an id may have several rows for lists of
            // different lengths. The set starts anew for each family, so genes and coatings may
            // share an id.
            std::set<std::pair<std::string_view, std::int32_t>> seen;
            for (const MechanismRow* row : family->Rows())
                for (const std::string_view id : row->ids)
                    EXPECT_TRUE(seen.emplace(id, row->count.least).second)
                        << family->Traits().title << " names " << id << " twice";
        }
}

}  // namespace
}  // namespace game
