#pragma once

#include "core/prelude.h"
#include "core/vocabulary/damage_type.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/ref.h"

#include <cstdint>
#include <string>

namespace engine {
class SceneObject;
}

namespace game {

// The numbers of one shot. A bullet copies what it needs, so the shooter may fill the same record again.
struct BulletInfo {
    UnitStandPoint standPoint = UnitStandPoint::none;
    float speed = 0;  // Units a second; 0 or less means the template's.
    std::int32_t damage = 0;
    std::string sourceID;
    Ref<SceneObject> sourceObj;
    float CriHitRate = 0;  // In percent.
    float CriHitDamage = 0;
    DamageType damageType = DamageType::Normal;
    float strenth = 0;                // Of the knockback.
    std::int32_t PenetrationNum = 0;  // Targets passed through before the final hit; negative is unlimited.
    bool isChaseTarget = false;
    float lifeStealRecoveryMultiplier = 1;
};

}  // namespace game
