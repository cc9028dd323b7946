/*
 * Defines plain healing, regeneration shared by several sources, healing while in acid and healing
 * that also closes wounds, plus an ability that heals on critical projectile hits. Constructors
 * register the definitions, Create methods turn checked arguments into specs, and the logic
 * classes submit healing commands when an effect fires or its period elapses. Regeneration keeps a
 * list of sources beside the active effect, and the stack count must equal the length of that
 * list. Corrosion and debridement look up another effect on the target by id, so that effect has
 * to be registered before their constructors run.
 */
#include "combat/statuses/effects/healing_statuses.h"

#include <algorithm>

#include "combat/statuses/effects/status_parts.h"

namespace game {

using namespace status_parts;

namespace {

// Used both as the period in the definition and as the wait that is set when acid is entered or
// left, so the two stay equal.
constexpr float kCorrosionPeriodSeconds = 1;
// CreateSpec raises shorter periods to this and CanApply refuses them, so the two agree on the
// limit.
constexpr float kShortestDebridementPeriodSeconds = 0.01f;

// The healing is submitted in the name of the oldest source.
struct PeriodicHealingEffectState final : ICustomEffectState {
    // What one source gives each period. A source has at most one entry.
    struct Contribution {
        EntityHandle Source;
        float Amount = 0;
    };
    // Kept in order of first application, which is what makes the front entry the oldest source.
    std::vector<Contribution> Sources;

    std::int32_t SourceCount() const { return static_cast<std::int32_t>(Sources.size()); }
    bool Contains(EntityHandle source) const {
        return std::ranges::find(Sources, source, &Contribution::Source) != Sources.end();
    }
    float TotalAmount() const {
        float total = 0;
        for (const Contribution& share : Sources) total += share.Amount;
        return total;
    }
    // A known source has its amount replaced in place and keeps its position; a new one goes to
    // the end. After A 5, B 3 and A 7 the list is A 7, B 3, with a total of 10 and A still in
    // front.
    void Set(EntityHandle source, float amount) {
        const auto known = std::ranges::find(Sources, source, &Contribution::Source);
        (known != Sources.end() ? *known : Sources.emplace_back(Contribution{source})).Amount = amount;
    }
    void Reset() override { Sources.clear(); }
    // Writes the entries in list order, so Restore brings back the same oldest source.
    std::string Capture(IGameplayPersistentEntityResolver& entities) const {
        SavedSourcesWriter writer(entities);
        for (const Contribution& share : Sources) writer.Add(share.Source).Set("Amount", share.Amount);
        return writer.Text();
    }
    // Rebuilds the list from saved ids and throws on an entry that it cannot use, instead of
    // dropping it, because a shorter list would no longer match the saved stack count.
    void Restore(const std::string& data, IGameplayPersistentEntityResolver& entities) {
        const JsonValue::Array entries = ReadSavedSources(data, "周期治疗存档缺少来源贡献。");
        Reset();
        for (const JsonValue& entry : entries) {
            const std::string id = ReadSavedSourceId(entry);
            const float amount = ReadSavedFloat(entry, "Amount");
            if (id.empty() || !IsPositive(amount)) ThrowInvalidOperation("周期治疗存档来源或数值无效。");
            const EntityHandle source = entities.ResolvePersistentId(id);
            // Set would silently overwrite a duplicate, so two saved ids that resolve to the same
            // entity have to be caught before it is called.
            if (!source.IsValid() || Contains(source)) ThrowInvalidOperation("周期治疗存档来源失效或重复。");
            Set(source, amount);
        }
    }
};
using PeriodicHealingEffectStateFactory = SavedStatePool<PeriodicHealingEffectState>;

// One stack for each source.
class PeriodicHealingEffectLogic final : public GameplayEffectLogic {
public:
    using State = PeriodicHealingEffectState;

    // The definition sets no period, so the spec must bring one. Positive magnitudes also keep the
    // total above 0 for as long as a source is left.
    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return IsPositive(spec.period) && IsPositive(spec.magnitude);
    }
    // A source that is already in the list keeps the count and a new one adds 1: with A and B at 2
    // stacks, B again stays at 2 and C makes 3. This must see the list before OnMerged records the
    // source, or a newcomer would look known.
    std::int32_t CalculateCustomStack(const Context& context, const GameplayEffectSpec& spec,
                                      std::int32_t currentStacks) override {
        // Without state this is the first application, so there is no list to search.
        if (!context.customState) return 1;
        return StateOf<State>(context).Contains(spec.source.entity) ? currentStacks : currentStacks + 1;
    }
    void OnAdded(const Context& context, const GameplayEffectSpec& spec) override {
        StateOf<State>(context).Set(spec.source.entity, spec.magnitude);
    }
    // Adding and merging are the same step, since Set handles both new and known sources.
    void OnMerged(const Context& context, const GameplayEffectSpec& spec, std::int32_t,
                  std::int32_t) override {
        OnAdded(context, spec);
    }
    // Checks the restored list against the restored stack count, then retains each source again
    // for the running effect.
    void OnRestored(const Context& context, const GameplayEffectSpec&) override {
        const State& state = StateOf<State>(context);
        const ActiveGameplayEffect* effect = ActiveOf(context);
        if (!effect || effect->stackCount != state.SourceCount())
            ThrowInvalidOperation("周期治疗存档的来源数量与活动效果层数不一致。");
        for (const auto& share : state.Sources) context.RetainSource(share.Source);
    }
    // A bare number does not say which source should go, so a direct change would part the count
    // from the list.
    void OnStackAdjusted(const Context&, std::int32_t, std::int32_t) override {
        ThrowInvalidOperation("周期治疗不支持直接改写来源数量。");
    }
    // Drops the lost source's share and returns the new stack count, which is 0 when the last
    // source goes. If the oldest one goes, the next in line becomes the front.
    std::int32_t OnSourceInvalidated(const Context& context, EntityHandle source, std::int32_t) override {
        State& state = StateOf<State>(context);
        std::erase_if(state.Sources, [&](const auto& share) { return share.Source == source; });
        return state.SourceCount();
    }
    // Submits one healing for the sum and not one for each source. An empty list totals 0, so the
    // test also keeps front() from being called on it.
    void OnPeriodic(const Context& context) override {
        const State& state = StateOf<State>(context);
        if (const float amount = state.TotalAmount(); amount > 0)
            context.Commands().SubmitHealing(state.Sources.front().Source, TargetOf(context), amount);
    }
};

// Rounds up to whole points: 0.2 heals 1 and 24.6 heals 25. An amount of 0 submits nothing, so a
// zero fraction stays without effect.
void HealRoundedUp(const Context& context, const ActiveGameplayEffect& effect, double amount) {
    const std::int32_t whole = ToInt32(std::ceil(amount));
    if (whole >= 1)
        context.Commands().SubmitHealing(effect.source.entity, TargetOf(context), static_cast<float>(whole));
}

// The trait stays on its owner and heals only in acid. The host is told when the trait is switched
// on and off.
class CorrosionGameplayEffect final : public ProjectedEffectLogic {
public:
    CorrosionGameplayEffect(ICorrosionStatusHost& host, EffectRuntimeId acidGrounded)
        : host_(host), acidGrounded_(acidGrounded) {}

    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return IsNonNegative(spec.magnitude);
    }
    void OnPeriodic(const Context& context) override {
        const ActiveGameplayEffect* effect = ActiveOf(context);
        // Besides the tag that the definition requires, the acid effect itself must be on the
        // target, so the same tag from elsewhere does not heal.
        if (!effect || !context.target->TryGetTargetEffect(acidGrounded_)) return;
        const auto maximum = static_cast<double>(host_.GetMaximumHealth(TargetOf(context)));
        HealRoundedUp(context, *effect, maximum * static_cast<double>(effect->magnitude));
    }
    // The first healing comes a full second after stepping into acid; time outside is not caught up.
    void OnInhibitionChanged(const Context& context, bool) override {
        // The flag is ignored, so the timer is set back on both entering and leaving. Someone who
        // leaves after 0.7 seconds waits a full second again on return. The -1 is the remaining
        // time of an effect without end.
        context.target->RestoreEffectTiming(context.effect, -1, kCorrosionPeriodSeconds);
    }

private:
    void SwitchOn(const Context& context, const GameplayEffectSpec&) override {
        host_.SetCorrosionActive(TargetOf(context), true);
    }
    void SwitchOff(const Context& context) override { host_.SetCorrosionActive(TargetOf(context), false); }

    ICorrosionStatusHost& host_;
    EffectRuntimeId acidGrounded_;
};

// The level is the number of wound stacks that go each period.
class DebridementGameplayEffect final : public GameplayEffectLogic {
public:
    DebridementGameplayEffect(IDebridementStatusHost& host, EffectRuntimeId woundState)
        : host_(host), woundState_(woundState) {}

    // A magnitude or level of 0 is allowed, so the effect can heal without closing wounds or close
    // wounds without healing.
    bool CanApply(const Context&, const GameplayEffectSpec& spec) override {
        return std::isfinite(spec.period) && spec.period >= kShortestDebridementPeriodSeconds &&
               IsNonNegative(spec.magnitude) && spec.level >= 0;
    }
    // Heals first and then lowers the wound stacks. The two halves are independent: wounds shrink
    // even if the healing is 0, and healing goes on when there is no wound.
    void OnPeriodic(const Context& context) override {
        const ActiveGameplayEffect* effect = ActiveOf(context);
        if (!effect) return;
        const std::int32_t healedStacks = effect->level;
        // The product is taken as a float before it is rounded up. 100 health at 0.07f gives
        // exactly 7 this way, while in double it lands just above 7 and would round up to 8.
        const float amount =
            effect->magnitude * static_cast<float>(host_.GetMaximumHealth(TargetOf(context)));
        HealRoundedUp(context, *effect, static_cast<double>(amount));
        const ActiveGameplayEffect* wound = context.target->TryGetTargetEffect(woundState_);
        // Stops at 0 when more stacks would go than are left: 1 stack at level 2 gives max(0, -1),
        // which is 0.
        if (wound && healedStacks > 0)
            context.target->SetEffectStackCount(wound->handle, std::max(0, wound->stackCount - healedStacks),
                                                RemovalReason::Dispelled);
    }

private:
    IDebridementStatusHost& host_;
    EffectRuntimeId woundState_;
};

}  // namespace

// The amount is the logic object's own and the spec's magnitude is not read, so specs that share
// this object heal alike.
void HealingEffectLogic::OnInstant(const Context& context, const GameplayEffectSpec& spec) {
    context.Commands().SubmitHealing(spec.source.entity, TargetOf(context), amount_);
}

// A period has no spec at hand, so the source comes from the active effect; without one nothing is
// healed.
void HealingEffectLogic::OnPeriodic(const Context& context) {
    if (const ActiveGameplayEffect* effect = ActiveOf(context))
        context.Commands().SubmitHealing(effect->source.entity, TargetOf(context), amount_);
}

// Reacts only to events that the owner caused, with a valid projectile and the critical flag.
// Critical hits that the owner takes, or deals without a projectile, do nothing. The healing goes
// to the owner.
void CriticalHitHealingAbility::ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) {
    if (event.source == owner.Owner() && event.projectile.IsValid() &&
        HasAny(event.flags, GameplayEventFlags::Critical))
        owner.ApplyEffect(MakeSpec(healing_, {owner.Owner(), 0, 0}));
}

// One effect on the target is shared by its sources and works only while the combat phase tag is
// there. The period is left out because the spec carries it.
RegenerationStatusContent::RegenerationStatusContent(GameplayCatalogSet& catalogs,
                                                     GameplayTagId combatPhase) {
    PeriodicHealing =
        Register(catalogs, {.assetId = "GE_Heal",
                            .durationType = DurationType::Infinite,
                            .periodExecutionPolicy = GameplayEffectPeriodExecutionPolicy::OncePerTick,
                            .ongoingRequirements = GameplayTagQuery({combatPhase}),
                            .stacking = SharedBySources(),
                            .logic = std::make_shared<PeriodicHealingEffectLogic>(),
                            .customStateFactory = std::make_shared<PeriodicHealingEffectStateFactory>(
                                "Status.Regeneration.PeriodicSources")});
}

// The effect has no end of its own, so the -1. The amount is this source's share for each period,
// added to those of the others.
GameplayEffectSpec RegenerationStatusContent::CreatePeriodicSpec(const GameplaySource& source, float period,
                                                                 float amount) const {
    if (!IsPositive(period) || !IsPositive(amount)) ThrowArgument("周期治疗的周期和数值必须为有限正数。");
    GameplayEffectSpec spec = MakeSpec(PeriodicHealing, source, -1, amount);
    spec.period = period;
    return spec;
}

// The effect and the tag must belong to the same acid marker: the tag decides when the trait
// works, and the id is checked again before each healing.
CorrosionStatusContent::CorrosionStatusContent(GameplayCatalogSet& catalogs, ICorrosionStatusHost& host,
                                               EffectRuntimeId acidGroundedEffect,
                                               GameplayTagId acidGroundedTag) {
    StateTag = catalogs.tags.Register("State.Trait.Corrosion");
    Effect =
        Register(catalogs, {.assetId = "GE_ET_Corrosion",
                            .durationType = DurationType::Infinite,
                            .period = kCorrosionPeriodSeconds,
                            .ongoingRequirements = GameplayTagQuery({acidGroundedTag}),
                            .effectTags = {StateTag},
                            .grantedTags = {StateTag},
                            .logic = std::make_shared<CorrosionGameplayEffect>(host, acidGroundedEffect)});
}

// Takes a fraction or a percentage: up to 1 is a fraction, above it is divided by 100. So 0.02 and
// 2 both mean 2 %, while 1 means all of maximum health and not 1 %.
GameplayEffectSpec CorrosionStatusContent::CreateSpec(const GameplaySource& source, float healPercent) const {
    if (!IsNonNegative(healPercent)) ThrowArgument("腐蚀治疗比例必须为有限非负数。", "healPercent");
    return MakeSpec(Effect, source, -1, healPercent <= 1 ? healPercent : healPercent * 0.01f);
}

// Asks whether the trait is there, not whether its owner stands in acid.
bool CorrosionStatusContent::IsActive(const AbilitySystemComponent& system) const {
    return system.TryGetTargetEffect(Effect) != nullptr;
}

DebridementStatusContent::DebridementStatusContent(GameplayCatalogSet& catalogs, IDebridementStatusHost& host,
                                                   EffectRuntimeId woundState) {
    StateTag = catalogs.tags.Register("State.Buff.Debridement");
    GameplayEffectStackingPolicy restarting;
    // A new application starts the period over, so applying it more often than its period puts off
    // the next healing.
    restarting.periodRefreshPolicy = GameplayEffectPeriodRefreshPolicy::Reset;
    Effect = Register(catalogs, {.assetId = "GE_ET_Debridement",
                                 .durationType = DurationType::Infinite,
                                 .periodExecutionPolicy = GameplayEffectPeriodExecutionPolicy::OncePerTick,
                                 .effectTags = {StateTag},
                                 .grantedTags = {StateTag},
                                 .stacking = restarting,
                                 .logic = std::make_shared<DebridementGameplayEffect>(host, woundState)});
}

// A finite period that is too short is raised and not refused: 0 becomes 0.01 seconds. The
// fraction is not converted, so 0.05 is 5 % of maximum health. The wound stacks travel as the
// level, which OnPeriodic reads back.
GameplayEffectSpec DebridementStatusContent::CreateSpec(const GameplaySource& source, float period,
                                                        float maximumHealthFraction,
                                                        std::int32_t woundStacksPerPeriod) const {
    if (!std::isfinite(period) || !IsNonNegative(maximumHealthFraction) || woundStacksPerPeriod < 0)
        ThrowArgument("清创的周期、治疗比例或伤口愈合层数无效。");
    GameplayEffectSpec spec = MakeSpec(Effect, source, -1, maximumHealthFraction);
    spec.level = woundStacksPerPeriod;
    spec.period = std::max(kShortestDebridementPeriodSeconds, period);
    return spec;
}

}  // namespace game
