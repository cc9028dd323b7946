#pragma once

#include "combat/ability_system/definitions/ability.h"
#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/statuses/effects/status_hosts.h"

// The statuses that heal.
namespace game {

class AbilitySystemComponent;
class GameplayCatalogSet;

// A fixed heal: at once for an instant effect, else in each period.
class HealingEffectLogic final : public GameplayEffectLogic {
public:
    explicit HealingEffectLogic(float amount) : amount_(amount) {}

    void OnInstant(const Context& context, const GameplayEffectSpec& spec) override;
    void OnPeriodic(const Context& context) override;

private:
    float amount_;
};

// Applies an effect to its owner for each critical hit of the owner's projectiles.
class CriticalHitHealingAbility final : public GameplayEventAbility {
public:
    explicit CriticalHitHealingAbility(EffectRuntimeId healing)
        : GameplayEventAbility(GameplayEventType::DamageCalculated), healing_(healing) {}

    bool CanRebuildPassiveFromSave() const override { return true; }
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override;

private:
    EffectRuntimeId healing_;
};

// The healing of linked genes: the sum of their amounts, at the first one's period, during fights only.
struct RegenerationStatusContent {
    RegenerationStatusContent(GameplayCatalogSet& catalogs, GameplayTagId combatPhase);

    GameplayEffectSpec CreatePeriodicSpec(const GameplaySource& source, float period, float amount) const;

    EffectRuntimeId PeriodicHealing;
};

// An enemy's trait: acid doesn't hurt it, and it heals each second while it stands in some.
struct CorrosionStatusContent {
    CorrosionStatusContent(GameplayCatalogSet& catalogs, ICorrosionStatusHost& host,
                           EffectRuntimeId acidGroundedEffect, GameplayTagId acidGroundedTag);

    // Values up to 1 are fractions, larger ones percentages: 0.3 and 30 are the same.
    GameplayEffectSpec CreateSpec(const GameplaySource& source, float healPercent) const;
    bool IsActive(const AbilitySystemComponent& system) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

// An enemy's trait: each period it heals and sheds wounds.
struct DebridementStatusContent {
    DebridementStatusContent(GameplayCatalogSet& catalogs, IDebridementStatusHost& host,
                             EffectRuntimeId woundState);

    GameplayEffectSpec CreateSpec(const GameplaySource& source, float period, float maximumHealthFraction,
                                  std::int32_t woundStacksPerPeriod) const;

    EffectRuntimeId Effect;
    GameplayTagId StateTag;
};

}  // namespace game
