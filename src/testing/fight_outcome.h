#pragma once

#include "core/prelude.h"

#include <span>
#include <vector>

// What a fight comes to, in plain numbers, so that a trial can compare it with the same fight under another
// rule.
namespace game {

class FieldItem;

using FightOutcome = std::vector<double>;

// What a player sees without reading a number of a gun: enemies, these items' health and armor, coins and
// tray.
void NoteField(std::span<const Ref<FieldItem>> items, FightOutcome& outcome);
// Weight and attributes, which will show in the fights to come.
void NoteNumbers(const FieldItem& item, FightOutcome& outcome);

}  // namespace game
