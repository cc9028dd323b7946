#pragma once

#include "field/physics2d/world/collider_source.h"

#include <span>
#include <vector>

namespace game {

// The world's table of live colliders. Each has a dense index, which changes when others leave, and a
// snapshot that Sync() brings up to date. Snapshots of others, such as bullets, can be added behind them for
// the length of one pass.
class ColliderRegistry {
public:
    // What decides whether two colliders are a pair, apart from their shapes: it is read far more often than
    // those.
    struct PairTraits {
        std::int32_t instanceId;
        std::int32_t bodyPlusOne;
        std::uint32_t mask;
        std::uint8_t layer;
        bool isStatic;
        bool isTrigger;
        bool hearsStay = false;
    };

    void Register(ColliderSource* collider);
    void Unregister(ColliderSource* collider);
    void MarkStateDirty() { structureDirty_ = true; }
    void ForceFullRebuild() { structureDirty_ = true; }
    void MarkShapeDirty(const ColliderSource* collider);
    // Drops what is gone or switched off, reads all poses and refreshes the snapshots. Ends an injected
    // batch.
    void Sync();

    void InjectBatchedSnapshots(std::span<const LightColliderSnapshot> batch);
    // True when there was a batch.
    bool ClearInjectedSnapshots();
    // For a pass over the snapshots as they are: colliders that came or went since have changed places.
    void RefreshPlaces();
    void ResetRuntimeState();

    std::int32_t ComponentCount() const { return static_cast<std::int32_t>(colliders_.size()); }
    // Colliders and injected snapshots.
    std::int32_t ActiveColliderCount() const { return static_cast<std::int32_t>(snapshots_.size()); }
    bool HasInjectedSnapshots() const { return snapshots_.size() > colliders_.size(); }
    // Null for injected ones and for what is gone.
    ColliderSource* GetCollider(std::int32_t index) const;
    std::span<const engine::Ref<ColliderSource>> Colliders() const { return colliders_; }
    // Changes whenever a collider comes, goes or changes its place.
    std::int32_t PlacesRevision() const { return placesRevision_; }
    // All zero, and false, for an index that doesn't exist.
    bool TryGetSnapshot(std::int32_t index, LightColliderSnapshot& snapshot) const;

    // By index: the colliders, then the injected ones in their order.
    std::span<const LightColliderSnapshot> ActiveSnapshots() const { return snapshots_; }
    std::span<LightColliderSnapshot> MutableSnapshots() { return snapshots_; }
    std::span<const PairTraits> ActiveTraits() const { return traits_; }
    // Ascending.
    std::span<const std::int32_t> StaticSnapshotIndices() const { return staticIndices_; }
    std::span<const std::int32_t> DynamicSnapshotIndices() const { return dynamicIndices_; }
    std::span<const std::int32_t> InjectedStaticSnapshotIndices() const { return injectedStaticIndices_; }
    std::span<const std::int32_t> InjectedDynamicSnapshotIndices() const { return injectedDynamicIndices_; }
    std::int32_t DynamicSnapshotCount() const {
        return static_cast<std::int32_t>(dynamicIndices_.size() + injectedDynamicIndices_.size());
    }

    // Layers present, and the union of all masks; of the colliders and the injected ones.
    std::uint32_t ActiveLayerMask() const { return layers_.present | injectedLayers_.present; }
    std::uint32_t ActiveCollisionMaskUnion() const { return layers_.masks | injectedLayers_.masks; }
    bool HasCollisionEventListeners() const { return hasListeners_; }

    // Change whenever the set or the shapes of that half do.
    std::int32_t StaticRevision() const { return staticRevision_; }
    std::int32_t DynamicRevision() const { return dynamicRevision_; }
    std::int32_t InjectedRevision() const { return injectedRevision_; }

private:
    struct Layers {
        std::uint32_t present = 0, masks = 0;
        void Add(const LightColliderSnapshot& snapshot);
    };
    // For each half of the grid.
    struct Changes {
        bool statics = false, dynamics = false, listeners = false;
    };

    std::int32_t Find(const ColliderSource* collider) const;
    void RemoveAt(std::int32_t index);
    void Release(ColliderSource* collider) const;
    void ReadPoses(std::int32_t begin, std::int32_t end);
    void RefreshSnapshots(std::int32_t begin, std::int32_t end, Changes& changes);
    void RefreshLists();
    void RefreshInjectedLists();

    std::vector<engine::Ref<ColliderSource>> colliders_;
    std::vector<LightColliderTransformData> poses_, previousPoses_;
    std::vector<LightColliderSnapshot> snapshots_;
    std::vector<PairTraits> traits_;
    std::vector<std::int32_t> staticIndices_, dynamicIndices_, injectedStaticIndices_,
        injectedDynamicIndices_;
    Layers layers_, injectedLayers_;
    std::int32_t staticRevision_ = 1, dynamicRevision_ = 1, injectedRevision_ = 1, placesRevision_ = 1;
    bool hasListeners_ = false;
    bool structureDirty_ = true, staticShapesDirty_ = true, dynamicShapesDirty_ = true;
};

}  // namespace game
