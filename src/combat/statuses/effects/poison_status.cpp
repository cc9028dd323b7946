/*
 * Runs poison as one effect per target and keeps three things in step: the stack shares of the
 * sources, the slow on the target and the service's view of the stack count. A tick or a
 * settlement turns the total into a single hit, and the shares of that moment are kept under a
 * token that travels in the hit's payload. When the hit's event comes back, the token finds those
 * shares again; a committed hit is divided among them, a rejected one only frees the slot. Removal
 * and both rollbacks go through the same teardown.
 */
#include "combat/statuses/effects/poison_status.h"

#include <algorithm>

#include "combat/ability_system/first_failure.h"
#include "combat/statuses/effects/poison_companions.h"
#include "combat/statuses/effects/status_parts.h"

namespace game {

using namespace status_parts;

namespace {

// The shares must be credited before any other listener can end the poison.
constexpr std::int32_t kFirstListener = std::numeric_limits<std::int32_t>::min();
// A tick that falls on the moment of expiry is not counted.
constexpr double kTimeTolerance = 0.000001;

using PoisonEffectStatePool = SavedStatePool<PoisonEffectState>;

// For callbacks that cannot work without the state: a missing state or one of another type throws.
// Paths on which the poison may already be gone, such as a damage event, use TryStateOf instead
// and quietly stop.
PoisonEffectState& RequireState(const Context& context) {
    auto* state = dynamic_cast<PoisonEffectState*>(context.customState);
    if (!state) ThrowInvalidOperation("Poison GameplayEffect 缺少 PoisonEffectState。");
    return *state;
}

}  // namespace

PoisonConfig::PoisonConfig(float defaultDuration, float period, std::int32_t damageTypeId)
    : DefaultDuration(defaultDuration), Period(period), DamageTypeId(damageTypeId) {
    // The comparisons are negated so that NaN fails along with zero and negative values.
    if (!(defaultDuration > 0) || !(period > 0))
        ThrowOutOfRange("defaultDuration", "毒效果的持续时间和周期必须为正数。");
}

PoisonStatusContent::PoisonStatusContent(GameplayCatalogSet& catalogs, IPoisonGameplayService& service,
                                         const PoisonConfig& config)
    : Config(config) {
    catalogs.effectConfigs.Register<PoisonConfig>(1);
    // CreateUncheckedSpec puts this handle into the spec, and OnPeriodic uses the active effect's
    // handle to read the config back from the catalog.
    ConfigHandle = catalogs.effectConfigs.Add("GameplayEffect.Poison.Config", config);
    StateTag = catalogs.tags.Register("State.Debuff.Poison");
    // One logic object serves every poisoned target, so whatever belongs to a single target has to
    // live in the custom state and not in the logic.
    Logic =
        std::make_shared<PoisonGameplayEffectLogic>(service, catalogs.tags.Register("State.Debuff.Plagued"));

    // Different sources share one effect, so a later application arrives in OnMerged with its own
    // source in the spec, and the shares must be credited there.
    GameplayEffectStackingPolicy stacking = SharedBySources();
    stacking.durationRefreshPolicy = DurationRefresh::OnSuccessfulApplicationPreserveLongest;
    stacking.refreshDurationOnOverflow = true;
    // StateTag and Logic go into the definition by value here, so both must be set before this
    // call.
    Effect = Register(
        catalogs, {.assetId = "GameplayEffect.Poison",
                   .durationType = DurationType::Duration,
                   .duration = config.DefaultDuration,
                   .period = config.Period,
                   .blockedByTags = AnyOf({catalogs.tags.Register("Immunity.Debuff")}),
                   .effectTags = {StateTag},
                   .grantedTags = {StateTag},
                   .stacking = stacking,
                   .cues = {.added = catalogs.cues.Register("Cue.Poison.Added"),
                            .stackChanged = catalogs.cues.Register("Cue.Poison.StackChanged"),
                            .periodic = catalogs.cues.Register("Cue.Poison.Periodic"),
                            .removed = catalogs.cues.Register("Cue.Poison.Removed"),
                            .addedIsPersistent = true},
                   .logic = Logic,
                   .customStateFactory = std::make_shared<PoisonEffectStatePool>("Status.Poison.Sources")});
}

GameplayEffectSpec PoisonStatusContent::CreateSpec(const GameplaySource& source, std::int32_t stackDelta,
                                                   float duration, float damagePerStack, SpecFlags flags,
                                                   std::int64_t rootCauseId) const {
    if (stackDelta <= 0 || !IsPositive(duration) || !IsPositive(damagePerStack))
        ThrowArgument("毒状态的层数、时长和每层伤害必须为有限正数。");
    GameplayEffectSpec spec = CreateUncheckedSpec(source, stackDelta, duration, damagePerStack, flags);
    // Left at 0, this makes SendStacksAdded draw an id of its own for the event.
    spec.rootCauseId = rootCauseId;
    return spec;
}

GameplayEffectSpec PoisonStatusContent::CreateUncheckedSpec(const GameplaySource& source,
                                                            std::int32_t stackDelta, float duration,
                                                            float damagePerStack, SpecFlags flags) const {
    // The damage per stack travels as the spec's magnitude, which is where OnRestored finds it
    // again after a load.
    GameplayEffectSpec spec = MakeSpec(Effect, source, duration, damagePerStack, flags);
    spec.effectConfigHandle = ConfigHandle;
    spec.stackDelta = stackDelta;
    return spec;
}

bool PoisonGameplayEffectLogic::CanApply(AbilitySystemComponent& target, const GameplayEffectSpec& spec) {
    // This also stops specs from CreateUncheckedSpec that carry no stacks; the service is not
    // asked about those.
    return spec.stackDelta >= 1 && service_.CanApplyPoison(target.Owner());
}

std::int32_t PoisonGameplayEffectLogic::CalculateCustomStack(const Context&, const GameplayEffectSpec& spec,
                                                             std::int32_t currentStacks) {
    // The service may change the incoming number, so the growth seen by OnMerged can differ from
    // spec.stackDelta: with 5 stacks and 3 incoming that the service turns into 4, the result is 9
    // and OnMerged credits 4. The sum saturates instead of wrapping round.
    return AddSaturating(currentStacks, service_.ResolveIncomingPoisonStacks(spec.stackDelta));
}

// Shared by fresh and restored poison. Both outcomes of a hit are listened for, because either one
// must free the slot that QueueDamage took.
void PoisonGameplayEffectLogic::Begin(const Context& context) {
    context.RegisterEvent(GameplayEventType::DamageCommitted, 0, kFirstListener, this);
    context.RegisterEvent(GameplayEventType::DamageRejected, 0, kFirstListener, this);
    service_.RegisterEffect(TargetOf(context), context.effect);
}

void PoisonGameplayEffectLogic::OnAdded(const Context& context, const GameplayEffectSpec& spec) {
    PoisonEffectState& state = RequireState(context);
    const ActiveGameplayEffect* effect = ActiveOf(context);
    // The shares are filled in before Begin, so that the listeners and the service never meet a
    // registered poison without them. Without an active effect to ask, one stack is assumed.
    state.Initialize(spec, context.Time(), effect ? effect->stackCount : 1);
    Begin(context);
    const std::int32_t total = state.TotalStackCount();
    UpdateStackState(TargetOf(context), 0, total, total);
    SendStacksAdded(context, spec, total);
}

void PoisonGameplayEffectLogic::OnRestored(const Context& context, const GameplayEffectSpec& spec) {
    PoisonEffectState& state = RequireState(context);
    // The shares come from the saved state; only the damage per stack is still missing and is
    // taken from the spec.
    state.InitializeRestored(spec.magnitude);
    const ActiveGameplayEffect* effect = ActiveOf(context);
    // Later steps treat the shares and the effect's stack count as the same number, so a save in
    // which they differ is refused before anything is registered.
    if (!effect || effect->stackCount != state.TotalStackCount())
        ThrowInvalidOperation("毒状态存档的来源总层数与活动效果不一致。");
    // The spec names one source, while the restored shares may name several, so each is retained
    // separately.
    for (const auto& contribution : state.Sources()) context.RetainSource(contribution.Source);
    Begin(context);
    // Only the slow is set again. There is no stack notification and no event, so loading does not
    // look like newly applied poison.
    service_.SetSlowPercent(TargetOf(context), service_.ResolveSlowPercent(state.TotalStackCount()));
}

void PoisonGameplayEffectLogic::OnMerged(const Context& context, const GameplayEffectSpec& spec,
                                         std::int32_t previous, std::int32_t current) {
    PoisonEffectState& state = RequireState(context);
    // This is the growth that really took place, not the requested one. It can be 0, for example
    // at the saturation limit; the service is then still notified, but no event goes out.
    const std::int32_t added = std::max(0, current - previous);
    state.AddContribution(spec.source, added, context.Time());
    UpdateStackState(TargetOf(context), previous, state.TotalStackCount(), added);
    SendStacksAdded(context, spec, added);
}

void PoisonGameplayEffectLogic::OnStackAdjusted(const Context& context, std::int32_t previous,
                                                std::int32_t current) {
    PoisonEffectState& state = RequireState(context);
    const ActiveGameplayEffect* effect = ActiveOf(context);
    // An adjustment brings no spec, so a bare one is made from the effect's own source. It has no
    // flags and no root cause, and any event sent for it gets a fresh id.
    const GameplayEffectSpec cause{.source = effect ? effect->source : GameplaySource()};
    state.SetTotalStackCount(current, cause.source, context.Time());
    // A drop from 10 to 4 gives 0 here: the service hears of 10 and 4, and no event is sent.
    const std::int32_t added = std::max(0, state.TotalStackCount() - previous);
    UpdateStackState(TargetOf(context), previous, state.TotalStackCount(), added);
    SendStacksAdded(context, cause, added);
}

// Takes out one source's share and returns what is left as the effect's new count. If the source
// held 3 of 8 stacks, the service is told 8 to 5 with nothing added, and 5 is returned. A source
// without stacks changes neither slow nor notification. Hits already submitted keep their captured
// shares.
std::int32_t PoisonGameplayEffectLogic::OnSourceInvalidated(const Context& context, EntityHandle source,
                                                            std::int32_t currentStacks) {
    PoisonEffectState& state = RequireState(context);
    if (state.RemoveSource(source) > 0)
        UpdateStackState(TargetOf(context), currentStacks, state.TotalStackCount(), 0);
    return state.TotalStackCount();
}

void PoisonGameplayEffectLogic::OnAddedRollback(const Context& context) {
    End(context);
}

void PoisonGameplayEffectLogic::OnRestoreRollback(const Context& context) {
    End(context);
}

void PoisonGameplayEffectLogic::OnRemoved(const Context& context, RemovalReason) {
    End(context);
}

void PoisonGameplayEffectLogic::End(const Context& context) {
    PoisonEffectState& state = RequireState(context);
    const EntityHandle target = TargetOf(context);
    // The old total must be read before the shares are cleared, or the service would be told of a
    // change from 0 to 0.
    const std::int32_t previous = state.TotalStackCount();
    state.ClearContributions();
    FirstFailure failure;
    // An exception from the service is held back here so that the effect is still unregistered,
    // and is raised again at the end.
    failure.Run([&] { UpdateStackState(target, previous, 0, 0); });
    service_.UnregisterEffect(target, context.effect);
    failure.ThrowIfAny();
}

void PoisonGameplayEffectLogic::UpdateStackState(EntityHandle target, std::int32_t previous,
                                                 std::int32_t current, std::int32_t added) {
    // The slow is set first, so that whoever reacts to the notification finds it matching the new
    // count. The end of the poison takes this path too, with a count of 0.
    service_.SetSlowPercent(target, service_.ResolveSlowPercent(current));
    service_.NotifyStackChanged(target, previous, current, std::max(0, added));
}

void PoisonGameplayEffectLogic::SendStacksAdded(const Context& context, const GameplayEffectSpec& cause,
                                                std::int32_t added) {
    if (added < 1) return;
    GameplayEvent event{.customEventId = StacksAddedEventId,
                        .source = cause.source.entity,
                        .target = TargetOf(context),
                        .effect = context.effect,
                        .intValue = added,
                        .rootCauseId = cause.rootCauseId};
    // Only this one flag is carried over from the spec to the event.
    if (HasAny(cause.flags, SpecFlags::TriggeredByFrozen))
        event.flags = GameplayEventFlags::TriggeredByFrozen;
    if (event.rootCauseId == 0) {
        // Starting over at the limit avoids signed overflow, which is undefined. The increment
        // follows the reset, so the next id is 1 and 0 keeps its meaning of no root cause.
        if (nextStackRootCauseId_ == std::numeric_limits<std::int64_t>::max()) nextStackRootCauseId_ = 0;
        event.rootCauseId = ++nextStackRootCauseId_;
    }
    context.Commands().SendEvent(event.target, event);
}

void PoisonGameplayEffectLogic::OnPeriodic(const Context& context) {
    PoisonEffectState& state = RequireState(context);
    const ActiveGameplayEffect* effect = ActiveOf(context);
    if (!effect) return;
    const PoisonConfig& config = context.Configs().GetTable<PoisonConfig>().Get(effect->effectConfigHandle);
    // The result is ignored: a tick that deals nothing or is refused is not made up for later.
    QueueDamage(*context.target, context.effect, state, config, 1);
}

// False covers a missing state, a count below 1, damage of 0 and a hit refused at once. A deferred
// hit counts as true although its outcome is still open.
bool PoisonGameplayEffectLogic::SettleDamage(AbilitySystemComponent& target,
                                             const ActiveGameplayEffect& effect, const PoisonConfig& config,
                                             std::int32_t triggerCount) {
    auto* state = TryStateOf<PoisonEffectState>(&effect);
    return state && triggerCount > 0 && QueueDamage(target, effect.handle, *state, config, triggerCount);
}

bool PoisonGameplayEffectLogic::QueueDamage(AbilitySystemComponent& target, EffectHandle effect,
                                            PoisonEffectState& state, const PoisonConfig& config,
                                            std::int32_t triggerCount) {
    const std::int32_t total = state.TotalStackCount();
    const std::int32_t damage = ApplyPlaguedMultiplier(
        target,
        service_.ResolvePeriodicDamage(target.Owner(), total, total, state.DamagePerStack(), triggerCount));
    // Leaving before the capture means that no slot is taken for a hit that is never submitted.
    if (damage <= 0) return false;

    // A hit can name only one source, so the strongest share stands for all of them until
    // SplitDamage credits each.
    const PoisonDamageSource primary = ResolvePrimarySource(state);
    // The capture must come before the submission, because the commit event may arrive while
    // SubmitDamage is still running and needs the token.
    const std::int32_t token = state.CapturePendingDamage();
    // The hit may end the poison, and then the state is no longer this effect's.
    const auto releaseSlot = [&] {
        if (auto* live = TryStateOf<PoisonEffectState>(target.TryGetActiveEffect(effect)))
            live->DiscardPendingDamage(token);
    };
    try {
        // Read before submitting, since it decides whether a result without a commit means refused
        // or merely not processed yet.
        const bool isDeferred = target.IsCommandSubmissionDeferred();
        const GameplayDamageResult result =
            target.SubmitDamage({.source = primary.Entity,
                                 .target = target.Owner(),
                                 .effect = effect,
                                 .baseDamage = static_cast<float>(damage),
                                 .criticalChance = service_.ResolveCriticalChance(),
                                 .criticalMultiplier = service_.ResolveCriticalMultiplier(),
                                 .damageTypeId = config.DamageTypeId,
                                 .sourceId = primary.SourceId,
                                 .sourceType = GameplayDamageSourceType::Effect,
                                 .flags = GameplayEventFlags::Periodic,
                                 .payloadToken = token});
        // The slot is left to ReceiveGameplayEvent here. Freeing it for a deferred hit would leave
        // the later commit event without shares to split by.
        if (isDeferred || result.committed) return true;
    } catch (...) {
        releaseSlot();
        throw;
    }
    releaseSlot();
    return false;
}

std::int32_t PoisonGameplayEffectLogic::ApplyPlaguedMultiplier(const AbilitySystemComponent& target,
                                                               std::int32_t damage) const {
    if (damage < 1) return 0;
    const ActiveGameplayEffect* plagued = target.TryGetActiveEffectWithTag(plaguedTag_);
    const double percent = plagued ? PlaguedStatusContent::GetDamageMultiplierPercent(*plagued) : 0.0f;
    // The percentage is added on top: 7 damage with 50 percent gives 150 * 7 / 100 = 10.5, rounded
    // to 11. The product is a double, so large damage does not overflow an integer on the way.
    // Without a positive percentage the damage stays as it is.
    return percent > 0 ? ToInt32(RoundHalfAwayFromZero((percent + 100) * damage / 100)) : damage;
}

PoisonDamageSource PoisonGameplayEffectLogic::ResolvePrimarySource(const PoisonEffectState& state) {
    PoisonDamageSource primary{.SourceId = unknownSourceId_};
    std::int32_t mostStacks = 0;
    for (const auto& contribution : state.Sources()) {
        // On a tie the earlier share wins. The maximum moves only when a source resolves: with
        // shares of 4, 6 and 6 where the second cannot be resolved, the third is still tried and
        // wins. If none resolves, the fallback id is used with a default entity.
        if (contribution.Stacks <= mostStacks) continue;
        if (const auto resolved = service_.TryResolveDamageSource(contribution)) {
            primary = *resolved;
            mostStacks = contribution.Stacks;
        }
    }
    return primary;
}

void PoisonGameplayEffectLogic::ReceiveGameplayEvent(AbilitySystemComponent& owner, GameplayEvent& event) {
    // The listener also hears of hits from other effects; those have no poison state and end here.
    auto* state = TryStateOf<PoisonEffectState>(owner.TryGetActiveEffect(event.effect));
    if (!state) return;
    FirstFailure failure;
    // The event's intValue holds the token and its value the damage, which is rounded before it is
    // split.
    if (event.type == GameplayEventType::DamageCommitted)
        failure.Run([&] { SplitDamage(owner.Owner(), *state, event.intValue, RoundToInt(event.value)); });
    // The slot is freed for rejected hits and after a failed split as well; the failure is raised
    // only afterwards.
    state->DiscardPendingDamage(event.intValue);
    failure.ThrowIfAny();
}

void PoisonGameplayEffectLogic::SplitDamage(EntityHandle target, const PoisonEffectState& state,
                                            std::int32_t token, std::int32_t damage) {
    std::int32_t remaining = damage;
    // A listener of the report may settle more poison and so move the slot: it is looked up for each share.
    for (std::size_t index = 0; remaining > 0; ++index) {
        const auto* pending = state.TryGetPendingDamage(token);
        if (!pending || pending->totalStack < 1 || index >= pending->sources.size()) return;
        // Copied, because the report below may move or refill the slot this entry sits in.
        const PoisonSourceContribution contribution = pending->sources[index];
        const double fraction = static_cast<double>(contribution.Stacks) / pending->totalStack;
        const bool isLast = index + 1 == pending->sources.size();
        // The last source takes what rounding left over, so the shares add up to the damage: 10
        // over three equal sources gives 3, 3 and 4. The clamp keeps earlier shares that were
        // rounded up from taking more than is left.
        const std::int32_t share =
            isLast ? remaining : std::clamp(ToInt32(RoundHalfToEven(fraction * damage)), 0, remaining);
        // Subtracted before the source is checked, so the part of a source that can no longer be
        // resolved is dropped and not handed to the others.
        remaining -= share;
        if (share >= 1 && service_.TryResolveDamageSource(contribution))
            service_.ReportDamage(target, contribution, share);
    }
}

std::int32_t PoisonGameplayEffectLogic::GetRemainingTriggerCount(const ActiveGameplayEffect& effect,
                                                                 const PoisonConfig& config) {
    const double remaining = effect.expirationTime - effect.nextPeriodicTime;
    if (!(remaining > kTimeTolerance) || !(config.Period > 0)) return 0;
    // Counts the next tick and those after it that fall before expiry. With the next tick at 7,
    // expiry at 10 and a period of 1, the ceiling of 2.999999 is 3, for ticks at 7, 8 and 9; the
    // one at 10 is left out by the tolerance.
    return ToInt32(std::ceil((remaining - kTimeTolerance) / static_cast<double>(config.Period)));
}

std::int32_t PoisonGameplayEffectLogic::RemoveStacks(AbilitySystemComponent& target,
                                                     const ActiveGameplayEffect& effect,
                                                     std::int32_t requested, RemovalReason reasonWhenZero) {
    const auto* state = TryStateOf<PoisonEffectState>(&effect);
    if (!state || requested <= 0) return 0;
    const std::int32_t total = state->TotalStackCount();
    // Capped at what is there: asking for 5 of 3 removes 3 and sets the count to 0, which is when
    // reasonWhenZero matters. The state is only read here; the shares follow through the logic's
    // callbacks.
    const std::int32_t removed = std::min(requested, total);
    return target.SetEffectStackCount(effect.handle, total - removed, reasonWhenZero) ? removed : 0;
}

}  // namespace game
