/*
 * Keeps a record of each stat bonus in a combat session and passes changes on to the unit's state
 * as attribute sources. Add, Set and SetSource find the unit, then either book a new record
 * through CreateContribution or reach Change, which swaps the source of a known one and ends it at
 * value 0. contributions_ owns the records; the owner lists, names and entity lists only refer to
 * them, so Insert and Take must keep all four in step. Records change before the unit is told,
 * because what runs then may call back in here. After Dispose, additions and changes do nothing,
 * while removals still work.
 */
#include "combat/unit_state/contributions/attribute_contribution_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/first_failure.h"
#include "combat/ability_system/values/growth_precision.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/unit_state/contributions/contribution_record.h"
#include "combat/unit_state/contributions/unit_host.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/error.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/base/text.h"
#include "engine/scene/object.h"

#include <algorithm>
#include <atomic>
#include <cassert>

namespace game {
namespace {

// Incremented before use, so the first service gets scope 1 and no two in the process share one. A
// handle kept from an earlier service then fails the scope check in TryGet instead of hitting a
// new bonus with the same id.
std::atomic<std::int64_t> lastScope = 0;

// Tests the value in the form in which it is held, without converting; a ratio is zero when its
// numerator is.
bool IsZero(const GameplayModifierValue& value) {
    if (value.IsRatio()) return value.Numerator() == 0;
    return value.IsInteger() ? value.GetInteger() == 0 : value.GetFloat() == 0;
}

// Versions count every change of a unit: they say nothing about the input itself.
bool HaveEqualInputs(std::span<const AttributeDependencyInput> left,
                     std::span<const AttributeDependencyInput> right) {
    // Order and length count too: the same inputs listed in another order are a change.
    return std::ranges::equal(left, right, [](const auto& a, const auto& b) {
        return a.unit == b.unit && a.attributeKey == b.attributeKey && a.value == b.value;
    });
}

}  // namespace

// ---- the service

std::shared_ptr<AttributeContributionService> AttributeContributionService::Create(
    GameplayAbilitySystemWorld& world, ResolveOwner resolveOwner, ResolveState resolveState) {
    // The constructor is private, out of reach for std::make_shared, hence the plain new.
    const std::shared_ptr<AttributeContributionService> service(
        new AttributeContributionService(world, std::move(resolveOwner), std::move(resolveState)));
    // The event gets a bare pointer, so the subscription has to be taken back before the service
    // goes away.
    world.entityInvalidated.Add(service.get(), &AttributeContributionService::ReleaseEntity);
    return service;
}

// Shares ownership of the world, which must therefore already be held by a shared_ptr, and keeps
// it alive as long as the service.
AttributeContributionService::AttributeContributionService(GameplayAbilitySystemWorld& world,
                                                           ResolveOwner resolveOwner,
                                                           ResolveState resolveState)
    : world_(world.shared_from_this()),
      resolveOwner_(std::move(resolveOwner)),
      resolveState_(std::move(resolveState)),
      scope_(++lastScope) {}

// Covers a service let go without Dispose. It does not withdraw bonuses from their units.
AttributeContributionService::~AttributeContributionService() {
    world_->entityInvalidated.Remove(this, &AttributeContributionService::ReleaseEntity);
}

// The flag goes up first, so whatever the removals set off cannot add new bonuses. Remove does not
// look at the flag and still does its work.
void AttributeContributionService::Dispose() {
    if (disposed_) return;
    disposed_ = true;
    world_->entityInvalidated.Remove(this, &AttributeContributionService::ReleaseEntity);
    linkRoutesByTarget_.clear();
    // Remove erases from contributions_, so the loop needs its own list of ids. The map has no
    // order; sorting makes the withdrawal run from the oldest bonus to the newest.
    std::vector<std::int64_t> ids;
    ids.reserve(contributions_.size());
    for (const auto& [id, contribution] : contributions_) ids.push_back(id);
    std::sort(ids.begin(), ids.end());
    RemoveAll(ids);
}

// The command is dropped without notice after Dispose or once the world is disposed, so a caller
// must not count on it to run.
void AttributeContributionService::Submit(GameplayStateCommandPtr command) {
    if (!disposed_ && !world_->IsDisposed()) world_->SubmitStateCommand(std::move(command));
}

bool AttributeContributionService::CanCommit(const GameplayStateCommandContext& context,
                                             EntityHandle entity) const {
    return !disposed_ && context.CanCommit(world_->Entities().TryGetAbilitySystem(entity));
}

// ---- look-ups

AttributeContributionService::Contribution* AttributeContributionService::TryGet(
    AttributeContributionHandle handle) const {
    // Ids start at 1 in every service, so an id alone would be ambiguous.
    if (handle.scope != scope_) return nullptr;
    const auto found = contributions_.find(handle.id);
    return found == contributions_.end() ? nullptr : found->second.get();
}

AttributeContributionService::Contribution* AttributeContributionService::TryGet(
    SceneObject* owner, std::string_view sourceKey) const {
    // A blank key finds nothing, in line with CreateContribution, which leaves such bonuses
    // unnamed.
    if (!owner || IsBlank(sourceKey)) return nullptr;
    const auto found = named_.find({owner->InstanceId(), sourceKey});
    return found == named_.end() ? nullptr : TryGet({scope_, found->second});
}

// Gives the newest bonus of the scene object; following `next` leads to the older ones. Null when
// it has none.
AttributeContributionService::Contribution* AttributeContributionService::FirstOf(
    std::int32_t objectId) const {
    const auto found = firstByOwner_.find(objectId);
    return found == firstByOwner_.end() ? nullptr : found->second;
}

// A bonus also counts as dead when the entity that gave it is gone, even if its bearer still
// stands. TryGet does not ask this, so a handle can still find a dead record.
bool AttributeContributionService::IsLive(const Contribution& contribution) const {
    return !contribution.state->IsDisposed() && world_->Entities().IsValid(contribution.entity) &&
           world_->Entities().IsValid(contribution.origin);
}

// Prefers the state that the scene object holds, but only if it is live and belongs to this very
// entity; otherwise asks the resolver. Null when neither has one. The shared pointer lets a record
// keep its state alive.
std::shared_ptr<UnitState> AttributeContributionService::FindState(SceneObject* owner,
                                                                   EntityHandle entity) const {
    const IUnitHost* const host = owner ? owner->TryGet<IUnitHost>() : nullptr;
    UnitState* state = host ? host->TryUnitState() : nullptr;
    if (!state || state->IsDisposed() || state->Entity() != entity) state = resolveState_(entity);
    return state ? state->shared_from_this() : nullptr;
}

// ---- the indices

void AttributeContributionService::Insert(std::unique_ptr<Contribution> contribution) {
    // Enters the record in every index. The lists hold raw pointers to it, which stay good when
    // the map grows because the record itself lives behind a unique_ptr.
    Contribution& added = *contribution;
    const std::int64_t id = added.handle.id;
#ifndef NDEBUG
    // The later one would take the earlier one's place on the unit, and the end of either would end both.
    for (const Contribution* other = FirstOf(added.objectId); other; other = other->next)
        assert(other->source->StableId() != added.source->StableId());
#endif
    // CreateContribution hands out rising ids, so appending keeps the list ascending, as the
    // binary search in Untrack requires.
    byEntity_[added.entity].push_back(id);
    // Listed under the giver as well, so that ReleaseEntity finds it from either side. When both
    // are the same entity, one entry is enough, and Take must apply the same test.
    if (added.origin != added.entity) byEntity_[added.origin].push_back(id);
    // A reference into the map: for a scene object without bonuses it is a fresh null entry, which
    // the new record then fills as head of the list.
    Contribution*& first = firstByOwner_[added.objectId];
    added.next = first;
    if (first) first->previous = &added;
    first = &added;
    // emplace would keep an older entry of the same name; CreateContribution has already refused a
    // name that is taken.
    if (added.sourceKey.IsSet()) named_.emplace(Name{added.objectId, added.sourceKey}, id);
    contributions_.emplace(id, std::move(contribution));
}

// The counterpart of Insert: takes the record out of every index and hands it to the caller, who
// still needs its state and source. Null when the handle is unknown, so a second removal is
// harmless.
std::unique_ptr<AttributeContributionService::Contribution> AttributeContributionService::Take(
    AttributeContributionHandle handle) {
    if (!TryGet(handle)) return nullptr;
    const auto entry = contributions_.find(handle.id);
    std::unique_ptr<Contribution> taken = std::move(entry->second);
    contributions_.erase(entry);

    Untrack(taken->entity, handle.id);
    if (taken->origin != taken->entity) Untrack(taken->origin, handle.id);
    // With C, B, A from newest to oldest, taking B joins C and A. Taking C clears B's `previous`
    // here and makes B the head below. Taking the last one erases the owner's entry.
    if (taken->next) taken->next->previous = taken->previous;
    if (taken->previous)
        taken->previous->next = taken->next;
    else if (taken->next)
        firstByOwner_[taken->objectId] = taken->next;
    else
        firstByOwner_.erase(taken->objectId);
    taken->previous = taken->next = nullptr;
    if (taken->sourceKey.IsSet()) named_.erase({taken->objectId, taken->sourceKey});
    return taken;
}

// The entity must have a list and the id must be in it; neither is checked. From 3, 7, 9, removing
// 7 leaves 3, 9. An emptied list is erased, so the map holds no entries for entities without
// bonuses.
void AttributeContributionService::Untrack(EntityHandle entity, std::int64_t id) {
    const auto entry = byEntity_.find(entity);
    std::vector<std::int64_t>& ids = entry->second;
    ids.erase(std::lower_bound(ids.begin(), ids.end(), id));
    if (ids.empty()) byEntity_.erase(entry);
}

// ---- new bonuses

AttributeContributionHandle AttributeContributionService::CreateContribution(
    const Creation& request, AttributeContributionHandle& published) {
    // An empty result means that nothing was booked. `published` is then left as the caller had
    // it.
    if (disposed_ || !request.asc->IsOperational()) return {};
    if (TryGet(request.owner, request.sourceKey)) return {};
    Creation creation = request;
    const EntityHandle entity = creation.asc->Owner();
    // Filled in before it is stored, since later changes compare their origin with the stored one.
    if (!creation.origin.IsValid()) creation.origin = entity;

    // The number is used up even if a step below throws; gaps do no harm, reuse would.
    const AttributeContributionHandle handle{scope_, ++nextId_};
    UnitStatePtr state = FindState(creation.owner, entity);
    if (!state) ThrowInvalidOperation("属性来源目标尚未绑定UnitState。");
    // Made before the record is entered, so a failure up to here leaves the indices untouched.
    const UnitAttributeSourcePtr source = CreateStateSource(creation, *state, handle.id);

    auto contribution = std::make_unique<Contribution>();
    contribution->handle = handle;
    contribution->objectId = creation.objectId;
    contribution->entity = entity;
    contribution->origin = creation.origin;
    contribution->property = creation.property;
    contribution->bonus = creation.bonus;
    contribution->value = creation.value;
    if (!IsBlank(creation.sourceKey)) contribution->sourceKey = creation.sourceKey;
    contribution->ruleId = creation.ruleId;
    contribution->state = state;
    contribution->source = source;
    Insert(std::move(contribution));

    // Before the unit hears of it: what runs then already finds the bonus.
    published = handle;
    // In a batch the unit is not told yet; the source waits there while the record already counts.
    if (creation.batch) {
        creation.batch->Collect(source);
        return handle;
    }
    // If the unit or something that runs with the change throws, the bonus is taken back and the
    // error goes on to the caller. `published` then still holds the handle, but TryGet finds
    // nothing behind it.
    try {
        state->SetSource(source, creation.context);
    } catch (...) {
        // Caught here because inside the inner handler the current exception would be the one from
        // the removal. If both fail, the caller gets the two together.
        std::vector<std::exception_ptr> failures = {std::current_exception()};
        try {
            Remove(handle, creation.context);
        } catch (...) {
            failures.push_back(std::current_exception());
            throw Error(ErrorKind::Aggregate, "One or more errors occurred.", {}, std::move(failures));
        }
        throw;
    }
    // The bonus may have been removed again while the unit took it, so the handle is returned only
    // if it still leads to a record.
    return TryGet(handle) ? handle : AttributeContributionHandle();
}

AttributeContributionHandle AttributeContributionService::Add(SceneObject* owner, EUnitProperty property,
                                                              EPropertyBonusType bonus, float value,
                                                              std::string_view ruleId) {
    // Unlike Set, Add does not turn away a value of 0: it books a bonus that lasts until it is
    // removed.
    if (disposed_ || property == EUnitProperty::None || bonus == EPropertyBonusType::None || !owner)
        return {};
    AbilitySystemComponent* const asc = resolveOwner_(*owner);
    if (!asc || !asc->IsOperational()) return {};
    AttributeSourceIdentityPtr identity;
    const UnitStatePtr state = FindState(owner, asc->Owner());
    // Uses the id that CreateContribution is about to give out: with nextId_ at 41 the key is
    // "Invocation/42" and the handle gets 42. Two calls with the same rule on the same unit thus
    // stay separate sources.
    if (!IsBlank(ruleId) && state)
        identity =
            AttributeSourceIdentity::Create({.ruleId = ruleId,
                                             .instanceKey = "Invocation/" + std::to_string(nextId_ + 1),
                                             .originalUnit = state->Id(),
                                             .contentId = state->Definition().Id(),
                                             .contentVersion = state->Definition().Version()});
    AttributeContributionHandle handle;
    return CreateContribution({.owner = owner,
                               .objectId = owner->InstanceId(),
                               .asc = asc,
                               .property = property,
                               .bonus = bonus,
                               .value = value,
                               .ruleId = ruleId,
                               .identity = std::move(identity)},
                              handle);
}

void AttributeContributionService::Set(SceneObject* owner, std::string_view sourceKey, EUnitProperty property,
                                       EPropertyBonusType bonus, float value, EntityHandle origin,
                                       const AttributeSourceIdentityPtr& identity,
                                       std::span<const AttributeDependencyInput> dependencies) {
    if (disposed_ || !owner) return;
    AbilitySystemComponent* const asc = resolveOwner_(*owner);
    // Without an ability system the entity stays empty, so an existing bonus no longer fits and is
    // removed below, with none put in its place.
    const EntityHandle entity = asc ? asc->Owner() : EntityHandle();
    if (!origin.IsValid()) origin = entity;
    if (const Contribution* existing = TryGet(owner, sourceKey)) {
        // A bonus can be changed in place only if all that identifies it is the same. Otherwise it
        // is removed and a new one made under the same name. A caller that gives no identity
        // accepts the existing one.
        const bool fits = asc && existing->entity == entity && !existing->state->IsDisposed() &&
                          existing->property == property && existing->bonus == bonus &&
                          existing->origin == origin &&
                          (!identity || identity->StableId() == existing->source->Identity().StableId());
        // Copies of the handle and the rule id, because a value of 0 destroys the record while the
        // calls below still use both.
        AttributeContributionHandle handle = existing->handle;
        if (fits) {
            const std::string ruleId = existing->ruleId;
            return SetSource(handle, owner, entity, ruleId, property, bonus, value, origin, dependencies);
        }
        Remove(handle);
    }
    // The removal may have run anything.
    if (!asc || disposed_ || !asc->IsOperational() || asc->Owner() != entity || value == 0) return;
    AttributeContributionHandle handle;
    // The key serves as the rule id too. Should the removal have led to another bonus under this
    // name, CreateContribution declines and that one stays.
    CreateContribution({.owner = owner,
                        .objectId = owner->InstanceId(),
                        .asc = asc,
                        .property = property,
                        .bonus = bonus,
                        .value = value,
                        .sourceKey = sourceKey,
                        .ruleId = sourceKey,
                        .origin = origin,
                        .identity = identity,
                        .dependencies = dependencies},
                       handle);
}

// ---- changes

void AttributeContributionService::SetSource(AttributeContributionHandle& handle, SceneObject* owner,
                                             EntityHandle entity, std::string_view ruleId,
                                             EUnitProperty property, EPropertyBonusType bonus, float value,
                                             EntityHandle origin,
                                             std::span<const AttributeDependencyInput> dependencies) {
    // An owner is required here, whereas SetSourceValue also takes a request that has only the
    // object id.
    if (!owner) return;
    SetSourceValue(handle, {.objectId = owner->InstanceId(),
                            .entity = entity,
                            .ruleId = ruleId,
                            .property = property,
                            .bonus = bonus,
                            .value = value,
                            .origin = origin,
                            .dependencies = dependencies,
                            .owner = owner});
}

void AttributeContributionService::SetSourceValue(AttributeContributionHandle& handle,
                                                  const AttributeContributionRequest& request,
                                                  const GameplayStateCommandContext* context,
                                                  SourceChangeBatch* batch) {
    // After Dispose, or for an entity without an ability system, nothing happens and the handle
    // keeps what it had.
    AbilitySystemComponent* const asc =
        disposed_ ? nullptr : world_->Entities().TryGetAbilitySystem(request.entity);
    if (!asc) return;
    // Checked before anything changes, so a command without permission leaves both records and
    // unit as they were.
    if (context && !context->CanCommit(asc))
        ThrowInvalidOperation("来源提交需要当前世界的有效状态命令许可。");
    AttributeContributionRequest full = request;
    if (!full.origin.IsValid()) full.origin = full.entity;
    // A giver that no longer exists can neither add nor change a bonus; the call ends without an
    // error.
    if (!world_->Entities().IsValid(full.origin)) return;
    if (IsBlank(full.ruleId) || !full.value.IsValid()) ThrowArgument("派生属性来源必须声明规则及有限输入。");

    // Looked up before the test for zero: 0 must reach Change to end a bonus, while without a
    // bonus there is nothing to create.
    if (Contribution* existing = TryGet(handle)) return Change(*existing, handle, full, context, batch);
    if (IsZero(full.value)) return;
    CreateContribution({.owner = full.owner,
                        .objectId = full.objectId,
                        .asc = asc,
                        .property = full.property,
                        .bonus = full.bonus,
                        .value = full.value,
                        .ruleId = full.ruleId,
                        .origin = full.origin,
                        .dependencies = full.dependencies,
                        .context = context,
                        .batch = batch},
                       handle);
}

void AttributeContributionService::Change(Contribution& contribution, AttributeContributionHandle& handle,
                                          const AttributeContributionRequest& request,
                                          const GameplayStateCommandContext* context,
                                          SourceChangeBatch* batch) {
    // A record is indexed by entity, origin and object, so changing these in place would leave the
    // indices wrong. The caller has to remove the bonus and start with an empty handle.
    if (contribution.entity != request.entity || contribution.origin != request.origin ||
        contribution.objectId != request.objectId || contribution.ruleId != request.ruleId ||
        contribution.property != request.property || contribution.bonus != request.bonus)
        ThrowInvalidOperation("属性来源句柄不能转移到其他实体或规则。");
    // The caller's handle may be cleared or overwritten below or during callbacks; this copy still
    // names the record at hand.
    const AttributeContributionHandle own = handle;
    if (IsZero(request.value)) {
        // Emptied before the removal, so code that runs during it already sees the caller's handle
        // without a bonus.
        handle = {};
        return Remove(own, context, batch);
    }
    // The host got a new state since, which has none of the bonuses of the old one.
    if (contribution.state->IsDisposed()) {
        // With the state disposed, Remove only drops the record. The second call then finds
        // nothing behind the handle and creates the bonus on the new state, so this does not
        // recurse further.
        Remove(own);
        return SetSourceValue(handle, request, context, batch);
    }
    const UnitAttributeSourcePtr previous = contribution.source;
    const bool hasEqualInputs = HaveEqualInputs(previous->Dependencies(), request.dependencies);
    // The record holds the value as requested, not as scaled, so the two compare directly. Without
    // a change the unit is not told.
    if (hasEqualInputs && contribution.value == request.value) return;

    const GameplayModifierValue scaled = ScaleContribution(request.property, request.bonus, request.value);
    // Both ways derive the new source from the old one; the inputs are replaced only when they
    // differ.
    const UnitAttributeSourcePtr next =
        hasEqualInputs
            ? previous->WithValue(scaled, previous->Occurrences())
            : previous->WithInputs(scaled, {request.dependencies.begin(), request.dependencies.end()});
    const GameplayModifierValue previousValue = std::exchange(contribution.value, request.value);
    contribution.source = next;
    // Returns without the fallback below: the record keeps the new value whatever becomes of the
    // batch.
    if (batch) return batch->Collect(next);
    // Holds the state, since a callback during SetSource may remove the record that `contribution`
    // refers to.
    const UnitStatePtr state = contribution.state;
    try {
        state->SetSource(next, context);
    } catch (...) {
        // Unless the unit took it and an observer failed afterwards. A record that is ahead of its unit would
        // let the same call pass as "no change".
        Contribution* const current = TryGet(own);
        // Say 5 is raised to 8 and the unit refuses: the record returns to 5, so another try with
        // 8 goes through. If a nested call has meanwhile removed the record or set it to 9, it is
        // left alone.
        if (current && current->source == next && state->TryGetSource(next->StableId()) != next) {
            current->value = previousValue;
            current->source = previous;
        }
        throw;
    }
}

void AttributeContributionService::AddFixedGrowth(AttributeContributionHandle& handle, SceneObject* owner,
                                                  EntityHandle entity, std::string_view ruleId,
                                                  EUnitProperty property, float increment) {
    if (!owner || disposed_ || !world_->Entities().IsValid(entity)) return;
    // Adds in whole units instead of floats, so many small increments do not drift. One that
    // rounds to no unit at all is dropped and not carried over to the next call.
    const std::int64_t units = GameplayGrowthPrecision::Quantize(static_cast<double>(increment));
    if (units == 0) return;
    const Contribution* existing = TryGet(handle);
    // An empty or stale handle starts from 0. If a negative increment brings the sum to 0,
    // SetSourceValue removes the bonus.
    const std::int64_t current = existing ? GameplayGrowthPrecision::ReadUnits(existing->value) : 0;
    // An existing bonus must be a flat one that the unit gave itself, of the same rule and
    // property; otherwise Change throws.
    SetSourceValue(handle, {.objectId = owner->InstanceId(),
                            .entity = entity,
                            .ruleId = ruleId,
                            .property = property,
                            .bonus = EPropertyBonusType::AddValue,
                            .value = GameplayGrowthPrecision::FromUnits(AddChecked(current, units)),
                            .owner = owner});
}

// ---- the end of bonuses

void AttributeContributionService::Remove(SceneObject* owner, AttributeContributionHandle handle) {
    // A handle that belongs to another scene object is ignored, so an owner can end only its own
    // bonuses.
    const Contribution* contribution = TryGet(handle);
    if (owner && contribution && contribution->objectId == owner->InstanceId()) Remove(handle);
}

void AttributeContributionService::Remove(SceneObject* owner, std::string_view sourceKey) {
    if (const Contribution* contribution = TryGet(owner, sourceKey)) Remove(contribution->handle);
}

void AttributeContributionService::Remove(AttributeContributionHandle handle,
                                          const GameplayStateCommandContext* context,
                                          SourceChangeBatch* batch) {
    // Comes before Take, so a refusal leaves the bonus in place. For an unknown handle there is no
    // unit to ask about, and a running command is enough.
    if (context) {
        const Contribution* known = TryGet(handle);
        const bool mayCommit = known
                                   ? context->CanCommit(world_->Entities().TryGetAbilitySystem(known->entity))
                                   : context->IsExecuting();
        if (!mayCommit) ThrowInvalidOperation("来源撤销需要有效的状态命令许可。");
    }
    // Out of the indices before the unit hears of it: callbacks no longer find the bonus, and
    // removing it again from there does nothing.
    const std::unique_ptr<Contribution> taken = Take(handle);
    // With the unit gone or its state disposed, dropping the record is all there is to do. The
    // origin is not asked about, so a bonus from a vanished giver is still withdrawn from a living
    // unit.
    if (!taken || taken->state->IsDisposed() || !world_->Entities().IsValid(taken->entity)) return;
    const InternedText stableId = taken->source->StableId();
    if (batch)
        batch->CollectRemoval(stableId);
    else
        taken->state->RemoveSource(stableId, context);
}

// `ids` must not be a view of a list in byEntity_, because each removal edits those. An id that a
// callback has already removed is passed over by Take.
void AttributeContributionService::RemoveAll(std::span<const std::int64_t> ids) {
    CombatCleanupBatch cleanup;
    for (const std::int64_t id : ids) cleanup.Run([&] { Remove(AttributeContributionHandle{scope_, id}); });
    cleanup.ThrowIfFailed();
}

void AttributeContributionService::Release(SceneObject* owner) {
    if (!owner) return;
    const IUnitHost* const host = owner->TryGet<IUnitHost>();
    // Links first: the routes go while the host can still name its unit. Without a state there is
    // no id to clear them by.
    if (const UnitState* state = host ? host->TryUnitState() : nullptr) ClearLinkRoutes(state->Id(), true);
    // Gathered before the first removal, as Take unlinks the very records this loop walks along.
    // They are withdrawn newest first.
    const ScratchList<std::int64_t> ids;
    for (const Contribution* contribution = FirstOf(owner->InstanceId()); contribution;
         contribution = contribution->next)
        ids->push_back(contribution->handle.id);
    RemoveAll(*ids);
}

void AttributeContributionService::ReleaseEntity(EntityHandle entity) {
    const auto entry = byEntity_.find(entity);
    if (entry == byEntity_.end()) return;
    // A copy, since Untrack shrinks the list during the loop and erases it with its last id.
    const std::vector<std::int64_t> ids = entry->second;
    RemoveAll(ids);
}

}  // namespace game
