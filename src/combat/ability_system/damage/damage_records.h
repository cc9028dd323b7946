#pragma once

#include "combat/ability_system/events/gameplay_event.h"
#include "combat/ability_system/interned_text.h"
#include "combat/ability_system/values/handles.h"
#include "engine/base/vector.h"

#include <cstdint>

namespace game {

enum class GameplayDamageSourceType : std::int32_t {
    Unknown = 0,
    Projectile = 1,
    Ability = 2,
    Effect = 3,
    Seed = 4,
    EnemyAttack = 5,
};

// One hit, as its source asks for it.
struct GameplayDamageRequest {
    EntityHandle source;
    EntityHandle target;
    EffectHandle effect;
    AbilityHandle ability;
    ProjectileHandle projectile;
    float baseDamage = 0;
    float criticalChance = 0;      // in percent
    float criticalMultiplier = 0;  // 0 or less means 1
    std::int32_t damageTypeId = 0;
    InternedText sourceId;  // content id of the source, if known
    GameplayDamageSourceType sourceType = GameplayDamageSourceType::Unknown;
    engine::Vector2 direction;
    engine::Vector3 hitPosition;
    // Carried into every event of the hit.
    GameplayEventFlags flags = GameplayEventFlags::None;
    // Handed through to the events' intValue.
    std::int32_t payloadToken = 0;
    // 0 until the world assigns them: this hit, the one that was being processed when it was asked for, and
    // the first of the chain.
    std::int64_t causeId = 0;
    std::int64_t parentCauseId = 0;
    std::int64_t rootCauseId = 0;
};

// What the combat service worked out. Unless rejected it holds one of the service's contexts, until
// CommitDamage or CancelDamage gives that back.
struct GameplayDamageCalculation {
    float damage = 0;
    float bypassArmorDamage = 0;
    bool isCritical = false;
    bool rejected = false;
    std::int32_t serviceContextIndex = 0;  // -1 for none
    std::int32_t serviceContextGeneration = 0;

    GameplayDamageCalculation() = default;
    GameplayDamageCalculation(float damage_, bool isCritical_, bool rejected_, std::int32_t contextIndex,
                              std::int32_t contextGeneration, float bypassArmorDamage_ = 0)
        : damage(damage_),
          bypassArmorDamage(bypassArmorDamage_),
          isCritical(isCritical_),
          rejected(rejected_),
          serviceContextIndex(contextIndex),
          serviceContextGeneration(contextGeneration) {}
};

// The default one means that nothing happened.
struct GameplayDamageResult {
    float appliedDamage = 0;
    bool killed = false;
    bool committed = false;
    bool hasIntegerResourceAmounts = false;
    std::int64_t healthLost = 0;
    std::int64_t armorAbsorbed = 0;
    std::int64_t overkill = 0;

    GameplayDamageResult() = default;
    GameplayDamageResult(float appliedDamage_, bool killed_, bool committed_)
        : appliedDamage(appliedDamage_), killed(killed_), committed(committed_) {}
    // Committed when it took health or armor.
    GameplayDamageResult(std::int64_t healthLost_, std::int64_t armorAbsorbed_, std::int64_t overkill_,
                         bool killed_)
        : appliedDamage(static_cast<float>(healthLost_)),
          killed(killed_),
          committed(healthLost_ > 0 || armorAbsorbed_ > 0),
          hasIntegerResourceAmounts(true),
          healthLost(healthLost_),
          armorAbsorbed(armorAbsorbed_),
          overkill(overkill_) {}
};

struct GameplayHealingResult {
    float requestedHealing = 0;
    float appliedHealing = 0;
    float overhealing = 0;

    bool Committed() const { return appliedHealing > 0 || overhealing > 0; }
};

}  // namespace game
