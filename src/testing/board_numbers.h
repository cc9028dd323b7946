#pragma once

#include <map>
#include <string>

// What a board amounts to, so that a trial can compare it with itself and needs no expectation for each unit.
namespace game {

class FieldItem;

using UnitNumbers = std::map<std::string, std::string>;
// By the unit's cell and content.
using BoardNumbers = std::map<std::string, UnitNumbers>;

// Every number that play reads from a unit: attributes, weight, price, links, tags, what its shots carry, and
// what genes have gathered for it.
UnitNumbers ReadNumbers(FieldItem& unit);
// Of every tower and gene that stands on the board. The dragon is one of them.
BoardNumbers ReadBoardNumbers();
// How many stars each unit shows while the pointer is on it.
std::map<std::string, int> CountStars();

// One line for each number that is not the same; empty for equal boards.
std::string DescribeDifferences(const BoardNumbers& before, const BoardNumbers& after);

}  // namespace game
