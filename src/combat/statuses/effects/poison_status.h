/*
 * Declares how poison is set up, run and connected to the game. The content object registers the
 * effect once and then builds specs; after a spec is applied, the ability system drives the logic
 * through its overrides, and the logic asks the service for numbers and reports back to it.
 * Outside callers use the logic directly only to settle damage early, count the remaining ticks or
 * take stacks away. The logic keeps a plain reference to the service, so the service must outlive
 * it.
 */
#pragma once

#include <memory>
#include <optional>

#include "combat/ability_system/definitions/effect_logic.h"
#include "combat/ability_system/events/event_router.h"
#include "combat/statuses/effects/poison_effect_state.h"

namespace game {

class GameplayCatalogSet;

// The constructor is the only way to build one from values, so a new config has passed the check
// for a positive duration and period. The fields stay writable afterwards and are not checked
// again.
struct PoisonConfig {
    float DefaultDuration = 0;  // seconds
    float Period = 0;           // seconds between two ticks
    std::int32_t DamageTypeId = 0;

    PoisonConfig(float defaultDuration, float period, std::int32_t damageTypeId);
};

// Who is credited with poison damage.
struct PoisonDamageSource {
    // Stays at its default when no source can be resolved; the hit then carries just the fallback
    // id.
    EntityHandle Entity;
    InternedText SourceId;
};

// What the poison needs of the game.
class IPoisonGameplayService {
public:
    virtual ~IPoisonGameplayService() = default;
    virtual bool CanApplyPoison(EntityHandle target) = 0;
    // The returned number, not the argument, is added to the stacks.
    virtual std::int32_t ResolveIncomingPoisonStacks(std::int32_t stacks) = 0;
    // Both stack arguments receive the same total at present. A result of 0 or less means that no
    // hit is submitted.
    virtual std::int32_t ResolvePeriodicDamage(EntityHandle target, std::int32_t effectiveStack,
                                               std::int32_t totalStack, float damagePerStack,
                                               std::int32_t triggerCount) = 0;
    virtual float ResolveCriticalChance() = 0;  // in percent
    virtual float ResolveCriticalMultiplier() = 0;
    // Also asked with 0 when the poison ends, so it needs an answer for that count too.
    virtual float ResolveSlowPercent(std::int32_t totalStack) = 0;
    virtual void SetSlowPercent(EntityHandle target, float percent) = 0;
    // The added count is never negative; when stacks fall it is 0 and the change shows only in
    // previous and current. A restored poison is not reported here.
    virtual void NotifyStackChanged(EntityHandle target, std::int32_t previous, std::int32_t current,
                                    std::int32_t added) = 0;
    // Asked when the hit is built and again for the shares once it is committed, so the answer may
    // change in between. An empty result means that the source gets no credit.
    virtual std::optional<PoisonDamageSource> TryResolveDamageSource(
        const PoisonSourceContribution& contribution) = 0;
    // Called once per credited share, with damage of at least 1. An implementation may settle more
    // poison during the call; the split is written to cope with that.
    virtual void ReportDamage(EntityHandle target, const PoisonSourceContribution& contribution,
                              std::int32_t damage) = 0;
    virtual void RegisterEffect(EntityHandle target, EffectHandle effect) = 0;
    // Called on removal and on both rollbacks, without a check that RegisterEffect was ever
    // reached.
    virtual void UnregisterEffect(EntityHandle target, EffectHandle effect) = 0;
};

// All poison on a target is one effect. Each tick is one hit, whose damage is shared out among the sources
// once it is committed.
class PoisonGameplayEffectLogic final : public GameplayEffectLogic, public IGameplayEventReceiver {
public:
    // The custom event that tells the target of new stacks.
    static constexpr std::int32_t StacksAddedEventId = 1002;

    PoisonGameplayEffectLogic(IPoisonGameplayService& service, GameplayTagId plaguedTag)
        : service_(service), plaguedTag_(plaguedTag) {}

    // Deals the damage of so many ticks at once; the poison stays.
    bool SettleDamage(AbilitySystemComponent& target, const ActiveGameplayEffect& effect,
                      const PoisonConfig& config, std::int32_t triggerCount);
    // Tells how many went.
    std::int32_t RemoveStacks(AbilitySystemComponent& target, const ActiveGameplayEffect& effect,
                              std::int32_t requested, GameplayEffectRemovalReason reasonWhenZero);
    // Works from the effect's times alone and counts the ticks still due before expiry, which a
    // caller can pass to SettleDamage as the trigger count.
    static std::int32_t GetRemainingTriggerCount(const ActiveGameplayEffect& effect,
                                                 const PoisonConfig& config);

    using GameplayEffectLogic::CalculateCustomStack;
    using GameplayEffectLogic::CanApply;
    bool CanApply(AbilitySystemComponent& target, const GameplayEffectSpec& spec) override;
    std::int32_t CalculateCustomStack(const Context& context, const GameplayEffectSpec& spec,
                                      std::int32_t currentStacks) override;
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override;
    void OnAddedRollback(const Context& context) override;
    void OnRestored(const Context& context, const GameplayEffectSpec& spec) override;
    void OnRestoreRollback(const Context& context) override;
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t previous,
                  std::int32_t current) override;
    void OnStackAdjusted(const Context& context, std::int32_t previous, std::int32_t current) override;
    void OnPeriodic(const Context& context) override;
    std::int32_t OnSourceInvalidated(const Context& context, EntityHandle source,
                                     std::int32_t currentStacks) override;
    void OnRemoved(const Context& context, GameplayEffectRemovalReason reason) override;
    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override;

private:
    // Begin registers the listeners and the effect once the state is filled; End clears the shares
    // and takes the effect back from the service.
    void Begin(const Context& context);
    void End(const Context& context);
    void UpdateStackState(EntityHandle target, std::int32_t previous, std::int32_t current,
                          std::int32_t added);
    void SendStacksAdded(const Context& context, const GameplayEffectSpec& cause, std::int32_t added);
    // True means that the captured shares now wait for, or have already met, the hit's event; on
    // false or an exception the slot has been given back.
    bool QueueDamage(AbilitySystemComponent& target, EffectHandle effect, PoisonEffectState& state,
                     const PoisonConfig& config, std::int32_t triggerCount);
    std::int32_t ApplyPlaguedMultiplier(const AbilitySystemComponent& target, std::int32_t damage) const;
    PoisonDamageSource ResolvePrimarySource(const PoisonEffectState& state);
    void SplitDamage(EntityHandle target, const PoisonEffectState& state, std::int32_t token,
                     std::int32_t damage);

    IPoisonGameplayService& service_;
    // An active effect with this tag on the target raises the poison damage by its percentage.
    GameplayTagId plaguedTag_;
    InternedText unknownSourceId_ = "Poison";
    // The last id drawn. It is shared by all targets, so that events of different poisons do not
    // get the same one until the counter starts over.
    std::int64_t nextStackRootCauseId_ = 0;
};

struct PoisonStatusContent {
    PoisonStatusContent(GameplayCatalogSet& catalogs, IPoisonGameplayService& service,
                        const PoisonConfig& config);

    // Throws unless stacks, duration and damage per stack are all positive. Whether the target may
    // be poisoned is decided only on application, by CanApply.
    GameplayEffectSpec CreateSpec(const GameplaySource& source, std::int32_t stackDelta, float duration,
                                  float damagePerStack,
                                  GameplayEffectSpecFlags flags = GameplayEffectSpecFlags::None,
                                  std::int64_t rootCauseId = 0) const;
    // The same without any check of the values.
    GameplayEffectSpec CreateUncheckedSpec(const GameplaySource& source, std::int32_t stackDelta,
                                           float duration, float damagePerStack,
                                           GameplayEffectSpecFlags flags) const;

    // A copy for callers of SettleDamage and GetRemainingTriggerCount, which take the config as an
    // argument; ticks read the catalog's entry instead.
    PoisonConfig Config;
    EffectRuntimeId Effect;
    EffectConfigHandle ConfigHandle;
    GameplayTagId StateTag;
    // Kept under its concrete type, because settling and removing stacks are not part of the
    // overrides.
    std::shared_ptr<PoisonGameplayEffectLogic> Logic;
};

}  // namespace game
