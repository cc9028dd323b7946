#pragma once

#include "core/vocabulary/mechanism_explanation_type.h"
#include "engine/base/holds.h"

namespace game {

// Whether a tower or gene does what this word stands for, or makes others do it. Its card explains the word
// also where it only makes use of what others do.
template <class ItemRecord>
bool Brings(const ItemRecord& item, MechanismExplanationType word) {
    return engine::Holds(item.MechanismExplanationTypes, word) && !engine::Holds(item.OnlyUses, word);
}

}  // namespace game
