/*
 * Holds three statuses that work around poison: one stores a percentage for poison damage, one
 * turns poison stacks into freezes, and one removes poison stacks each period. Each content struct
 * registers its definitions and then makes specs from them. One logic object serves all targets of
 * a definition, so what differs by target lives in the active effect, as custom state or
 * magnitude. The freezing status is driven by events: added poison leads to freezes, and in the
 * greater form freezes lead back to poison, with the cause id passed along both ways.
 */
#include "combat/statuses/effects/poison_companions.h"

#include <algorithm>

#include "combat/statuses/effects/cold_statuses.h"
#include "combat/statuses/effects/poison_status.h"
#include "combat/statuses/effects/status_parts.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"

namespace game {

using namespace status_parts;

namespace {

struct PlaguedEffectState final : ICustomEffectState {
    float DamageMultiplierPercent = 0;

    void Reset() override { DamageMultiplierPercent = 0; }
    std::string Capture(IGameplayPersistentEntityResolver&) const { return ToText(DamageMultiplierPercent); }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        if (!TryParseFloat(data, DamageMultiplierPercent) || !IsNonNegative(DamageMultiplierPercent))
            ThrowInvalidOperation("瘟疫状态存档的毒伤倍率无效。");
    }
};
using PlaguedEffectStatePool = SavedStatePool<PlaguedEffectState>;

class PlaguedGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit PlaguedGameplayEffect(IPlaguedStatusHost& host) : host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        return IsNonNegative(spec.magnitude) && host_.CanApplyPlagued(TargetOf(context));
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        // Stored before the host hears that the status is active, so a host that looks the
        // percentage up at once finds the new value.
        StateOf<PlaguedEffectState>(context).DamageMultiplierPercent = spec.magnitude;
        SwitchOn(context, spec);
    }
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        // The higher percentage wins: 20 merged with 10 stays 20, merged with 35 it becomes 35.
        // The host isn't called, as it is only told whether the status is active and not how
        // strong it is.
        float& percent = StateOf<PlaguedEffectState>(context).DamageMultiplierPercent;
        percent = std::max(percent, spec.magnitude);
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.SetPlaguedActive(TargetOf(context), true);
    }
    void SwitchOff(const Context& context) override { host_.SetPlaguedActive(TargetOf(context), false); }

    IPlaguedStatusHost& host_;
};

struct ColdVenomEffectState final : ICustomEffectState {
    static constexpr std::int32_t PoisonStacksPerFreeze = 6;

    // Stacks not yet turned into a freeze, from 0 to 5. FreezeForPoison keeps the count in that
    // range by taking the remainder, and Restore refuses anything outside it.
    std::int32_t PendingPoisonStacks = 0;
    // The last freeze that was answered with poison. Each frozen effect numbers its own causes from −1, so
    // the cause alone doesn't tell two freezes apart.
    EffectHandle LastPoisonedFrozenEffect;
    std::int64_t LastPoisonedFrozenRootCauseId = 0;

    // Clears the remembered freeze along with the count. Capture saves the count alone, so the
    // remembered freeze doesn't survive in a save.
    void Reset() override { *this = {}; }
    std::string Capture(IGameplayPersistentEntityResolver&) const { return ToText(PendingPoisonStacks); }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        if (!TryParseInt32(data, PendingPoisonStacks) || PendingPoisonStacks < 0 ||
            PendingPoisonStacks >= PoisonStacksPerFreeze)
            ThrowInvalidOperation("寒毒状态存档的累计余数无效。");
    }
};
using ColdVenomEffectStatePool = SavedStatePool<ColdVenomEffectState>;

// The lesser and the greater form are two instances, each with its own tag. Each finds its state
// by that tag, so a target that carries both has a separate count for each.
class ColdVenomGameplayEffect final : public GameplayEffectLogic, public IGameplayEventReceiver {
public:
    ColdVenomGameplayEffect(std::shared_ptr<const PoisonStatusContent> poison, EffectRuntimeId frozenEffect,
                            GameplayTagId stateTag, IColdVenomStatusHost& host, bool greater)
        : poison_(std::move(poison)),
          frozenEffect_(frozenEffect),
          stateTag_(stateTag),
          host_(host),
          greater_(greater) {}

    bool CanApply(const Context& context, const GameplayEffectSpec&) override {
        return host_.CanApplyColdVenom(TargetOf(context));
    }
    void OnAdded(const Context& context, const GameplayEffectSpec&) override { Listen(context); }
    // A restored effect has to register again, since the saved text holds only the stack count and
    // no listeners.
    void OnRestored(const Context& context, const GameplayEffectSpec&) override { Listen(context); }

    void ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) override {
        const ActiveGameplayEffect* effect = owner.TryGetActiveEffectWithTag(stateTag_);
        auto* state = TryStateOf<ColdVenomEffectState>(effect);
        // This check has to come before effect->source is used, as the lookup by tag can come back
        // empty.
        if (!state || event.type != GameplayEventType::Custom) return;
        if (event.customEventId == PoisonGameplayEffectLogic::StacksAddedEventId)
            FreezeForPoison(owner, effect->source, *state, event);
        else if (greater_ && event.customEventId == FrozenStatusContent::AppliedEventId)
            PoisonForFreeze(owner, effect->source, *state, event);
    }

private:
    static constexpr float FrozenDuration = 0.75f;
    static constexpr float FrozenMassFactor = 2;
    // Poison that grows with armor can bring any number of stacks at once, and each freeze raises events.
    static constexpr std::int64_t kMostFreezesAtOnce = 1000;

    void Listen(const Context& context) {
        context.RegisterEvent(GameplayEventType::Custom, PoisonGameplayEffectLogic::StacksAddedEventId, 0,
                              this);
        if (greater_)
            context.RegisterEvent(GameplayEventType::Custom, FrozenStatusContent::AppliedEventId, 0, this);
    }

    void FreezeForPoison(AbilitySystemComponent& owner, GameplaySource source, ColdVenomEffectState& state,
                         const GameplayEvent& event) {
        // Added in 64 bits, because 5 pending stacks plus the largest 32-bit count would overflow.
        // With 4 pending and 15 new the total is 19, so 3 freezes follow and 1 stack stays
        // pending. A negative count adds nothing.
        const std::int64_t total = std::int64_t{state.PendingPoisonStacks} + std::max(0, event.intValue);
        // Stored before any freeze is applied: in the greater form a freeze can bring more poison,
        // which must be added to the new remainder and not spend the same stacks twice.
        state.PendingPoisonStacks =
            static_cast<std::int32_t>(total % ColdVenomEffectState::PoisonStacksPerFreeze);
        // Freezes beyond the cap are dropped, not put off, since the remainder was taken from the
        // whole total: 6602 stacks with none pending would make 1100 freezes, but 1000 happen and
        // 2 stacks stay pending.
        const std::int64_t freezes =
            std::min(total / ColdVenomEffectState::PoisonStacksPerFreeze, kMostFreezesAtOnce);
        if (freezes < 1) return;
        const float duration = host_.ResolveColdVenomFrozenDuration(owner.Owner(), FrozenDuration);
        // When the host resolves the duration to zero or less, no freeze comes, yet the stacks are
        // already spent.
        if (!IsPositive(duration)) return;

        GameplayEffectSpec spec = MakeSpec(frozenEffect_, source, duration, FrozenMassFactor);
        if (HasAny(event.flags, GameplayEventFlags::TriggeredByFrozen))
            spec.flags = SpecFlags::TriggeredByFrozen;
        // PoisonForFreeze compares this id, so it has to be the one that came with the poison.
        spec.rootCauseId = event.rootCauseId;
        for (std::int64_t freeze = 0; freeze < freezes; ++freeze) owner.ApplyEffect(spec);
    }

    // The stack carries the freeze's cause, and so does a freeze that it completes: that ends the circle.
    void PoisonForFreeze(AbilitySystemComponent& owner, GameplaySource source, ColdVenomEffectState& state,
                         const GameplayEvent& event) {
        // Say a freeze with cause 7 is answered by a stack that completes a set of six. The freeze
        // that follows has cause 7 as well, and if it belongs to the same frozen effect, both
        // values match and no further stack is added.
        if (event.effect == state.LastPoisonedFrozenEffect &&
            event.rootCauseId == state.LastPoisonedFrozenRootCauseId)
            return;
        // Recorded before the poison is applied, because that call can lead to another freeze and
        // so back to this method.
        state.LastPoisonedFrozenEffect = event.effect;
        state.LastPoisonedFrozenRootCauseId = event.rootCauseId;
        const float duration =
            host_.ResolveColdVenomPoisonDuration(owner.Owner(), poison_->Config.DefaultDuration);
        if (!IsPositive(duration)) return;
        owner.ApplyEffect(poison_->CreateSpec(
            source, 1, duration, 1,
            SpecFlags::PeriodicDamage | SpecFlags::FromProjectile | SpecFlags::TriggeredByFrozen,
            event.rootCauseId));
    }

    std::shared_ptr<const PoisonStatusContent> poison_;
    EffectRuntimeId frozenEffect_;
    GameplayTagId stateTag_;
    IColdVenomStatusHost& host_;
    bool greater_;
};

class PoisonCleanseLogic final : public GameplayEffectLogic {
public:
    explicit PoisonCleanseLogic(GameplayTagId poisonTag) : poisonTag_(poisonTag) {}

    void OnPeriodic(const Context& context) override {
        const ActiveGameplayEffect* resistance = ActiveOf(context);
        const ActiveGameplayEffect* poison = context.target->TryGetActiveEffectWithTag(poisonTag_);
        if (!resistance || !poison) return;
        // Rounds up, so a percentage above 0 takes at least one stack: 7 stacks at 30 percent give
        // 2.1, so 3 go and 4 stay. Multiplying in double before dividing keeps whole results
        // whole: 10 stacks at 30 percent give exactly 3, which rounding up leaves alone.
        const std::int32_t cleansed =
            ToInt32(std::ceil(poison->stackCount * static_cast<double>(resistance->magnitude) / 100));
        // At 0 percent nothing is cleansed, and the poison's stack count isn't set at all.
        if (cleansed >= 1)
            context.target->SetEffectStackCount(poison->handle, std::max(0, poison->stackCount - cleansed),
                                                RemovalReason::Dispelled);
    }

private:
    GameplayTagId poisonTag_;
};

}  // namespace

PlaguedStatusContent::PlaguedStatusContent(GameplayCatalogSet& catalogs, IPlaguedStatusHost& host) {
    StateTag = catalogs.tags.Register("State.Debuff.Plagued");
    Effect = Register(
        catalogs, {.assetId = "GameplayEffect.Debuff.Plagued",
                   .durationType = DurationType::Duration,
                   .duration = 2,
                   .effectTags = {StateTag},
                   .grantedTags = {StateTag},
                   .stacking = OneStack(DurationRefresh::OnSuccessfulApplicationPreserveLongest),
                   .logic = std::make_shared<PlaguedGameplayEffect>(host),
                   .customStateFactory = std::make_shared<PlaguedEffectStatePool>("Content.Status.Plagued")});
}

GameplayEffectSpec PlaguedStatusContent::CreateSpec(const GameplaySource& source, float duration,
                                                    float damageMultiplierPercent) const {
    // A percentage of 0 is allowed, a duration of 0 isn't.
    if (!IsPositive(duration) || !IsNonNegative(damageMultiplierPercent))
        ThrowArgument("瘟疫持续时间和毒伤倍率必须为有限非负数。");
    return MakeSpec(Effect, source, duration, damageMultiplierPercent);
}

// Reads the custom state because a merge raises the percentage there.
float PlaguedStatusContent::GetDamageMultiplierPercent(const ActiveGameplayEffect& effect) {
    const auto* state = TryStateOf<PlaguedEffectState>(&effect);
    return state ? state->DamageMultiplierPercent : 0;
}

ColdVenomStatusContent::ColdVenomStatusContent(GameplayCatalogSet& catalogs,
                                               const std::shared_ptr<const PoisonStatusContent>& poison,
                                               EffectRuntimeId frozenEffect, IColdVenomStatusHost& host) {
    StateTag = catalogs.tags.Register("State.Debuff.ColdVenom");
    GreaterStateTag = catalogs.tags.Register("State.Debuff.GreaterColdVenom");
    // The forms differ only in id, tag and flag. The logic must get the same tag that the effect
    // grants, because it finds its own effect by it.
    const auto registerForm = [&](std::string assetId, GameplayTagId tag, bool greater) {
        return Register(
            catalogs,
            {.assetId = std::move(assetId),
             .durationType = DurationType::Infinite,
             .effectTags = {tag},
             .grantedTags = {tag},
             .logic = std::make_shared<ColdVenomGameplayEffect>(poison, frozenEffect, tag, host, greater),
             .customStateFactory = std::make_shared<ColdVenomEffectStatePool>("Content.Status.ColdVenom")});
    };
    Effect = registerForm("GameplayEffect.Debuff.ColdVenom", StateTag, false);
    GreaterEffect = registerForm("GameplayEffect.Debuff.GreaterColdVenom", GreaterStateTag, true);
}

GameplayEffectSpec ColdVenomStatusContent::CreateSpec(const GameplaySource& source, bool greater) const {
    return MakeSpec(greater ? GreaterEffect : Effect, source);
}

PoisonResistanceStatusContent::PoisonResistanceStatusContent(GameplayCatalogSet& catalogs) {
    StateTag = catalogs.tags.Register("State.Buff.PoisonResistance");
    // No period is set here; CreateSpec puts it into each spec. The poison tag is fetched by name
    // and must match the one that the poison effect carries, or the cleanse finds nothing to
    // remove.
    Effect = Register(
        catalogs,
        {.assetId = "GE_ET_PoisonResist",
         .durationType = DurationType::Infinite,
         .periodExecutionPolicy = GameplayEffectPeriodExecutionPolicy::OncePerTick,
         .effectTags = {StateTag},
         .grantedTags = {StateTag},
         .logic = std::make_shared<PoisonCleanseLogic>(catalogs.tags.Register("State.Debuff.Poison"))});
}

GameplayEffectSpec PoisonResistanceStatusContent::CreateSpec(const GameplaySource& source,
                                                             float cleansePeriod,
                                                             float cleansePercent) const {
    // The range is written as a negated condition so that a NaN percentage is refused, too.
    if (!IsPositive(cleansePeriod) || !(cleansePercent >= 0 && cleansePercent <= 100))
        ThrowArgument("耐毒清除间隔必须为有限正数，清除百分比必须在 0 到 100 之间。");
    // The percentage travels as the magnitude, which OnPeriodic reads from the active effect.
    GameplayEffectSpec spec = MakeSpec(Effect, source, -1, cleansePercent);
    spec.period = cleansePeriod;
    return spec;
}

}  // namespace game
