/*
 * Ties together the abilities, effects, attributes, tags, events and cues of one entity. Many
 * public calls go to the world with the owner's handle, while the methods ending in Internal
 * change the component's own state. Initialize() opens it for an owner and DeactivateInternal()
 * empties it again, after which it can be initialized anew. A change of the owned tags leads back
 * in through HandleOwnedTagChanged(), which may cancel running executions.
 */
#include "combat/ability_system/component/ability_system_component.h"

#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/diagnostics/rejection_history.h"
#include "combat/ability_system/values/system_options.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

#include <algorithm>

namespace game {
namespace {

// Reasons other than disabling and death, Cancelled among them, become OwnerRecycled.
GameplayEffectRemovalReason RemovalReasonFor(AbilityEndReason reason) {
    switch (reason) {
        case AbilityEndReason::OwnerDisabled: return GameplayEffectRemovalReason::OwnerDisabled;
        case AbilityEndReason::OwnerDied: return GameplayEffectRemovalReason::OwnerDied;
        default: return GameplayEffectRemovalReason::OwnerRecycled;
    }
}

}  // namespace

// The world must already be held by a shared_ptr, or shared_from_this() throws. The tag counts
// have one slot more than there are tags, so an id up to Count() can be the index itself. The
// capacities for abilities and executions have floors of 4 and 2, whatever the options say.
AbilitySystemComponent::AbilitySystemComponent(GameplayAbilitySystemWorld& world)
    : world_(world.shared_from_this()),
      looseTagCounts_(static_cast<std::size_t>(world.Catalogs().tags.Count()) + 1),
      abilities_(std::max(4, world.Options().initialAbilityCapacityPerEntity)),
      executions_(std::max(2, world.Options().initialExecutionCapacityPerEntity)),
      abilitySets_(*this),
      attributes_(world.Catalogs().attributes, world.Options().initialModifierCapacityPerEntity, &world),
      integerAttributes_(world.Catalogs().integerAttributes, world),
      tags_(world.Catalogs().tags, &world),
      immunityTags_(world.Catalogs().tags, &world),
      events_(*this, *this, world, world.Options().initialEventListenerCapacityPerEntity),
      cues_(owner_, world.Services().cues, world.Services(), world,
            world.Options().initialCueCapacityPerEntity),
      effects_(*this, world.Options().initialEffectCapacityPerEntity),
      tasks_(*this) {}

// Destruction does not go through DeactivateInternal(), so the lifecycle sink hears nothing from
// here.
AbilitySystemComponent::~AbilitySystemComponent() = default;

// --- Coming and going ---

void AbilitySystemComponent::Initialize(EntityHandle owner) {
    // A second start would swap the owner under running executions and effects. After a
    // deactivation the call is allowed again.
    if (isOperational_) engine::ThrowInvalidOperation("运行中的 AbilitySystemComponent 不能重复初始化。");
    owner_ = owner;
    isOperational_ = true;
    // DeactivateInternal() drops the handlers of tags_, so each start has to subscribe anew.
    ownedTagsChanged_ =
        tags_.changed.Subscribe([this](const GameplayTagChange&) { HandleOwnedTagChanged(); });
}

void AbilitySystemComponent::MarkDead() {
    world_->MarkOwnerDead(owner_);
}
void AbilitySystemComponent::Disable() {
    world_->DisableOwner(owner_);
}

// Tears down in a fixed order: executions, effects, abilities, listeners and cues first, then the
// plain state they worked on, and the lifecycle sink last. Steps wrapped in failure.Run() do not
// stop the ones after them; the first failure is thrown at the very end.
void AbilitySystemComponent::DeactivateInternal(AbilityEndReason reason) {
    // Kept aside because owner_ may be cleared before the sink is told whose component it was.
    const EntityHandle owner = owner_;
    // An entity that died and is then recycled comes here twice. The second time only the handle
    // is dropped, and the sink is not told again.
    if (!isOperational_) {
        if (reason == AbilityEndReason::OwnerRecycled) owner_ = {};
        return;
    }
    // Cleared before anything else, so that code run by the steps below finds the component
    // closed: loose tags are ignored, tag changes start no reevaluation, and a nested deactivation
    // returns at once.
    isOperational_ = false;
    FirstFailure failure;
    failure.Run([&] { CancelAllExecutions(reason); });
    failure.Run([&] { effects_.Reset(RemovalReasonFor(reason)); });
    // Slots are released only after the executions and effects have been ended.
    for (std::int32_t i = 0; i < abilities_.SlotCount(); ++i)
        if (abilities_.IsActive(i)) abilities_.Release(i);
    failure.Run([&] { events_.Clear(); });
    failure.Run([&] { cues_.StopAll(); });

    // The tag handler is still subscribed here, but it returns early because isOperational_ is
    // already false.
    tags_.Clear();
    std::fill(looseTagCounts_.begin(), looseTagCounts_.end(), 0);
    abilitySets_.Reset();
    immunityTags_.Clear();
    attributes_.Reset();
    integerAttributes_.Reset();
    // Without this, the handler of this life would still be attached when Initialize() adds the
    // next one.
    tags_.ClearChangedHandlers();
    immunityTags_.ClearChangedHandlers();
    // Only recycling gives up the handle; a dead or disabled component still knows its owner.
    if (reason == AbilityEndReason::OwnerRecycled) owner_ = {};

    // The sink is optional: a lifecycle service that is absent or lacks this interface gives null
    // and is passed over. It is told after the state has been emptied.
    if (const auto lifecycle =
            std::dynamic_pointer_cast<IGameplayEntityDeactivationSink>(world_->Services().entityLifecycle);
        lifecycle && owner.IsValid())
        failure.Run([&] { lifecycle->OnAbilitySystemDeactivated(owner, reason); });
    failure.ThrowIfAny();
}

// --- State of the world around it ---

bool AbilitySystemComponent::IsCommandSubmissionDeferred() const {
    return world_->CommandsAreDeferred();
}

// Being at a safe point is not enough: a listener that threw can leave changes queued in an
// attribute set, and until they are told the state does not count as committed.
bool AbilitySystemComponent::HasCommittedState() const {
    return isOperational_ && world_->IsAtSafePoint() && attributes_.IsCommitted() &&
           integerAttributes_.IsCommitted();
}

// The caller supplies the message, so the error names the operation that was refused.
void AbilitySystemComponent::RequireSafePoint(const char* refusal) const {
    if (!world_->IsAtSafePoint()) engine::ThrowInvalidOperation(refusal);
}

// Abilities, executions and effects are checked by their own handles. An external owner has none
// here, so its listener is valid as long as the component is operational.
bool AbilitySystemComponent::IsGameplayEventOwnerValid(const GameplayEventListenerOwner& listenerOwner) {
    switch (listenerOwner.kind) {
        case GameplayEventOwnerKind::Ability: return IsAbilityHandleValid(listenerOwner.ability);
        case GameplayEventOwnerKind::AbilityExecution:
            return IsExecutionHandleValid(listenerOwner.abilityExecution);
        case GameplayEventOwnerKind::Effect: return effects_.IsValid(listenerOwner.effect);
        case GameplayEventOwnerKind::External: break;
    }
    return isOperational_;
}

// --- Tags ---

void AbilitySystemComponent::AddLooseTag(GameplayTagId tag) {
    if (isOperational_) world_->AddLooseTag(*this, tag);
}

bool AbilitySystemComponent::RemoveLooseTag(GameplayTagId tag) {
    return isOperational_ && world_->RemoveLooseTag(*this, tag);
}

// Also takes ids that are invalid or out of range and answers 0 for them, which
// RemoveLooseTagInternal() relies on.
std::int32_t AbilitySystemComponent::GetLooseTagCount(GameplayTagId tag) const {
    const auto index = static_cast<std::size_t>(tag.value);
    return tag.IsValid() && index < looseTagCounts_.size() ? looseTagCounts_[index] : 0;
}

void AbilitySystemComponent::AddLooseTagInternal(GameplayTagId tag) {
    // Must come first: the index below is not checked.
    world_->Catalogs().tags.ValidateId(tag);
    ++looseTagCounts_[static_cast<std::size_t>(tag.value)];
    tags_.AddTag(tag);
}

bool AbilitySystemComponent::RemoveLooseTagInternal(GameplayTagId tag) {
    // Only tags that were added loosely can be taken back: after two adds, a third removal changes
    // nothing and returns false. A count above zero also proves that the index below is in range.
    if (GetLooseTagCount(tag) == 0) return false;
    --looseTagCounts_[static_cast<std::size_t>(tag.value)];
    // The answer is that of tags_, not whether the loose count went down.
    return tags_.RemoveTag(tag);
}

// Asks the world to look at the effects again, then walks the active executions and requests
// cancellation where the ability's queries now match the tags.
void AbilitySystemComponent::HandleOwnedTagChanged() {
    if (!isOperational_) return;
    world_->RequestEffectReevaluation(owner_);
    for (std::int32_t i = 0; i < executions_.SlotCount(); ++i) {
        if (!executions_.IsActive(i)) continue;
        const auto scope = executions_[i].scope;
        if (!scope->IsActive()) continue;
        const auto queries = scope->Definition()->CancellationQueries();
        // One matching query is enough. Empty queries are skipped, so an ability that leaves one
        // blank is not cancelled by it.
        if (std::any_of(queries.begin(), queries.end(), [&](const GameplayTagQuery& query) {
                return !query.IsEmpty() && query.Matches(tags_);
            }))
            scope->RequestCancellation(AbilityEndReason::Cancelled);
    }
}

// --- Effects, damage and events ---

EffectApplyResult AbilitySystemComponent::ApplyEffect(const GameplayEffectSpec& spec) {
    return world_->ApplyEffect(owner_, spec);
}

// While recording is enabled, each result is handed over, accepted or not; telling them apart is
// left to the recorder.
EffectApplyResult AbilitySystemComponent::ApplyEffectInternal(const GameplayEffectSpec& spec) {
    const EffectApplyResult result = effects_.Apply(spec);
    if (world_->Rejections().IsEnabled())
        world_->Rejections().RecordEffect(world_->Clock().Time(), owner_, spec, result);
    return result;
}

bool AbilitySystemComponent::RemoveEffect(EffectHandle effect, GameplayEffectRemovalReason reason) {
    return world_->RemoveEffect(owner_, effect, reason);
}

bool AbilitySystemComponent::RemoveEffectInternal(EffectHandle effect, GameplayEffectRemovalReason reason) {
    return effects_.Remove(effect, reason);
}

// Answers false by itself when the component is not operational, whereas RemoveEffect() leaves
// that decision to the world.
bool AbilitySystemComponent::SetEffectStackCount(EffectHandle effect, std::int32_t count,
                                                 GameplayEffectRemovalReason reasonWhenZero) {
    return isOperational_ && world_->SetEffectStackCount(owner_, effect, count, reasonWhenZero);
}

bool AbilitySystemComponent::SetEffectMagnitude(EffectHandle effect, float magnitude) {
    return isOperational_ && world_->SetEffectMagnitude(owner_, effect, magnitude);
}

bool AbilitySystemComponent::RestoreEffectTiming(EffectHandle effect, double remainingDuration,
                                                 double remainingPeriod) {
    return effects_.RestoreTiming(effect, remainingDuration, remainingPeriod);
}

EffectApplyResult AbilitySystemComponent::RestoreEffect(const GameplayEffectSpec& spec,
                                                        double remainingDuration, double remainingPeriod,
                                                        const GameplayCustomEffectStateSnapshot* savedState,
                                                        IGameplayPersistentEntityResolver* entities) {
    // Checked before the operation is opened, since an open operation would itself count as work
    // in progress. The restore then runs as one operation, so commands submitted meanwhile wait
    // for its end.
    RequireSafePoint("效果恢复必须在 World 安全点执行。");
    return world_->RunOperation(
        [&] { return effects_.Restore(spec, remainingDuration, remainingPeriod, savedState, entities); });
}

bool AbilitySystemComponent::RemoveEffectSourceContribution(EffectHandle effect, EntityHandle source) {
    RequireSafePoint("来源贡献只能在 World 安全点主动撤销。");
    return world_->RunOperation([&] { return effects_.RemoveSourceContribution(effect, source); });
}

bool AbilitySystemComponent::RemoveEffectSourceContribution(EffectHandle effect,
                                                            const GameplaySource& source) {
    RequireSafePoint("来源贡献只能在 World 安全点主动撤销。");
    return world_->RunOperation([&] { return effects_.RemoveSourceContribution(effect, source); });
}

// Unlike RestoreEffect(), this does not ask for a safe point, but it too is bracketed as one
// operation.
void AbilitySystemComponent::RollbackEffectsAfterFailedRestore() {
    world_->RunOperation([&] { effects_.RollbackAfterFailedRestore(); });
}

// The owner is not passed along; the world gets the request just as it is.
GameplayDamageResult AbilitySystemComponent::SubmitDamage(const GameplayDamageRequest& request) {
    return world_->SubmitDamage(request);
}

void AbilitySystemComponent::SendEvent(const GameplayEvent& event) {
    world_->SendEvent(owner_, event);
}

// The event goes by mutable reference, so what handlers write is there for the caller to read. If
// the component is not operational, it comes back untouched.
void AbilitySystemComponent::DispatchMutableEvent(GameplayEvent& event) {
    if (isOperational_) world_->DispatchMutableEvent(owner_, event);
}

// A missing source throws instead of giving a default number, so a world set up without one is
// noticed at the first read.
float AbilitySystemComponent::GetGlobalAttribute(GameplayAttributeId attribute) const {
    const auto source = world_->Services().globalAttributes;
    if (!source) engine::ThrowInvalidOperation("当前 World 未配置全局规则属性来源。");
    return source->GetCurrentValue(attribute);
}

// --- Ability sets ---

AbilitySetHandle AbilitySystemComponent::GrantAbilitySet(std::shared_ptr<const GameplayAbilitySet> set,
                                                         const GameplaySource& source) {
    return abilitySets_.Grant(std::move(set), source, false);
}
AbilitySetHandle AbilitySystemComponent::RestoreAbilitySet(std::shared_ptr<const GameplayAbilitySet> set,
                                                           const GameplaySource& source) {
    // Same path as GrantAbilitySet(); the last argument alone marks the grant as restored.
    return abilitySets_.Grant(std::move(set), source, true);
}
void AbilitySystemComponent::AttachRestoredAbilitySetEffect(AbilitySetHandle grant, EffectHandle effect) {
    abilitySets_.AttachRestoredEffect(grant, effect);
}
void AbilitySystemComponent::ActivateRestoredAbilitySet(AbilitySetHandle grant) {
    abilitySets_.ActivateRestored(grant);
}
// Returns nothing, so an objection can reach the caller only as an exception.
void AbilitySystemComponent::ValidateAbilitySetSaveState(AbilitySetHandle grant) const {
    abilitySets_.ValidateSaveState(grant);
}
bool AbilitySystemComponent::RevokeAbilitySet(AbilitySetHandle grant) {
    return abilitySets_.Revoke(grant);
}
AbilityHandle AbilitySystemComponent::GetAbilitySetAbility(AbilitySetHandle grant, std::int32_t index) const {
    return abilitySets_.GetAbility(grant, index);
}
bool AbilitySystemComponent::IsAbilitySetEffect(AbilitySetHandle grant, EffectHandle effect) const {
    return abilitySets_.OwnsEffect(grant, effect);
}

}  // namespace game
