/*
 * Defines how units are frozen, slowed and made resistant to both. Each content class registers
 * its effects in its constructor and builds checked specs for them; the effect logic tests a spec
 * again, records it in the effect's own state and passes the change on to the host. A freeze keeps
 * the mass factor of its first application and announces each application as an event, while a
 * slow splits a capped number of stacks among its sources. The boss gate only holds a time, and
 * cold resistance has no logic of its own: it adds to attributes that two queries read.
 */
#include "combat/statuses/effects/cold_statuses.h"

#include <algorithm>

#include "combat/ability_system/values/service_set.h"
#include "combat/statuses/effects/status_parts.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"

namespace game {

using namespace status_parts;

namespace {

// Set by the first application and left alone by merges: a freeze begun with 0.5 and renewed with
// 2 still has 0.5.
struct FrozenEffectState final : ICustomEffectState {
    float FirstMassFactor = 0;
    // Causes made up for applications that bring none: −1, −2 …
    std::int64_t NextUnscopedRootCauseId = 0;

    void Reset() override { *this = {}; }
    std::string Capture(IGameplayPersistentEntityResolver&) const { return ToText(FirstMassFactor); }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        if (!TryParseFloat(data, FirstMassFactor) || !IsPositive(FirstMassFactor))
            ThrowArgument("冰冻质量倍率存档无效。");
    }
};
using FrozenEffectStateFactory = SavedStatePool<FrozenEffectState>;

// Saved as the wait that is left, since the clock starts anew.
struct BossFrozenGateState final : ICustomEffectState {
    static constexpr double kLongestWaitSeconds = 3;

    // Null until OnAdded or OnRestored has run; Capture reads through it, so neither may be left
    // out.
    const IGameplayClock* Clock = nullptr;
    double NextAllowedTime = 0;

    void Reset() override { *this = {}; }
    std::string Capture(IGameplayPersistentEntityResolver&) const {
        // A wait that is over is saved as 0, because Restore refuses negative values.
        return ToText(std::max(0.0, NextAllowedTime - Clock->Time()));
    }
    // Leaves a remaining wait in NextAllowedTime, not yet a time; the logic's OnRestored must
    // still add the clock to it.
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        if (!TryParseDouble(data, NextAllowedTime) ||
            !(NextAllowedTime >= 0 && NextAllowedTime <= kLongestWaitSeconds))
            ThrowArgument("Boss 冰冻间隔存档无效。");
    }
};
using BossFrozenGateFactory = SavedStatePool<BossFrozenGateState>;

class BossFrozenGateLogic final : public GameplayEffectLogic {
public:
    void OnAdded(const Context& context, const GameplayEffectSpec&) override {
        StateOf<BossFrozenGateState>(context).Clock = &context.Clock();
    }
    void OnRestored(const Context& context, const GameplayEffectSpec& spec) override {
        // Turns the wait back into a time. With 2.5 seconds left and the clock at 10, the next
        // allowed time is 12.5. Doing this twice would add the clock twice.
        StateOf<BossFrozenGateState>(context).NextAllowedTime += context.Time();
        OnAdded(context, spec);
    }
};

class FrozenGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit FrozenGameplayEffect(IFrozenStatusHost& host) : host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        const bool isEndless = HasAny(spec.flags, SpecFlags::InfiniteDuration);
        // The sign and the flag must agree. An endless freeze needs a negative duration, so the
        // flag with −1 passes, while the flag with 2, or −1 without the flag, fails.
        return IsPositive(isEndless ? -spec.duration : spec.duration) && IsPositive(spec.magnitude) &&
               host_.CanApplyFrozen(TargetOf(context));
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        // Has to be stored before SwitchOn, which takes the factor from the state and not from the
        // spec.
        StateOf<FrozenEffectState>(context).FirstMassFactor = spec.magnitude;
        SwitchOn(context, spec);
        Applied(context, spec);
    }
    // The host gets no mass factor here, as the first one stays in force, but listeners still hear
    // of this application.
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        host_.MergeFrozen(TargetOf(context), context.effect, spec.source.entity, IsSpread(spec));
        Applied(context, spec);
    }

private:
    static bool IsSpread(const GameplayEffectSpec& spec) {
        return HasAny(spec.flags, SpecFlags::FromWaterPuddlePropagation);
    }
    // Reads the stored factor, so switching on again later gives the host the first application's
    // value whatever spec is passed.
    void SwitchOn(const Context& context, const GameplayEffectSpec& spec) override {
        host_.AddFrozen(TargetOf(context), context.effect,
                        StateOf<FrozenEffectState>(context).FirstMassFactor, spec.source.entity,
                        IsSpread(spec));
    }
    void SwitchOff(const Context& context) override { host_.RemoveFrozen(TargetOf(context), context.effect); }

    // Runs after the host has been told, for first applications and merges alike. The event's
    // value is the duration as requested in the spec, negative for an endless freeze.
    static void Applied(const Context& context, const GameplayEffectSpec& spec) {
        GameplayEvent event{.customEventId = FrozenStatusContent::AppliedEventId,
                            .source = spec.source.entity,
                            .target = TargetOf(context),
                            .effect = context.effect,
                            .value = spec.duration,
                            .rootCauseId = spec.rootCauseId};
        if (HasAny(spec.flags, SpecFlags::TriggeredByFrozen))
            event.flags = GameplayEventFlags::TriggeredByFrozen;
        // Gives each application without a cause its own id, so that two of them don't look like
        // one. The count belongs to this effect: two frozen units can both send −1, and only the
        // effect handle in the event tells these apart.
        if (event.rootCauseId == 0)
            event.rootCauseId = --StateOf<FrozenEffectState>(context).NextUnscopedRootCauseId;
        context.Commands().SendEvent(event.target, event);
    }

    IFrozenStatusHost& host_;
};

// TotalStacks is always the sum of the shares and never passes the maximum; Add is the one place
// that raises either.
struct SlowEffectState final : ICustomEffectState {
    struct Contribution {
        EntityHandle Source;
        std::int32_t Stacks = 0;
    };
    std::vector<Contribution> Sources;
    std::int32_t TotalStacks = 0;

    // A source that finds the slow full is not recorded.
    void Add(EntityHandle source, std::int32_t incoming) {
        // Cuts the incoming stacks to the room left: with 2 free, a source that brings 5 is
        // recorded with 2.
        const std::int32_t added = std::min(SlowStatusContent::MaximumStacks - TotalStacks, incoming);
        // Must leave before the search below, which would add an empty share; Restore refuses
        // shares under 1, so such a save could not be loaded.
        if (added == 0) return;
        const auto known = std::ranges::find(Sources, source, &Contribution::Source);
        (known != Sources.end() ? *known : Sources.emplace_back(Contribution{source})).Stacks += added;
        TotalStacks += added;
    }
    void Reset() override {
        Sources.clear();
        TotalStacks = 0;
    }
    std::string Capture(IGameplayPersistentEntityResolver& entities) const {
        SavedSourcesWriter writer(entities);
        for (const Contribution& share : Sources) writer.Add(share.Source).Set("Stacks", share.Stacks);
        return writer.Text();
    }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver& entities) {
        const JsonValue::Array entries = ReadSavedSources(data, "迟缓存档缺少来源贡献。");
        Reset();
        for (const JsonValue& entry : entries) {
            const std::string id = ReadSavedSourceId(entry);
            const std::int32_t stacks = ReadSavedInt(entry, "Stacks");
            // Compares with the room left by the entries already read. A save over the maximum
            // therefore fails here and is not cut down by Add.
            if (id.empty() || stacks < 1 || stacks > SlowStatusContent::MaximumStacks - TotalStacks)
                ThrowInvalidOperation("迟缓存档来源或层数无效。");
            const EntityHandle source = entities.ResolvePersistentId(id);
            if (!source.IsValid() ||
                std::ranges::find(Sources, source, &Contribution::Source) != Sources.end())
                ThrowInvalidOperation("迟缓存档来源失效或重复。");
            Add(source, stacks);
        }
    }
};
using SlowEffectStateFactory = SavedStatePool<SlowEffectState>;

class SlowGameplayEffect final : public ProjectedEffectLogic {
public:
    explicit SlowGameplayEffect(ISlowStatusHost& host) : host_(host) {}

    // A strength of 0 is allowed: the stacks then count and reach the host but don't change the
    // speed.
    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        return spec.stackDelta > 0 && spec.magnitude >= 0 && spec.magnitude <= 1 &&
               IsPositive(spec.duration) && host_.CanApplySlowDown(TargetOf(context));
    }
    std::int32_t CalculateCustomStack(const Context&, const GameplayEffectSpec& spec,
                                      std::int32_t currentStacks) override {
        // Caps the total just as SlowEffectState::Add does, so both arrive at the same number. The
        // saturating sum matters for a huge delta, which would otherwise overflow before the cap
        // applies.
        return std::min(SlowStatusContent::MaximumStacks, AddSaturating(spec.stackDelta, currentStacks));
    }
    float CalculateModifierMagnitude(const ActiveGameplayEffect& effect,
                                     const AttributeModifierDefinition& modifier, float) override {
        // Strength scales the whole stack: at strength 0.5, 4 stacks change the speed as much as 2
        // stacks at strength 1.
        return effect.magnitude * (modifier.magnitude * static_cast<float>(effect.stackCount));
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        StateOf<SlowEffectState>(context).Add(spec.source.entity, spec.stackDelta);
        SwitchOn(context, spec);
    }
    void OnRestored(const Context& context, const GameplayEffectSpec& spec) override {
        const auto& state = StateOf<SlowEffectState>(context);
        const ActiveGameplayEffect* effect = ActiveOf(context);
        // The effect's count and the sources' shares are saved separately and must still agree.
        // This is checked before the host hears of the slow.
        if (!effect || effect->stackCount != state.TotalStacks)
            ThrowInvalidOperation("迟缓存档总层数与来源贡献不一致。");
        for (const auto& share : state.Sources) context.RetainSource(share.Source);
        SwitchOn(context, spec);
    }
    // The host already has this slow, so it is given the new total and not the stacks that were
    // added.
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t current) override {
        StateOf<SlowEffectState>(context).Add(spec.source.entity, spec.stackDelta);
        host_.SetSlowDownStacks(TargetOf(context), context.effect, current);
    }
    // A bare total doesn't say whose stacks changed, so accepting it would break the match between
    // the count and the sources' shares.
    void OnStackAdjusted(const Context&, std::int32_t, std::int32_t) override {
        ThrowInvalidOperation("迟缓不支持直接改写总层数，请通过来源施加或移除效果。");
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        // Takes the count from the active effect, since the spec holds only one application's
        // stacks, before the cap. Without an active effect the host isn't told.
        if (const ActiveGameplayEffect* effect = ActiveOf(context))
            host_.AddSlowDown(TargetOf(context), context.effect, effect->stackCount);
    }
    void SwitchOff(const Context& context) override {
        host_.RemoveSlowDown(TargetOf(context), context.effect);
    }

    ISlowStatusHost& host_;
};

// Both reductions are fractions, where 1 means full resistance; NaN is refused too.
GameplayEffectSpec MakeReductionSpec(EffectRuntimeId effect, const GameplaySource& source, float reduction) {
    if (!(reduction >= 0 && reduction <= 1)) ThrowArgument("抗寒减免必须位于 0 到 1 之间。", "reduction");
    return MakeSpec(effect, source, -1, reduction);
}

}  // namespace

// The tags are registered first because the effect's definition refers to them. Either immunity
// blocks a freeze: the one for freezing alone or the one for all debuffs that the caller passes
// in.
FrozenStatusContent::FrozenStatusContent(GameplayCatalogSet& catalogs, IFrozenStatusHost& host,
                                         GameplayTagId debuffImmunity) {
    if (!debuffImmunity.IsValid()) ThrowArgument("冰冻状态必须引用有效的负面免疫 Tag。");
    StateTag = catalogs.tags.Register("State.Debuff.Frozen");
    Immunity = catalogs.tags.Register("Immunity.Debuff.Frozen");
    const GameplayCueId addedCue = catalogs.cues.Register("Cue.Frozen.Added");
    // Infinite, since the wait is kept as a time in its state and not as the effect's duration.
    BossGate = Register(
        catalogs, {.assetId = "Control.BossFrozenGate",
                   .durationType = DurationType::Infinite,
                   .logic = std::make_shared<BossFrozenGateLogic>(),
                   .customStateFactory = std::make_shared<BossFrozenGateFactory>("Control.BossFrozenGate")});
    Effect = Register(
        catalogs, {.assetId = "GE_Frozen",
                   .durationType = DurationType::Duration,
                   .duration = 1,
                   .blockedByTags = AnyOf({Immunity, debuffImmunity}),
                   .effectTags = {StateTag},
                   .grantedTags = {StateTag},
                   .stacking = OneStack(DurationRefresh::Always),
                   .cues = {.added = addedCue},
                   .logic = std::make_shared<FrozenGameplayEffect>(host),
                   .customStateFactory = std::make_shared<FrozenEffectStateFactory>("Status.Frozen.Mass")});
}

// Any negative duration means endless and sets the flag that CanApply expects beside it. 0, NaN
// and infinity are refused, so endless can't be asked for by passing infinity.
GameplayEffectSpec FrozenStatusContent::CreateSpec(const GameplaySource& source, float duration,
                                                   float massFactor, bool accumulate, SpecFlags flags,
                                                   std::int64_t rootCauseId) const {
    if (duration == 0 || !std::isfinite(duration) || !IsPositive(massFactor))
        ThrowArgument("冰冻时长或质量倍率无效。");
    if (duration < 0) flags |= SpecFlags::InfiniteDuration;
    if (accumulate) flags |= SpecFlags::AccumulateDurationOnRefresh;
    GameplayEffectSpec spec = MakeSpec(Effect, source, duration, massFactor, flags);
    spec.rootCauseId = rootCauseId;
    return spec;
}

SlowStatusContent::SlowStatusContent(GameplayCatalogSet& catalogs, GameplayAttributeId moveSpeed,
                                     ISlowStatusHost& host, GameplayTagId debuffImmunity) {
    if (!moveSpeed.IsValid() || !debuffImmunity.IsValid())
        ThrowArgument("迟缓状态必须引用有效的移动属性和负面免疫 Tag。");
    StateTag = catalogs.tags.Register("State.Debuff.Slow");
    ImmunityTag = catalogs.tags.Register("Immunity.Debuff.Slow");
    // Starts from the single-stack policy and then raises the limit, so the maximum must be set
    // before the policy goes into the definition.
    GameplayEffectStackingPolicy stacking = OneStack(DurationRefresh::OnSuccessfulApplicationPreserveLongest);
    stacking.magnitudePolicy = GameplayEffectStackMagnitudePolicy::Custom;
    stacking.maximumStacks = MaximumStacks;
    Effect = Register(
        catalogs, {.assetId = "GE_SlowDown",
                   .durationType = DurationType::Duration,
                   .duration = 2,
                   .blockedByTags = AnyOf({ImmunityTag, debuffImmunity}),
                   .effectTags = {StateTag},
                   .grantedTags = {StateTag},
                   .modifiers = {{moveSpeed, AttributeModifierOperation::PercentAdd, ModifierPerStack}},
                   .stacking = stacking,
                   .logic = std::make_shared<SlowGameplayEffect>(host),
                   .customStateFactory = std::make_shared<SlowEffectStateFactory>("Status.Slow.Sources")});
}

// Unlike a freeze, a slow can't be endless: a negative duration is refused. Stacks above the
// maximum are accepted here and capped on application.
GameplayEffectSpec SlowStatusContent::CreateSpec(const GameplaySource& source, std::int32_t stacks,
                                                 float duration, float strength, SpecFlags flags,
                                                 std::int64_t rootCauseId) const {
    if (stacks <= 0 || !IsPositive(duration) || !(strength >= 0 && strength <= 1))
        ThrowArgument("迟缓层数、持续时间或强度无效。");
    GameplayEffectSpec spec = MakeSpec(Effect, source, duration, strength, flags);
    spec.stackDelta = stacks;
    spec.rootCauseId = rootCauseId;
    return spec;
}

ColdResistanceStatusContent::ColdResistanceStatusContent(GameplayCatalogSet& catalogs,
                                                         const ControlRuleSchema& rules)
    : rules_(rules) {
    // The modifier is 1, so a spec's reduction enters the attribute unscaled. Stacking is per
    // source entity, so different sources add up: 0.5 and 0.25 give 0.75.
    const auto registerReduction = [&](std::string assetId, GameplayAttributeId attribute) {
        return Register(catalogs, {.assetId = std::move(assetId),
                                   .durationType = DurationType::Infinite,
                                   .modifiers = {{attribute, AttributeModifierOperation::FlatAdd, 1}},
                                   .stacking = OneStackPer(GameplayEffectStackingScope::SourceEntity)});
    };
    SlowReductionEffect = registerReduction("GE_ET_AntiCold.SlowReduction", rules.ColdSlowReduction);
    FrozenDurationReductionEffect =
        registerReduction("GE_ET_AntiCold.FrozenDurationReduction", rules.ColdFrozenDurationReduction);
}

GameplayEffectSpec ColdResistanceStatusContent::CreateSlowReductionSpec(const GameplaySource& source,
                                                                        float reduction) const {
    return MakeReductionSpec(SlowReductionEffect, source, reduction);
}

GameplayEffectSpec ColdResistanceStatusContent::CreateFrozenDurationReductionSpec(
    const GameplaySource& source, float reduction) const {
    return MakeReductionSpec(FrozenDurationReductionEffect, source, reduction);
}

// Only full resistance blocks. The test is “at least 1” because several sources can add up to
// more, as 0.5 and 0.75 do; 0.75 alone doesn't block.
bool ColdResistanceStatusContent::BlocksSlowDown(const AbilitySystemComponent& owner) const {
    return owner.Attributes().GetCurrentValue(rules_.ColdSlowReduction) >= 1;
}

// The factor for a freeze's duration: a reduction of 0.25 gives 0.75, which turns 2 seconds into
// 1.5, and a reduction of 1 gives 0.
float ColdResistanceStatusContent::GetFrozenDurationScale(const AbilitySystemComponent& owner) const {
    return 1 - owner.Attributes().GetCurrentValue(rules_.ColdFrozenDurationReduction);
}

}  // namespace game
