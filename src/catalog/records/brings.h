#pragma once

#include "core/vocabulary/mechanism_explanation_type.h"
#include "engine/base/holds.h"

#include <algorithm>

namespace game {

// Who does what this word stands for does this deed as well: cold venom freezes.
struct KindOfDeed {
    MechanismExplanationType word, deed;
};

inline constexpr KindOfDeed kKindsOfDeeds[] = {
    {.word = MechanismExplanationType::BombSheep, .deed = MechanismExplanationType::Explosion},
    {.word = MechanismExplanationType::BombSheep, .deed = MechanismExplanationType::Sheep},
    {.word = MechanismExplanationType::ColdVenom, .deed = MechanismExplanationType::Freeze},
    {.word = MechanismExplanationType::GreaterColdVenom, .deed = MechanismExplanationType::Freeze},
    {.word = MechanismExplanationType::GreaterRage, .deed = MechanismExplanationType::Rage},
    {.word = MechanismExplanationType::IceLava, .deed = MechanismExplanationType::Lava},
    {.word = MechanismExplanationType::ToxicAcidPool, .deed = MechanismExplanationType::AcidPool}};

// Whether a tower or gene does this, or makes others do it. Its card explains the word also where it only
// makes use of what others do, which counts if `orUses`.
template <class ItemRecord>
bool Brings(const ItemRecord& item, MechanismExplanationType deed, bool orUses = false) {
    const auto does = [&](MechanismExplanationType word) {
        return engine::Holds(item.MechanismExplanationTypes, word) &&
               (orUses || !engine::Holds(item.OnlyUses, word));
    };
    return does(deed) || std::ranges::any_of(kKindsOfDeeds, [&](const KindOfDeed& kind) {
               return kind.deed == deed && does(kind.word);
           });
}

}  // namespace game
