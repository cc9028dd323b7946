/*
 * Keeps the current state of each unit under its id and its entity, with separate tables for
 * states in the middle of a move. Storing runs PrepareStored, CommitFieldStorage and then
 * RemoveByEntity for the old host; placing runs AttachExisting, CommitStoredPlacement and then
 * ReleaseOwned for the stored state. Both commits check every condition first and then share
 * Exchange, which swaps the current state and parks the old one in retiringHosts_. Most calls
 * start with RequireAvailable; the look-up and the removal by entity skip it and search the move
 * tables before the current ones.
 */
#include "combat/unit_state/service/unit_state_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/first_failure.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "engine/base/error.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

constexpr char kServiceName[] = "UnitStateService";

// Ids and versions hold no control characters.
std::string DefinitionKey(std::string_view id, std::string_view version) {
    // Without a separator, id "T1" with version "2" and id "T" with version "12" would both give
    // "T12".
    return std::string(id) + '\n' + std::string(version);
}

// For tables where a second entry under one key is an error: it throws instead of replacing the
// first.
template <class Table, class Key, class Value>
void AddNew(Table& table, const Key& key, Value value) {
    if (!table.TryAdd(key, std::move(value)))
        ThrowArgument("An item with the same key has already been added.", "key");
}

}  // namespace

// ---- transitions

UnitStateService::TransitionScope::TransitionScope(std::shared_ptr<std::int32_t> depth)
    : depth_(std::move(depth)) {
    // The counter is shared with the service, so a scope that outlives the service still has
    // something valid to count down.
    ++*depth_;
}

UnitStateService::TransitionScope& UnitStateService::TransitionScope::operator=(
    TransitionScope&& other) noexcept {
    // Gives back the count this scope already holds; merely overwriting the pointer would leave
    // the service pending for good.
    Dispose();
    depth_ = std::move(other.depth_);
    return *this;
}

void UnitStateService::TransitionScope::Dispose() {
    // The pointer is emptied before counting down, so a second Dispose, the destructor after it
    // and a moved-from scope all do nothing.
    if (const auto depth = std::exchange(depth_, nullptr)) --*depth;
}

// A commit alone doesn't end a move: the replaced state stays in retiringHosts_ until its host is
// released, and that counts as pending even without an open scope.
bool UnitStateService::HasPendingTransitions() const {
    return *transitionDepth_ > 0 || !preparedReplacements_.empty() || !retiringHosts_.empty();
}

UnitStateService::TransitionScope UnitStateService::BeginTransition() {
    RequireAvailable();
    return TransitionScope(transitionDepth_);
}

// ---- the tables

UnitStateService::UnitStateService(GameplayAbilitySystemWorld& world, CombatAttributeSchemaPtr schema)
    : world_(world.shared_from_this()), schema_(std::move(schema)) {
    // The world must already be owned by a shared_ptr, since the initializer above calls
    // shared_from_this(). The service then keeps the world alive.
    if (!schema_ || !schema_->BelongsTo(world.Catalogs()))
        ThrowArgument("单位状态服务与属性目录必须属于同一World。");
}

// One error covers both cases, so callers can't tell a disposed service from a call outside a safe
// point.
void UnitStateService::RequireAvailable() const {
    if (disposed_ || !world_->IsAtSafePoint()) ThrowInvalidOperation("单位状态集合已释放或不在提交安全点。");
}

// The weaker check, for definitions and for creation inside a command, which need no safe point.
void UnitStateService::RequireNotDisposed() const {
    if (disposed_) ThrowDisposed(kServiceName);
}

void UnitStateService::Register(const UnitStatePtr& state) {
    // Both keys are checked before either table is written, so a refusal leaves the tables as they
    // were.
    if (units_.Contains(state->Id()) || unitsByEntity_.contains(state->Entity()))
        ThrowArgument("An item with the same key has already been added.", "key");
    units_.TryAdd(state->Id(), state);
    unitsByEntity_.emplace(state->Entity(), state);
    // storedOwners_ holds only ids that are also in units_. AttachExisting relies on this when it
    // reads the current state of a stored unit.
    if (state->Context() == UnitContext::Stored) storedOwners_.Add(state->Id());
}

// Compares the object and not just the id, because during a move two states carry the same id.
bool UnitStateService::IsCurrent(const UnitState& state) const {
    const UnitStatePtr* current = units_.Find(state.Id());
    return current && current->get() == &state;
}

// Each table is cleared only where it holds this very state, so a replaced or never registered
// state can't push out its successor. The caller must hold its own pointer: the tables may have
// the last other one, and the state is still read after the first removal.
void UnitStateService::Unregister(const UnitState& state) {
    if (IsCurrent(state)) {
        storedOwners_.Remove(state.Id());
        units_.Remove(state.Id());
    }
    const auto entry = unitsByEntity_.find(state.Entity());
    if (entry != unitsByEntity_.end() && entry->second.get() == &state) unitsByEntity_.erase(entry);
}

void UnitStateService::RegisterDefinition(const GameplayUnitDefinitionPtr& definition) {
    RequireNotDisposed();
    if (!definition) ThrowArgumentNull("definition");
    // A duplicate throws here, before the current definition changes. Registering version "2"
    // after "1" makes "2" current, while "1" can still be found by its version.
    AddNew(definitions_, DefinitionKey(definition->Id(), definition->Version()), definition);
    currentDefinitions_.InsertOrAssign(definition->Id(), definition);
}

GameplayUnitDefinitionPtr UnitStateService::TryGetDefinition(std::string_view id,
                                                             std::string_view version) const {
    RequireNotDisposed();
    const GameplayUnitDefinitionPtr* definition = definitions_.Find(DefinitionKey(id, version));
    return definition ? *definition : nullptr;
}

const GameplayUnitDefinitionPtr& UnitStateService::GetDefinition(std::string_view id,
                                                                 std::string_view version) const {
    // Throws when there is no such definition. It doesn't check for disposal, so callers do that
    // first.
    return definitions_.At(DefinitionKey(id, version));
}

// ---- new units

UnitStatePtr UnitStateService::Create(std::string_view definitionId, std::string_view definitionVersion,
                                      UnitContext context,
                                      const std::shared_ptr<AbilitySystemComponent>& released) {
    RequireAvailable();
    // The definition is looked up while the arguments are evaluated, so an unknown id or version
    // fails before any state is made.
    const UnitStatePtr state =
        UnitState::Create(*world_, schema_, UnitId::Create(), GetDefinition(definitionId, definitionVersion),
                          context, released);
    Register(state);
    return state;
}

UnitStatePtr UnitStateService::CreateInCommand(std::string_view definitionId,
                                               std::string_view definitionVersion, UnitContext context,
                                               const GameplayStateCommandContext& command,
                                               const std::shared_ptr<AbilitySystemComponent>& released) {
    RequireNotDisposed();
    // The command stands in for the safe point that Create asks for, but it must belong to this
    // world.
    command.RequireWorld(*world_);
    const UnitStatePtr state =
        UnitState::Create(*world_, schema_, UnitId::Create(), GetDefinition(definitionId, definitionVersion),
                          context, released, command);
    Register(state);
    return state;
}

UnitStatePtr UnitStateService::CreateCombinationResult(std::string_view definitionId,
                                                       std::string_view definitionVersion,
                                                       UnitContext context, std::vector<UnitId> ingredients) {
    RequireAvailable();
    // Lineage and ingredients are checked before the new state exists, so a refusal here has
    // nothing to undo. The ingredients only have to be registered; they aren't removed here.
    const UnitLineagePtr lineage = UnitLineage::Create(UnitCreationKind::Combination, std::move(ingredients));
    for (const UnitId ingredient : lineage->Parents())
        if (!units_.Contains(ingredient)) ThrowArgument("合成材料不属于当前单位集合。");
    const UnitStatePtr state = UnitState::Create(*world_, schema_, UnitId::Create(),
                                                 GetDefinition(definitionId, definitionVersion), context);
    // Once the state exists, a failure in metadata or registration must also end it, or its host
    // would stay in the world without an owner in the tables. The error is thrown after that
    // cleanup.
    FirstFailure failure;
    const bool isMade = failure.Run([&] {
        state->SetMetadata(UnitPersistenceMetadata::Empty()->WithLineage(lineage));
        Register(state);
    });
    if (!isMade) failure.Run([&] { state->Dispose(); });
    failure.ThrowIfAny();
    return state;
}

// Takes one of two paths. A field host for a stored unit is only prepared, and the stored state
// stays current; in every other case the new state becomes current at once and displaces whatever
// held the unit or the host.
UnitStatePtr UnitStateService::AttachExisting(UnitId unit, const GameplayUnitDefinitionPtr& definition,
                                              UnitContext context,
                                              const std::shared_ptr<AbilitySystemComponent>& existing) {
    RequireAvailable();
    if (!existing || !existing->IsOperational()) ThrowArgument("接管状态需要有效的生产 ASC。");
    const EntityHandle entity = existing->Owner();
    const auto attach = [&] {
        return UnitState::Attach(*world_, schema_, unit, definition, context, existing);
    };

    const UnitStatePtr* const known = units_.Find(unit);
    // A copy, because the table entry that known points to goes away in Unregister.
    const UnitStatePtr current = known ? *known : nullptr;
    if (context == UnitContext::Field && storedOwners_.Contains(unit)) {
        // Checked before attaching, so a second placement on the same host is refused without
        // touching the first.
        if (preparedReplacements_.Contains(entity))
            ThrowArgument("An item with the same key has already been added.", "key");
        const UnitStatePtr state = attach();
        // Remembers the version of the stored state as it is now; CommitStoredPlacement refuses if
        // it has moved on since.
        preparedReplacements_.TryAdd(entity, {state, current->Version()});
        return state;
    }

    if (current) {
        // On the same host the old state only lets go, since the new one goes on using that host.
        // On another host it is disposed.
        if (current->Entity() == entity)
            current->DetachForReplacement();
        else
            current->Dispose();
        Unregister(*current);
    }
    // Another unit that had this host.
    if (const auto other = unitsByEntity_.find(entity); other != unitsByEntity_.end()) {
        // Keeps the state alive while Unregister erases the entry it was read from.
        const UnitStatePtr previous = other->second;
        previous->DetachForReplacement();
        Unregister(*previous);
    }
    const UnitStatePtr state = attach();
    Register(state);
    return state;
}

// ---- look-ups

UnitState& UnitStateService::Get(UnitId unit) const {
    RequireAvailable();
    // Throws for an unknown unit. The reference doesn't own the state, so it must not be kept
    // beyond the unit's removal or replacement.
    return *units_.At(unit);
}

// Null for an unknown unit, but outside a safe point it throws like Get.
UnitState* UnitStateService::TryGet(UnitId unit) const {
    RequireAvailable();
    const UnitStatePtr* state = units_.Find(unit);
    return state ? state->get() : nullptr;
}

UnitState* UnitStateService::TryGetByEntity(EntityHandle entity) const {
    // Exchange takes the old host out of unitsByEntity_, and a prepared host isn't in there yet,
    // so these two tables have to be searched as well.
    if (const UnitStatePtr* state = retiringHosts_.Find(entity)) return state->get();
    if (const Replacement* replacement = preparedReplacements_.Find(entity)) return replacement->state.get();
    const auto state = unitsByEntity_.find(entity);
    return state == unitsByEntity_.end() ? nullptr : state->second.get();
}

// ---- the end of units; the tables let go of a state even when its end fails

bool UnitStateService::Remove(UnitId unit) {
    RequireAvailable();
    const UnitStatePtr* const known = units_.Find(unit);
    if (!known) return false;
    // Holds the state through Unregister, which may drop the last pointer in the tables. Unlike
    // RemoveByEntity, this also ends a unit in the storage box.
    const UnitStatePtr state = *known;
    RunBracketed([&] { Unregister(*state); }, [&] { state->Dispose(); });
    return true;
}

// True means that the entity is known, not that its state has ended: for the current state of a
// stored unit it returns true and changes nothing.
bool UnitStateService::RemoveByEntity(EntityHandle entity) {
    if (const UnitStatePtr* retiring = retiringHosts_.Find(entity)) {
        const UnitStatePtr state = *retiring;
        RunBracketed([&] { retiringHosts_.Remove(entity); }, [&] { state->Dispose(); });
        return true;
    }
    // Gives up a placement. Only the prepared state ends; the stored one was never replaced and
    // remains current.
    if (const Replacement* replacement = preparedReplacements_.Find(entity)) {
        const UnitStatePtr state = replacement->state;
        preparedReplacements_.Remove(entity);
        state->Dispose();
        return true;
    }
    const auto entry = unitsByEntity_.find(entity);
    if (entry == unitsByEntity_.end()) return false;
    const UnitStatePtr state = entry->second;
    // The storage box releases its units itself.
    if (storedOwners_.Contains(state->Id())) return true;
    RunBracketed([&] { Unregister(*state); }, [&] { state->Dispose(); });
    return true;
}

void UnitStateService::ReleaseOwned(const UnitStatePtr& state) {
    // Dispose has already ended the states in the tables, so a late release is quietly ignored.
    if (!state || disposed_) return;
    RequireAvailable();
    // The argument may refer to a pointer that is cleared on the way; this copy keeps the state
    // alive to the end.
    const UnitStatePtr held = state;
    if (const UnitStatePtr* retiring = retiringHosts_.Find(held->Entity()); retiring && *retiring == held) {
        RemoveByEntity(held->Entity());
        return;
    }
    // Finds nothing to take out for a state from PrepareStored that was never committed, and then
    // the current state of the same unit stays.
    Unregister(*held);
    held->Dispose();
}

// ---- between storage box and field

UnitStatePtr UnitStateService::PrepareStored(const UnitPersistentSnapshot& snapshot,
                                             const GameplayUnitDefinitionPtr& definition, bool clampHealth) {
    RequireAvailable();
    const UnitPersistenceMetadataPtr metadata = UnitSnapshotCodec::ValidatePersistent(snapshot);
    if (!definition) ThrowArgumentNull("definition");
    // Context and health are changed in a copy, so the caller's snapshot stays as it was.
    UnitPersistentSnapshot stored = UnitSnapshotCodec::Clone(snapshot);
    stored.Context = UnitContext::Stored;
    // Brings health down to what the definition and the permanent sources allow in the box: with a
    // maximum of 100, a saved 130 becomes 100 and a saved 60 stays 60.
    if (clampHealth)
        stored.Health = std::min(
            stored.Health,
            schema_->EvaluateMaximumHealth(definition->Health(), metadata->PermanentSources(),
                                           definition->MaximumHealthRounding(), UnitContext::Stored));
    // A definition seen for the first time is registered and so becomes the current one for its
    // id, which RestoreBatch will then use.
    if (!TryGetDefinition(definition->Id(), definition->Version())) RegisterDefinition(definition);
    // The result is in no table yet. The caller has to commit, publish or release it.
    return UnitState::Restore(*world_, schema_, definition, stored);
}

void UnitStateService::PublishPrepared(const UnitStatePtr& prepared) {
    RequireAvailable();
    if (!prepared || !world_->Entities().IsValid(prepared->Entity()))
        ThrowArgument("准备状态不属于当前有效世界。");
    // A unit that already has a current state must go through CommitFieldStorage, which also
    // retires the old host.
    if (units_.Contains(prepared->Id())) ThrowInvalidOperation("箱内状态与当前逻辑身份冲突。");
    Register(prepared);
}

// Nothing in here fails half-way: all keys were checked.
void UnitStateService::Exchange(const UnitStatePtr& original, const UnitStatePtr& next) {
    // Comes first because it is the step that can refuse a duplicate key; nothing has been changed
    // by then. It also keeps the original alive once units_ lets go of it.
    AddNew(retiringHosts_, original->Entity(), original);
    original->RetireHost();
    // Overwrites the entry in place, so the id always has a state. storedOwners_ is left to the
    // commits, as each direction changes it differently.
    units_.InsertOrAssign(next->Id(), next);
    unitsByEntity_.erase(original->Entity());
    unitsByEntity_.insert_or_assign(next->Entity(), next);
}

void UnitStateService::CommitFieldStorage(const UnitStatePtr& original, const UnitStatePtr& prepared,
                                          std::optional<std::int64_t> expectedOriginalVersion) {
    RequireAvailable();
    const auto fits = [&] {
        // Must come first, since the checks below dereference both states.
        if (!original || !prepared || original->Id() != prepared->Id()) return false;
        const std::int64_t version = original->Version();
        // With the original at version 4 and no expected version, the prepared state must be at 5.
        // With an expected 4, any prepared version above 4 will do.
        return original->Context() == UnitContext::Field && prepared->Context() == UnitContext::Stored &&
               version == expectedOriginalVersion.value_or(prepared->Version() - 1) &&
               version < std::numeric_limits<std::int64_t>::max() && prepared->Version() > version &&
               original->Entity() != prepared->Entity() && world_->Entities().IsValid(prepared->Entity()) &&
               IsCurrent(*original);
    };
    if (!fits()) ThrowInvalidOperation("收纳提交的原状态或准备状态已经改变。");
    // The old host now waits in retiringHosts_. The move stays pending until RemoveByEntity or
    // ReleaseOwned ends it.
    Exchange(original, prepared);
    storedOwners_.Add(prepared->Id());
}

void UnitStateService::CommitStoredPlacement(const UnitStatePtr& original, const UnitStatePtr& replacement) {
    RequireAvailable();
    const auto fits = [&] {
        if (!original || !replacement || original->Id() != replacement->Id()) return false;
        // The replacement must be the very state that AttachExisting recorded for this host, not
        // just one with the same id.
        const Replacement* prepared = preparedReplacements_.Find(replacement->Entity());
        // A stored state at version 4 when the placement was prepared must still be at 4, or a
        // change made meanwhile would be lost. Resources must also have been restored completely.
        return IsCurrent(*original) && prepared && prepared->state == replacement &&
               original->Context() == UnitContext::Stored && replacement->Context() == UnitContext::Field &&
               !replacement->HasPendingResourceRestore() && original->Version() == prepared->originalVersion;
    };
    if (!fits()) ThrowInvalidOperation("放置提交的原状态或准备状态已经改变。");
    Exchange(original, replacement);
    // Removed only after Exchange has entered the state as current, so a look-up by entity finds
    // it at every point.
    preparedReplacements_.Remove(replacement->Entity());
    storedOwners_.Remove(replacement->Id());
}

// ---- all at once

std::vector<UnitStatePtr> UnitStateService::RestoreBatch(
    std::span<const UnitPersistentSnapshot> snapshots,
    std::span<const UnitAttributeSourcePtr> contextSources) {
    RequireAvailable();
    // Groups the sources by target, so each snapshot is validated together with the bonuses its
    // saved health may depend on.
    OrderedMap<UnitId, std::vector<UnitAttributeSourcePtr>> sourcesByUnit;
    for (const UnitAttributeSourcePtr& source : contextSources) {
        if (!source) ThrowArgument("上下文重建来源缺失。");
        sourcesByUnit[source->Target()].push_back(source);
    }

    // All snapshots are validated into plans before the first state is made, so bad input is
    // refused without creating anything.
    struct Planned {
        GameplayUnitDefinitionPtr definition;
        UnitState::ValidatedSnapshot snapshot;
    };
    std::vector<Planned> planned;
    OrderedSet<UnitId> ids;
    for (const UnitPersistentSnapshot& snapshot : snapshots) {
        if (snapshot.FormatVersion != UnitPersistentSnapshot::CurrentFormatVersion)
            ThrowArgument("批量恢复包含不受支持的单位快照版本。");
        const UnitId id = UnitId::Parse(snapshot.UnitId);
        // Catches ids that are already registered as well as ids that occur twice in the batch.
        if (units_.Contains(id) || !ids.Add(id)) ThrowArgument("批量恢复包含已存在或重复的UnitId。");
        // Takes the current definition for the id, whatever version the snapshot was saved with;
        // an unknown id throws.
        const GameplayUnitDefinitionPtr& definition = currentDefinitions_.At(snapshot.DefinitionId);
        const auto* sources = sourcesByUnit.Find(id);
        planned.push_back(
            {definition,
             UnitState::ValidateSnapshot(
                 *schema_, definition.get(), snapshot,
                 sources ? UnitState::ContextSources(*sources) : UnitState::ContextSources(), false)});
    }
    // Runs after the loop because only then are all ids of the batch known.
    for (const auto& [unit, sources] : sourcesByUnit)
        if (!ids.Contains(unit)) ThrowArgument("上下文来源指向恢复批次外的目标。");

    std::vector<UnitStatePtr> states;
    FirstFailure failure;
    const bool isRestored = failure.Run([&] {
        for (const Planned& plan : planned)
            states.push_back(UnitState::RestoreValidated(*world_, schema_, plan.definition, plan.snapshot));
        for (const UnitStatePtr& state : states) Register(state);
    });
    // Undone in reverse order. Unregister does nothing for states that were not registered yet,
    // and each disposal runs on its own so that one failure doesn't keep the others from ending.
    if (!isRestored)
        for (auto state = states.rbegin(); state != states.rend(); ++state) {
            Unregister(**state);
            failure.Run([&] { (*state)->Dispose(); });
        }
    failure.ThrowIfAny();
    return states;
}

std::vector<UnitPersistentSnapshot> UnitStateService::CapturePersistent() const {
    RequireAvailable();
    // In the middle of a move a unit can have two states, and the tables hold only one of them as
    // current.
    if (HasPendingTransitions()) ThrowInvalidOperation("转换尚未提交，不能采集混合检查点。");
    std::vector<const UnitState*> states;
    states.reserve(units_.size());
    for (const auto& [id, state] : units_) states.push_back(state.get());
    // Makes the saved order depend on the ids alone and not on how the units came in.
    std::sort(states.begin(), states.end(),
              [](const UnitState* left, const UnitState* right) { return left->Id() < right->Id(); });
    std::vector<UnitPersistentSnapshot> snapshots;
    snapshots.reserve(states.size());
    for (const UnitState* state : states) snapshots.push_back(state->CapturePersistent());
    return snapshots;
}

void UnitStateService::ResetProgress(UnitProgressKind kind) {
    RequireAvailable();
    // Collected first, because notifications from SetProgress may change units_ during a loop over
    // it. The copied pointers keep released states alive for the check below. Units already at 0
    // are left out, so their versions don't move.
    std::vector<UnitStatePtr> states;
    for (const auto& [id, state] : units_)
        if (state->Metadata().GetProgress(kind, 0) != 0) states.push_back(state);
    // Observers may release units on the way.
    for (const UnitStatePtr& state : states)
        if (!state->IsDisposed()) state->SetProgress(kind, 0);
}

void UnitStateService::Dispose() {
    if (disposed_) return;
    RequireAvailable();
    // Set before any state ends, so calls made from their notifications are refused, while a
    // second Dispose or a ReleaseOwned simply returns.
    disposed_ = true;
    // Copies from all three tables, since a unit in the middle of a move has a second state
    // outside units_.
    std::vector<UnitStatePtr> states;
    for (const auto& [entity, state] : retiringHosts_) states.push_back(state);
    for (const auto& [entity, replacement] : preparedReplacements_) states.push_back(replacement.state);
    for (const auto& [id, state] : units_) states.push_back(state);
    FirstFailure failure;
    // Each state ends in its own run, so a failure can't stop the rest or the clearing of the
    // tables; it is thrown at the very end.
    for (const UnitStatePtr& state : states) failure.Run([&] { state->Dispose(); });
    retiringHosts_.clear();
    preparedReplacements_.clear();
    units_.clear();
    unitsByEntity_.clear();
    storedOwners_.clear();
    definitions_.clear();
    currentDefinitions_.clear();
    failure.ThrowIfAny();
}

}  // namespace game
