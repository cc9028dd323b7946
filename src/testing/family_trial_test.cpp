/*
 * Checks the helpers that run one trial over many members: the exact text of the report, the
 * spread of a sample, and the lists of ids.
 */
#include "testing/family_trial.h"

#include "engine/base/enumerators.h"
#include "engine/base/test_mode.h"

#include <gtest/gtest.h>

#include <set>
#include <stdexcept>

namespace game {
namespace {

TEST(FamilyTrial, NamesEachFaultAndEachExceptionThatIsNoneAnyMore) {
    // Mage fails as excused and leaves no line, Wolf passes and makes its exception a fault, and
    // Absent isn't played, so its exception stays silent.
    const FamilyException exceptions[]{
        {"Mage", "it flies"}, {"Wolf", "it is tame"}, {"Absent", "nobody plays it"}};
    const std::string faults = FaultsAmong(
        {"Archer", "Knight", "Mage", "Rider", "Wolf"},
        [](const std::string& id) -> std::string {
            // A throw counts as this member's fault, and Wolf after it is still played.
            if (id == "Rider") throw std::runtime_error("no horse");
            return id == "Knight" || id == "Mage" ? "unhurt" : "";
        },
        exceptions);
    EXPECT_EQ(faults,
              "Knight: unhurt\n"
              "Rider: the trial failed: no horse\n"
              "Wolf no longer fails, so it needs no exception (it is tame)\n");
}

TEST(FamilyTrial, TakesAnEvenSampleInOrder) {
    // With long tests on, SomeOf returns every member, and the samples below wouldn't match.
    if (LongTests()) GTEST_SKIP() << "All are played.";
    const std::vector<std::string> all{"a", "b", "c", "d", "e", "f", "g", "h"};
    EXPECT_EQ(SomeOf(all, 2), (std::vector<std::string>{"c", "g"}));
    // A member in `always` comes on top of the count, at its place in the order.
    EXPECT_EQ(SomeOf(all, 2, {"a"}), (std::vector<std::string>{"a", "c", "g"}));
    EXPECT_EQ(SomeOf(all, 9), all);
}

TEST(FamilyTrial, EveryFamilyHasMembersAndNoneTwice) {
    for (const Family family : kEvery<Family>) {
        const std::vector<std::string> members = MembersOf(family);
        ASSERT_GE(members.size(), 6u) << static_cast<int>(family);
        // The ASSERT above leaves the test on a short list, so front() has a member to name.
        EXPECT_EQ(std::set(members.begin(), members.end()).size(), members.size()) << members.front();
    }
}

}  // namespace
}  // namespace game
