/*
 * Works out what units and the whole board weigh, and tells listeners when that changes. The state
 * sits in one registry: entries for units with something to record, the global values and the
 * queue of the open batch. EditAndNotify compares a unit's weight before and after an edit, then
 * announces the difference or queues it while a batch is open; Edit alone stays silent. An
 * announcement raises OnUnitWeightChanged for the changed units that still exist, and then
 * OnWeightChanged once.
 */
#include "mechanics/weight/weight_manager.h"

#include "economy/unit_moves.h"
#include "engine/base/numbers.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/process_hooks.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/waves/spawn_manager.h"

#include <optional>
#include <unordered_map>

namespace game {

Event<> WeightManager::OnWeightChanged;
Event<SceneObject*, float, float> WeightManager::OnUnitWeightChanged;

namespace {

struct UnitWeight {
    float persistentBonus = 0;
    // The total and its keyed parts are kept apart: a negative total is dropped, a negative part stays.
    std::optional<float> runtimeBonusWeight;
    OrderedMap<std::string, float> runtimeBonusWeightBySource;
    std::optional<float> fixed, destroyedWeightSnapshot;

    // What takes the total to 0 or below ends it.
    void ChangeRuntimeBonus(float amount) {
        // With a total of 3, a change of -5 ends it; a later +4 starts from 0 and gives 4, not 2.
        runtimeBonusWeight = runtimeBonusWeight.value_or(0) + amount;
        if (*runtimeBonusWeight < 0 || ApproximatelyZero(*runtimeBonusWeight)) runtimeBonusWeight.reset();
    }
    // A part that comes back to about 0 is removed, so that the entry can count as empty again.
    void ChangePart(std::string_view key, float amount) {
        if (ApproximatelyZero(runtimeBonusWeightBySource[std::string(key)] += amount))
            runtimeBonusWeightBySource.Remove(key);
    }
    // Edit erases an entry for which this is true, so a new field must be tested here too or its
    // value can vanish.
    bool IsEmpty() const {
        return persistentBonus == 0 && !runtimeBonusWeight && runtimeBonusWeightBySource.empty() && !fixed &&
               !destroyedWeightSnapshot;
    }
};

// The Ref lets Announce skip a unit that was destroyed while its change waited.
struct PendingUnitWeightChange {
    Ref<SceneObject> UnitObject;
    float OldWeight = 0, NewWeight = 0;
};

struct Registry {
    // By the instance id of the unit's object.
    std::unordered_map<std::int32_t, UnitWeight> units;
    float globalPerUnitBonusWeight = 0, globalTotalWeightOffset = 0;
    std::optional<float> combatStartTotalWeightSnapshot;
    std::int32_t weightChangeBatchDepth = 0;
    // In the order of the units' first changes.
    std::vector<PendingUnitWeightChange> batchedUnitWeightChanges;
};

Registry registry;

REGISTER_HOOK(ProcessStage::Reset, "WeightManager", WeightManager::Clear);

bool Exists(const SceneObject* unit) {
    return unit && !unit->IsDestroyed();
}

// Units without an entry share an empty one, so reading never adds to the registry.
const UnitWeight& EntryOf(const SceneObject* unit) {
    static const UnitWeight kNone;
    const auto found = Exists(unit) ? registry.units.find(unit->InstanceId()) : registry.units.end();
    return found == registry.units.end() ? kNone : found->second;
}

// Changes the unit's entry and tells nobody.
void Edit(const SceneObject* unit, FunctionRef<void(UnitWeight&)> edit) {
    if (!Exists(unit)) return;
    UnitWeight& entry = registry.units[unit->InstanceId()];
    edit(entry);
    if (entry.IsEmpty()) registry.units.erase(unit->InstanceId());
}

// Runs over a captured list, because listeners may unsubscribe each other during the call; IsAlive
// leaves those out.
template <class... Args>
void RaiseInto(CombatCleanupBatch& batch, const Event<Args...>& event, Args... args) {
    const auto listeners = event.Capture();
    for (std::size_t i = 0; i < listeners.Count(); ++i)
        if (listeners.IsAlive(i)) batch.Run([&] { listeners.Call(i, args...); });
}

void Announce(std::span<const PendingUnitWeightChange> changes) {
    CombatCleanupBatch batch;
    bool hasTold = false;
    for (const auto& [unit, oldWeight, newWeight] : changes) {
        if (!unit) continue;
        RaiseInto(batch, WeightManager::OnUnitWeightChanged, unit.Get(), oldWeight, newWeight);
        hasTold = true;
    }
    if (hasTold) RaiseInto(batch, WeightManager::OnWeightChanged);
    batch.ThrowIfFailed();
}

// Keeps one change per unit, from the weight before the first to the weight after the last. 2 to 5
// and then 5 to 7 becomes 2 to 7; 2 to 5 and then 5 to 2 cancels out, and the unit isn't
// announced.
void QueueBatchedWeightChanged(const PendingUnitWeightChange& change) {
    const auto found = std::ranges::find_if(registry.batchedUnitWeightChanges, [&](const auto& pending) {
        return pending.UnitObject == change.UnitObject;
    });
    if (found == registry.batchedUnitWeightChanges.end())
        registry.batchedUnitWeightChanges.push_back(change);
    else if (Approximately(found->OldWeight, change.NewWeight))
        registry.batchedUnitWeightChanges.erase(found);
    else
        found->NewWeight = change.NewWeight;
}

// Only the resulting weight counts, so an edit that leaves it equal is silent. A null or destroyed
// unit weighs 0 both times and raises nothing.
void EditAndNotify(SceneObject* unit, FunctionRef<void(UnitWeight&)> edit) {
    const float oldWeight = WeightManager::GetWeight(unit);
    Edit(unit, edit);
    const PendingUnitWeightChange change{unit, oldWeight, WeightManager::GetWeight(unit)};
    if (Approximately(change.OldWeight, change.NewWeight)) return;
    registry.weightChangeBatchDepth > 0 ? QueueBatchedWeightChanged(change) : Announce({&change, 1});
}

// Negative amounts count as 0. Only OnWeightChanged is raised, and at once, even while a batch is
// open.
void SetGlobalValue(float& value, float amount) {
    amount = std::max(0.0f, amount);
    if (Approximately(value, amount)) return;
    value = amount;
    CombatCleanupBatch batch;
    RaiseInto(batch, WeightManager::OnWeightChanged);
    batch.ThrowIfFailed();
}

}  // namespace

// A unit without a grid unit or cells counts as one cell.
float WeightManager::GetBaseWeight(const SceneObject* unit) {
    if (!Exists(unit)) return 0;
    const auto* gridUnit = unit->TryGet<GridUnit>();
    const GridCellsGroup* cells = gridUnit ? gridUnit->CellsGroup() : nullptr;
    return static_cast<float>(cells ? cells->CellsCount() : 1) * WEIGHT_PER_CELL;
}

// A fixed weight replaces only the base: fixed at 3, with a persistent bonus of 2 and a global one
// of 1, the unit weighs 6 whatever its footprint.
float WeightManager::GetWeightWithoutRuntimeBonus(const SceneObject* unit) {
    if (!Exists(unit)) return 0;
    const UnitWeight& entry = EntryOf(unit);
    return (entry.fixed ? *entry.fixed : GetBaseWeight(unit)) + entry.persistentBonus +
           registry.globalPerUnitBonusWeight;
}

float WeightManager::GetWeight(const SceneObject* unit) {
    return GetWeightWithoutRuntimeBonus(unit) + GetRuntimeBonusWeight(unit);
}

float WeightManager::GetRuntimeBonusWeight(const SceneObject* unit) {
    return EntryOf(unit).runtimeBonusWeight.value_or(0);
}

float WeightManager::GetRuntimeBonusWeight(const SceneObject* unit, std::string_view sourceKey) {
    const float* part = EntryOf(unit).runtimeBonusWeightBySource.Find(sourceKey);
    return part ? *part : 0;
}

float WeightManager::GetPersistentBonusWeight(const SceneObject* unit) {
    return EntryOf(unit).persistentBonus;
}

float WeightManager::GetWeightExcludingRuntimeBonusSource(const SceneObject* unit,
                                                          std::string_view sourceKey) {
    return GetWeight(unit) - GetRuntimeBonusWeight(unit, sourceKey);
}

// A key listed twice is subtracted twice.
float WeightManager::GetWeightExcludingRuntimeBonusSources(const SceneObject* unit,
                                                           std::span<const std::string_view> sourceKeys) {
    float weight = GetWeight(unit);
    for (const std::string_view key : sourceKeys) weight -= GetRuntimeBonusWeight(unit, key);
    return weight;
}

bool WeightManager::HasFixedWeight(const SceneObject* unit) {
    return EntryOf(unit).fixed.has_value();
}

void WeightManager::SetFixedWeight(SceneObject* unit, float weight) {
    EditAndNotify(unit, [&](UnitWeight& entry) { entry.fixed = weight; });
}

void WeightManager::RemoveFixedWeight(SceneObject* unit) {
    EditAndNotify(unit, [](UnitWeight& entry) { entry.fixed.reset(); });
}

// Without a key only the total changes, and it may stay at 0 or below. With one, the amount is
// also booked to that part.
void WeightManager::AddBonusWeight(SceneObject* unit, float amount, std::string_view sourceKey) {
    EditAndNotify(unit, [&](UnitWeight& entry) {
        if (sourceKey.empty()) {
            entry.runtimeBonusWeight = entry.runtimeBonusWeight.value_or(0) + amount;
            return;
        }
        entry.ChangeRuntimeBonus(amount);
        entry.ChangePart(sourceKey, amount);
    });
}

void WeightManager::RemoveBonusWeight(SceneObject* unit, float amount, std::string_view sourceKey) {
    EditAndNotify(unit, [&](UnitWeight& entry) {
        if (!sourceKey.empty()) {
            const float* part = entry.runtimeBonusWeightBySource.Find(sourceKey);
            if (!part) return;
            // A source can't take back more than it gave: with a part of 3, removing 5 takes 3
            // from both part and total.
            amount = std::min(amount, std::max(0.0f, *part));
            entry.ChangePart(sourceKey, -amount);
        }
        if (entry.runtimeBonusWeight) entry.ChangeRuntimeBonus(-amount);
    });
}

// The parts are forgotten as well, so a later removal by key finds nothing to take from the new
// total.
void WeightManager::SetBonusWeight(SceneObject* unit, float amount) {
    EditAndNotify(unit, [&](UnitWeight& entry) {
        entry.runtimeBonusWeight = ApproximatelyZero(amount) ? std::nullopt : std::optional(amount);
        entry.runtimeBonusWeightBySource.clear();
    });
}

// Adds only the difference, so repeating a call changes nothing: a part of 2 set to 5 adds 3.
void WeightManager::SetBonusWeightContribution(SceneObject* unit, std::string_view sourceKey, float amount) {
    const float difference = amount - GetRuntimeBonusWeight(unit, sourceKey);
    if (!sourceKey.empty() && !ApproximatelyZero(difference)) AddBonusWeight(unit, difference, sourceKey);
}

// Cancels negative parts too: -4 passes the cap in RemoveBonusWeight unchanged, so the part ends
// at 0 and an existing total rises by 4.
void WeightManager::RemoveBonusWeightContribution(SceneObject* unit, std::string_view sourceKey) {
    const float part = GetRuntimeBonusWeight(unit, sourceKey);
    if (!ApproximatelyZero(part)) RemoveBonusWeight(unit, part, sourceKey);
}

void WeightManager::AddPersistentBonusWeight(SceneObject* unit, UnitState* state, float amount,
                                             const AttributeSourceIdentityPtr& source) {
    if (!Exists(unit) || !state) return;
    // The callback acts only if the object still exists and still carries this state, since either
    // may have changed by then.
    state->AddPersistentWeight(source, amount, [object = Ref(unit), state] {
        if (object && unit_moves::StateOf(*object) == state)
            RestorePersistentBonusWeight(object.Get(), state);
    });
}

// Copies the state's sum instead of adding to it, so repeated calls don't stack.
void WeightManager::RestorePersistentBonusWeight(SceneObject* unit, const UnitState* state) {
    if (state)
        EditAndNotify(unit,
                      [&](UnitWeight& entry) { entry.persistentBonus = state->PersistentBonusWeight(); });
}

// Uses Edit, so no listener hears of the lost weight.
void WeightManager::ReleasePersistentBonusWeight(const SceneObject* unit) {
    Edit(unit, [](UnitWeight& entry) {
        entry.persistentBonus = 0;
        entry.destroyedWeightSnapshot.reset();
    });
}

// Has to run before the object is destroyed: after that no entry is found or written, and
// GetDestroyedWeight gives 0.
void WeightManager::SnapshotDestroyedWeight(const SceneObject* unit) {
    Edit(unit, [weight = GetWeight(unit)](UnitWeight& entry) { entry.destroyedWeightSnapshot = weight; });
}

float WeightManager::GetDestroyedWeight(const SceneObject* unit) {
    const auto& recorded = EntryOf(unit).destroyedWeightSnapshot;
    return recorded ? *recorded : GetWeight(unit);
}

void WeightManager::ClearDestroyedWeightSnapshot(const SceneObject* unit) {
    Edit(unit, [](UnitWeight& entry) { entry.destroyedWeightSnapshot.reset(); });
}

// Counts living towers and genes. Without a spawn manager the result is 0, and the global offset
// is left out too.
float WeightManager::GetTotalWeight() {
    auto* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return 0;
    float total = 0;
    for (const auto& tower : spawner->TowerList())
        if (tower && !tower->IsDead()) total += GetWeight(&tower->Object());
    for (const auto& gene : spawner->GeneList())
        if (gene && !gene->IsDead()) total += GetWeight(&gene->Object());
    return total + registry.globalTotalWeightOffset;
}

void WeightManager::CaptureCombatStartTotalWeightSnapshot() {
    registry.combatStartTotalWeightSnapshot = GetTotalWeight();
}

// Gives the current total until a snapshot has been captured.
float WeightManager::GetCombatStartTotalWeightSnapshot() {
    return registry.combatStartTotalWeightSnapshot ? *registry.combatStartTotalWeightSnapshot
                                                   : GetTotalWeight();
}

void WeightManager::SetGlobalPerUnitBonusWeight(float amount) {
    SetGlobalValue(registry.globalPerUnitBonusWeight, amount);
}

float WeightManager::GetGlobalPerUnitBonusWeight() {
    return registry.globalPerUnitBonusWeight;
}

void WeightManager::SetGlobalTotalWeightOffset(float amount) {
    SetGlobalValue(registry.globalTotalWeightOffset, amount);
}

float WeightManager::GetGlobalTotalWeightOffset() {
    return registry.globalTotalWeightOffset;
}

void WeightManager::BeginWeightChangeBatch() {
    ++registry.weightChangeBatchDepth;
}

// Only the outermost end announces. An end without a beginning is ignored, which also covers a
// batch cut short by Clear.
void WeightManager::EndWeightChangeBatch() {
    if (registry.weightChangeBatchDepth == 0 || --registry.weightChangeBatchDepth > 0 ||
        registry.batchedUnitWeightChanges.empty())
        return;
    // Listeners may open batches of their own, so the changes are taken out first.
    auto changes = std::exchange(registry.batchedUnitWeightChanges, {});
    Announce(changes);
    changes.clear();
    // Hands the emptied vector back to reuse its memory, unless listeners have queued new changes
    // meanwhile.
    if (registry.batchedUnitWeightChanges.empty()) registry.batchedUnitWeightChanges = std::move(changes);
}

// The batch is closed on an exception too; otherwise the depth would stay raised and later changes
// would pile up unannounced.
void WeightManager::RunWeightChangeBatch(FunctionRef<void()> changes) {
    BeginWeightChangeBatch();
    try {
        changes();
    } catch (...) {
        EndWeightChangeBatch();
        throw;
    }
    EndWeightChangeBatch();
}

// Drops the listeners along with the weights, so they must subscribe again afterwards. Queued
// changes are lost without notice.
void WeightManager::Clear() {
    registry = {};
    OnWeightChanged.Clear();
    OnUnitWeightChanged.Clear();
}

}  // namespace game
