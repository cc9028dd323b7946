#pragma once

#include "engine/base/function_ref.h"

#include <cstddef>
#include <span>
#include <string>
#include <vector>

// One trial for every member of a family. Most faults sit between two rules that are right by themselves, so
// one chosen pair proves little. Such a trial does what a player does, and compares with something that needs
// no expectation for each member: the same scene without the thing, a bystander, the same board set down
// anew, the numbers before and after saving.
namespace game {

// The ids of all records of a kind, in the alphabet's order.
enum class Family {
    Towers,
    Guns,   // towers that shoot
    Traps,  // towers that strike whoever touches them
    Walls,
    Guards,
    Charms,
    Enemies,
    Traits,
    Obstacles,
    Skills,
    ActiveSkills,
    Bonds,
    Weapons  // the princess's
};
std::vector<std::string> MembersOf(Family family);

// All of them under `./check --long`, otherwise this many, evenly spread, and those in `always`.
std::vector<std::string> SomeOf(std::vector<std::string> members, std::size_t count,
                                const std::vector<std::string>& always = {});

// A member that may fail, with the reason why that is right.
struct FamilyException {
    std::string id, reason;
};

// Plays the trial with each member. It answers what is wrong, or an empty text. What comes out is a line for
// each fault, and one for each exception that was played and no longer fails; empty when all is well:
//     EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Guns), 12), [&](const std::string& id) { … }), "");
std::string FaultsAmong(const std::vector<std::string>& members,
                        FunctionRef<std::string(const std::string&)> trial,
                        std::span<const FamilyException> exceptions = {});

}  // namespace game
