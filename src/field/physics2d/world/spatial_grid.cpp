/*
 * Decides which parts of the broad phase are out of date and places colliders into their layers
 * again. Rebuild compares the cell size and the registry's revisions with those of its last run.
 * The layers of colliders alone are only placed there and wait for File, while the combined ones
 * with injected snapshots are placed and filed at once. Shapes that a layer refuses are logged
 * once per id.
 */
#include "field/physics2d/world/spatial_grid.h"

#include "engine/base/log.h"
#include "field/physics2d/world/collider_registry.h"

namespace game {

void SpatialGridManager::Rebuild(ColliderRegistry& registry, float cellSize) {
    cellSize = LightPhysicsGridUtility::GetSafeCellSize(cellSize);
    const bool isNewSize = cellSize != lastCellSize_;
    const bool statics = isNewSize || registry.StaticRevision() != lastStaticRevision_;
    const bool dynamics = isNewSize || registry.DynamicRevision() != lastDynamicRevision_;
    if (statics) Place(componentStatic_, registry, registry.StaticSnapshotIndices(), cellSize);
    if (dynamics) Place(componentDynamic_, registry, registry.DynamicSnapshotIndices(), cellSize);
    // The combined layers hold the colliders too, so a change in either half makes them stale, as
    // does a new batch or a last run without injected snapshots.
    const bool injected =
        registry.HasInjectedSnapshots() &&
        (statics || dynamics || !usesInjectedView_ || registry.InjectedRevision() != lastInjectedRevision_);
    if (injected) FileInjected(registry, cellSize);

    // Remembered only now, since the comparisons above need the values of the last run.
    lastCellSize_ = cellSize;
    lastStaticRevision_ = registry.StaticRevision();
    lastDynamicRevision_ = registry.DynamicRevision();
    lastInjectedRevision_ = registry.InjectedRevision();
    usesInjectedView_ = registry.HasInjectedSnapshots();
    if (statics || dynamics || injected) ++rebuildCount_;
}

void SpatialGridManager::File() {
    componentStatic_.File();
    componentDynamic_.File();
}

void SpatialGridManager::FileInjected(ColliderRegistry& registry, float cellSize) {
    const auto fileBoth = [&](GridLayer& layer, std::span<const std::int32_t> own,
                              std::span<const std::int32_t> injected) {
        // Colliders come first and injected snapshots behind them, as in the registry's own list.
        combinedIndices_.assign(own.begin(), own.end());
        combinedIndices_.insert(combinedIndices_.end(), injected.begin(), injected.end());
        Place(layer, registry, combinedIndices_, cellSize);
        layer.File();
    };
    fileBoth(combinedStatic_, registry.StaticSnapshotIndices(), registry.InjectedStaticSnapshotIndices());
    fileBoth(combinedDynamic_, registry.DynamicSnapshotIndices(), registry.InjectedDynamicSnapshotIndices());
}

void SpatialGridManager::Place(GridLayer& layer, ColliderRegistry& registry,
                               std::span<const std::int32_t> indices, float cellSize) {
    refused_.clear();
    layer.Place(registry.MutableSnapshots(), indices, cellSize, refused_);
    for (const std::int32_t index : refused_) {
        // Reported by id and not by index, because a collider's index changes when others are
        // removed.
        const std::int32_t id = registry.ActiveSnapshots()[static_cast<std::size_t>(index)].InstanceId;
        if (reportedIds_.insert(id).second)
            engine::LogError("LightPhysics: collider " + std::to_string(id) +
                             " has a broken or much too large shape and takes no part in collisions.");
    }
}

void SpatialGridManager::Invalidate() {
    // No usable cell size is negative, so this alone makes both halves count as changed.
    lastCellSize_ = -1;
    lastStaticRevision_ = lastDynamicRevision_ = lastInjectedRevision_ = -1;
}

void SpatialGridManager::ClearInjectedView() {
    // Readers fall back to the colliders alone at once. The combined layers keep their old
    // content, but the next Rebuild with injected snapshots files them anew.
    usesInjectedView_ = false;
    lastInjectedRevision_ = -1;
}

void SpatialGridManager::ResetForDisable() {
    // Saved over the reset so that the count never falls. The reported ids are forgotten, and a
    // broken collider is logged again.
    const std::int32_t rebuilds = rebuildCount_;
    *this = {};
    rebuildCount_ = rebuilds;
}

}  // namespace game
