#pragma once

#include "field/physics2d/world/grid_layer.h"

#include <unordered_set>

namespace game {

class ColliderRegistry;

// The broad phase: an unbounded grid of square cells, one half for static colliders and one for the others. A
// half is filed anew only when the registry says that something in it changed.
class SpatialGridManager {
public:
    // Colliders are placed, and what is read of them is filed by File().
    void Rebuild(ColliderRegistry& registry, float cellSize);
    void File();

    // What the collision pipeline reads: with injected snapshots while there are any, else the colliders
    // alone.
    const GridLayer& Static() const { return usesInjectedView_ ? combinedStatic_ : componentStatic_; }
    const GridLayer& Dynamic() const { return usesInjectedView_ ? combinedDynamic_ : componentDynamic_; }
    // What queries read: never an injected snapshot.
    const GridLayer& ComponentStatic() const { return componentStatic_; }
    const GridLayer& ComponentDynamic() const { return componentDynamic_; }

    // Calls that filed anything.
    std::int32_t RebuildCount() const { return rebuildCount_; }
    // The next Rebuild files everything.
    void Invalidate();
    void ClearInjectedView();
    void ResetForDisable();

private:
    void FileInjected(ColliderRegistry& registry, float cellSize);
    void Place(GridLayer& layer, ColliderRegistry& registry, std::span<const std::int32_t> indices,
               float cellSize);

    GridLayer componentStatic_, componentDynamic_, combinedStatic_, combinedDynamic_;
    bool usesInjectedView_ = false;
    float lastCellSize_ = -1;
    std::int32_t lastStaticRevision_ = -1, lastDynamicRevision_ = -1, lastInjectedRevision_ = -1;
    std::int32_t rebuildCount_ = 0;
    std::vector<std::int32_t> refused_, combinedIndices_;
    // Told of once each.
    std::unordered_set<std::int32_t> reportedIds_;
};

}  // namespace game
