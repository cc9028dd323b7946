#pragma once

#include "core/prelude.h"

namespace game {

// The weapon skill that lets repairs reach the dragon.
class WeaponSkill_ArtificialHeart {
public:
    // UNBUILT: must say whether the skill is active.
    static bool CanTreatBasement() { return false; }
};

}  // namespace game
