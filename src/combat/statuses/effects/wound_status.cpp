/*
 * Puts wounds on enemies in two steps. Callers apply an instant effect, which immunity tags or the
 * host can refuse; it lets stone skin use up some of the stacks and then applies a second, lasting
 * effect with what is left. That lasting effect carries the stack count and mirrors it into the
 * host. Stone skin is an effect of its own, whose custom state counts the stacks it can still
 * absorb. The constructor registers all three, and the two Create methods check their numbers
 * before building specs.
 */
#include "combat/statuses/effects/wound_status.h"

#include <algorithm>

#include "combat/statuses/effects/status_parts.h"
#include "engine/base/format.h"
#include "engine/base/parse.h"

namespace game {

using namespace status_parts;

namespace {

struct StoneSkinEffectState final : ICustomEffectState {
    std::int32_t RemainingWoundImmunity = 0;

    // The stacks that get through.
    std::int32_t ResolveWoundStacks(std::int32_t incoming) {
        // With 3 left, an incoming 2 is absorbed whole and leaves 1; of the next 2, one is
        // absorbed and one gets through. The incoming number must not be negative, since min would
        // pick it and the subtraction would raise the immunity.
        const std::int32_t absorbed = std::min(RemainingWoundImmunity, incoming);
        RemainingWoundImmunity -= absorbed;
        return incoming - absorbed;
    }
    void Reset() override { RemainingWoundImmunity = 0; }
    std::string Capture(IGameplayPersistentEntityResolver&) const { return ToText(RemainingWoundImmunity); }
    void Restore(const std::string& data, IGameplayPersistentEntityResolver&) {
        const std::int32_t remaining = ParseInt32(data);
        // Checked before the assignment, so a bad save leaves the present count alone.
        if (remaining < 0) ThrowArgument("石肤剩余抵消层数无效。");
        RemainingWoundImmunity = remaining;
    }
};
using StoneSkinEffectStateFactory = SavedStatePool<StoneSkinEffectState>;

class StoneSkinGameplayEffect final : public GameplayEffectLogic {
public:
    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        // NaN fails both comparisons and is refused too.
        return spec.magnitude >= 0 && spec.magnitude <= kMostStacksAsFloat;
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        StateOf<StoneSkinEffectState>(context).RemainingWoundImmunity = RoundToInt(spec.magnitude);
    }
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        // A renewed skin sets the count afresh: with 1 left, a new 3 gives 3, not 4.
        OnAdded(context, spec);
    }
};

class WoundStateEffect final : public ProjectedEffectLogic {
public:
    explicit WoundStateEffect(IWoundStatusHost& host) : host_(host) {}

    void OnMerged(const Context& context, const GameplayEffectSpec&, std::int32_t previous,
                  std::int32_t current) override {
        OnStackAdjusted(context, previous, current);
    }
    void OnStackAdjusted(const Context& context, std::int32_t, std::int32_t current) override {
        // The last argument is the total after the change, which is why the previous count can be
        // ignored.
        host_.SetWoundStacks(TargetOf(context), context.effect, current);
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        // The stacks come from the active effect and not from the spec, so switching on reports
        // the count as it stands by then.
        if (const ActiveGameplayEffect* effect = ActiveOf(context))
            host_.AddWound(TargetOf(context), context.effect, effect->stackCount);
    }
    void SwitchOff(const Context& context) override { host_.RemoveWound(TargetOf(context), context.effect); }

    IWoundStatusHost& host_;
};

class WoundApplicationEffect final : public GameplayEffectLogic {
public:
    WoundApplicationEffect(EffectRuntimeId state, EffectRuntimeId stoneSkin, IWoundStatusHost& host)
        : state_(state), stoneSkin_(stoneSkin), host_(host) {}

    bool CanApply(const Context& context, const GameplayEffectSpec& spec) override {
        // At least 1 here keeps zero and negative numbers away from ResolveWoundStacks.
        return spec.stackDelta >= 1 && host_.CanApplyWound(TargetOf(context));
    }
    void OnInstant(const Context& context, const GameplayEffectSpec& spec) override {
        GameplayEffectSpec wound = MakeSpec(state_, spec.source);
        auto* skin = TryStateOf<StoneSkinEffectState>(context.target->TryGetTargetEffect(stoneSkin_));
        // Asking the skin also spends its immunity, so this must run just once per application,
        // even when nothing gets through.
        wound.stackDelta = skin ? skin->ResolveWoundStacks(spec.stackDelta) : spec.stackDelta;
        if (wound.stackDelta >= 1) context.Commands().ApplyEffect(TargetOf(context), wound);
    }

private:
    EffectRuntimeId state_;
    EffectRuntimeId stoneSkin_;
    IWoundStatusHost& host_;
};

}  // namespace

WoundStatusContent::WoundStatusContent(GameplayCatalogSet& catalogs, IWoundStatusHost& host,
                                       GameplayTagId debuffImmunity) {
    // Runs first, so that a bad tag leaves nothing registered in the catalogs.
    if (!debuffImmunity.IsValid()) ThrowArgument("伤口状态必须引用有效的负面免疫 Tag。");
    StateTag = catalogs.tags.Register("State.Debuff.Wound");
    ImmunityTag = catalogs.tags.Register("Immunity.Debuff.Wound");
    StoneSkinTag = catalogs.tags.Register("Trait.Enemy.StoneSkin");

    StoneSkin = Register(catalogs, {.assetId = "GE_ET_StoneSkin",
                                    .durationType = DurationType::Infinite,
                                    .grantedTags = {StoneSkinTag},
                                    .logic = std::make_shared<StoneSkinGameplayEffect>(),
                                    .customStateFactory = std::make_shared<StoneSkinEffectStateFactory>(
                                        "Trait.StoneSkin.WoundImmunity", 1, 128)});
    GameplayEffectStackingPolicy addingUp;
    addingUp.magnitudePolicy = GameplayEffectStackMagnitudePolicy::Add;
    addingUp.maximumStacks = kMostStacks;
    State = Register(catalogs, {.assetId = "State.Wound",
                                .durationType = DurationType::Infinite,
                                .effectTags = {StateTag},
                                .grantedTags = {StateTag},
                                .stacking = addingUp,
                                .logic = std::make_shared<WoundStateEffect>(host)});
    // Comes last because its logic copies the ids that registering State and StoneSkin returned;
    // built earlier, it would hold unset ones.
    Application =
        Register(catalogs, {.assetId = "GE_Wound",
                            .blockedByTags = AnyOf({ImmunityTag, debuffImmunity}),
                            .logic = std::make_shared<WoundApplicationEffect>(State, StoneSkin, host)});
}

GameplayEffectSpec WoundStatusContent::CreateSpec(const GameplaySource& source, std::int32_t stacks,
                                                  SpecFlags flags, std::int64_t rootCauseId) const {
    if (stacks < 1) ThrowArgument("伤口层数必须为正数。");
    GameplayEffectSpec spec = MakeSpec(Application, source, -1, 1, flags);
    // Wounds travel in stackDelta and stone skin in the magnitude, matching where each effect's
    // logic reads its number.
    spec.stackDelta = stacks;
    spec.rootCauseId = rootCauseId;
    return spec;
}

GameplayEffectSpec WoundStatusContent::CreateStoneSkinSpec(const GameplaySource& source,
                                                           std::int32_t immuneWoundStacks) const {
    if (immuneWoundStacks < 0) ThrowArgument("石肤抵消层数不能为负数。");
    return MakeSpec(StoneSkin, source, -1, static_cast<float>(immuneWoundStacks));
}

}  // namespace game
