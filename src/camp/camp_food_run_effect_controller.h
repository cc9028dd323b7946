#pragma once

#include <memory>
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class IBulletRuntimeEffect;
class PlayerController;

class IDamageable;

// What the food that the player has eaten in the camp does during a run.
class CampFoodRunEffectController {
public:
    // UNBUILT: under the cold cafe, a tower's direct hit may freeze the enemy.
    static void TryApplyColdCafeDirectWeaponHit(SceneObject* /*source*/, IDamageable* /*target*/) {}
    // UNBUILT: while the cold cafe lasts, the effect that lets the princess's shots freeze.
    static std::shared_ptr<IBulletRuntimeEffect> GetPlayerAttackRuntimeEffect(PlayerController*) {
        return nullptr;
    }
};

}  // namespace game
