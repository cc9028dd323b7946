#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class IDamageable;

// What the food that the player has eaten in the camp does during a run.
class CampFoodRunEffectController {
public:
    // UNBUILT: under the cold cafe, a tower's direct hit may freeze the enemy.
    static void TryApplyColdCafeDirectWeaponHit(SceneObject* /*source*/, IDamageable* /*target*/) {}
};

}  // namespace game
