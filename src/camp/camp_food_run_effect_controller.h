#pragma once

#include <memory>
#include "core/prelude.h"
#include "engine/scene/component.h"
#include "skills/skill_event_manager.h"

namespace engine {
class SceneObject;
}

namespace game {

class IBulletRuntimeEffect;
class PlayerController;

class IDamageable;

// What the food that the player has eaten in the camp does during a run.
class CampFoodRunEffectController : public Component {
public:
    // UNBUILT: under the cold cafe, a tower's direct hit may freeze the enemy.
    static void TryApplyColdCafeDirectWeaponHit(SceneObject* /*source*/, IDamageable* /*target*/) {}
    // UNBUILT: while the cold cafe lasts, the effect that lets the princess's shots freeze.
    static std::shared_ptr<IBulletRuntimeEffect> GetPlayerAttackRuntimeEffect(PlayerController*) {
        return nullptr;
    }
    // UNBUILT: mushroom soup gives active skills one more use.
    static std::int32_t ResolveActiveSkillUseTimes(std::int32_t baseUseTimes) {
        return std::max(baseUseTimes, 0);
    }
    // UNBUILT: food changes the princess's speed and damage, and the cooldowns of active skills.
    static SkillValue ModifySkillEventValue(ESkillTriggerType /*trigger*/, const SkillValue& value,
                                            const SkillValue& /*firstValue*/) {
        return value;
    }
};

}  // namespace game
