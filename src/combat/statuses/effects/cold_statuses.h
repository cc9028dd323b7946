#pragma once

#include <memory>

#include "combat/ability_system/definitions/effect_types.h"
#include "combat/statuses/effects/status_hosts.h"
#include "combat/unit_state/schema/control_rule_schema.h"

// Freezing and slowing, and what resists them.
namespace game {

class GameplayCatalogSet;

// A frozen enemy stands still and is heavier. A further freeze sets the time anew and keeps the first mass.
struct FrozenStatusContent {
    // The custom event that tells the target of each freeze.
    static constexpr std::int32_t AppliedEventId = 1001;
    static constexpr float DefaultMassFactor = 2;

    FrozenStatusContent(GameplayCatalogSet& catalogs, IFrozenStatusHost& host, GameplayTagId debuffImmunity);

    // A negative duration never ends. `accumulate` adds the time that a running freeze has left.
    GameplayEffectSpec CreateSpec(const GameplaySource& source, float duration, float massFactor,
                                  bool accumulate,
                                  GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None,
                                  std::int64_t rootCauseId = 0) const;

    EffectRuntimeId Effect;
    // A wait between two freezes that can be saved. The bosses of the game keep theirs in EnemyBoss instead.
    EffectRuntimeId BossGate;
    GameplayTagId StateTag;
    GameplayTagId Immunity;
};

// Up to four stacks of −15 % move speed. The latest application's strength counts for all of them.
struct SlowStatusContent {
    static constexpr std::int32_t MaximumStacks = 4;
    static constexpr float ModifierPerStack = -0.15f;

    SlowStatusContent(GameplayCatalogSet& catalogs, GameplayAttributeId moveSpeed, ISlowStatusHost& host,
                      GameplayTagId debuffImmunity);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, std::int32_t stacks, float duration,
                                  float strength,
                                  GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None,
                                  std::int64_t rootCauseId = 0) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
    GameplayTagId ImmunityTag;
};

// An enemy's trait. Reductions run from 0 to 1.
class ColdResistanceStatusContent {
public:
    ColdResistanceStatusContent(GameplayCatalogSet& catalogs, const ControlRuleSchema& rules);

    GameplayEffectSpec CreateSlowReductionSpec(const GameplaySource& source, float reduction) const;
    GameplayEffectSpec CreateFrozenDurationReductionSpec(const GameplaySource& source, float reduction) const;
    bool BlocksSlowDown(const AbilitySystemComponent& owner) const;
    float GetFrozenDurationScale(const AbilitySystemComponent& owner) const;

    EffectRuntimeId SlowReductionEffect;
    EffectRuntimeId FrozenDurationReductionEffect;

private:
    ControlRuleSchema rules_;
};

}  // namespace game
