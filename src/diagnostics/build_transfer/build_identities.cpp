/*
 * Keeps the unit IDs of an imported build apart from those of the running game. One function
 * gathers the IDs that units on the board and in storage refer to; the other compares a build with
 * such a set and, on a clash, renames its units. All snapshots of the build are renamed in one
 * batch, so units that refer to each other still do so afterwards.
 */
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "diagnostics/build_transfer/build_steps.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/guid.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "run/waves/spawn_manager.h"

namespace game::build_transfer {
namespace {

// The pointers lead into the build itself, so its lists must not grow or shrink while they are in
// use. A unit without a snapshot throws; a build without a base is accepted.
std::vector<UnitPersistentSnapshot*> SnapshotsOf(BuildData& build) {
    std::vector<UnitPersistentSnapshot*> snapshots;
    const auto add = [&](std::optional<UnitPersistentSnapshot>& snapshot) {
        Require(snapshot.has_value(), "构筑单位缺少统一持久快照。");
        snapshots.push_back(&*snapshot);
    };
    if (build.basement) snapshots.push_back(&build.basement->persistentSnapshot);
    for (PlacedUnitData& tower : build.towers) add(tower.persistentSnapshot);
    for (PlacedUnitData& gene : build.genes) add(gene.genePersistence.persistentSnapshot);
    for (StoredUnitData& item : build.storageItems) add(PersistenceOf(item).persistentSnapshot);
    return snapshots;
}

}  // namespace

OrderedSet<UnitId> CaptureCurrentUnitIds() {
    OrderedSet<UnitId> ids;
    const auto addAll = [&](const auto& units) {
        for (const auto& unit : units)
            if (unit && unit->UnitState())
                UnitSnapshotCodec::CollectReferencedUnits(unit->UnitState()->CapturePersistent(), ids);
    };
    if (SpawnManager* spawner = SpawnManager::TryGetExisting()) {
        addAll(spawner->TowerList());
        addAll(spawner->GeneList());
    }
    if (const StorageBoxController* box = StorageBoxController::TryGetExisting())
        for (const StorageBoxItem* item : box->Items())
            if (const auto snapshot = item->PersistentSnapshot())
                UnitSnapshotCodec::CollectReferencedUnits(*snapshot, ids);
    return ids;
}

// It is all or nothing: without a clash the build stays untouched, while one taken ID renames the
// whole batch.
void RemapConflictingBuildIdentities(BuildData& build, const OrderedSet<UnitId>& sceneIds) {
    const std::vector<UnitPersistentSnapshot*> places = SnapshotsOf(build);
    const auto isTaken = [&](UnitId id) { return sceneIds.Contains(id); };
    OrderedSet<UnitId> named;
    for (const UnitPersistentSnapshot* snapshot : places)
        UnitSnapshotCodec::CollectReferencedUnits(*snapshot, named);
    if (std::none_of(named.begin(), named.end(), isTaken)) return;

    std::vector<UnitPersistentSnapshot> batch;
    for (const UnitPersistentSnapshot* snapshot : places) batch.push_back(*snapshot);
    UnitSnapshotCodec::RemappedBatch remapped;
    // Every ID gets the same new suffix, so different IDs stay different. Should a new name be
    // taken too, the next round starts again from the untouched copies, and suffixes don't pile
    // up.
    do {
        const std::string suffix = "#import-" + NewGuid();
        remapped =
            UnitSnapshotCodec::RemapBatch(batch, [&](const std::string& source) { return source + suffix; });
    } while (std::ranges::any_of(remapped.units, [&](const auto& pair) { return isTaken(pair.second); }));
    for (std::size_t i = 0; i < places.size(); ++i) *places[i] = std::move(remapped.snapshots[i]);
}

}  // namespace game::build_transfer
