/*
 * Keeps colliders, their poses, snapshots and pair traits in parallel arrays under one index, with
 * injected snapshots and their traits behind those of the colliders. Register and Unregister
 * change the arrays at once but leave the index lists and the static and dynamic revisions to Sync
 * or RefreshPlaces. Sync reads the poses, drops colliders that give none, remakes the snapshots,
 * rebuilds the lists and then raises the revisions, by which a reader can tell that its own data
 * is out of date.
 */
#include "field/physics2d/world/collider_registry.h"

#include "engine/base/prefetch.h"
#include "field/physics2d/world/growth.h"

#include <algorithm>

namespace game {
namespace {

constexpr std::int32_t kCollidersPerPrefetch = 32;

// Short loops, so that the processor waits for all these colliders, and then for all their objects, at once.
void PrefetchColliders(std::span<const engine::Ref<ColliderSource>> colliders) {
    for (const auto& collider : colliders) engine::PrefetchWhole(collider.Get());
    for (const auto& collider : colliders)
        if (collider) engine::ReadNow(collider->IsActiveAndEnabled());
}

// The layer is cut to five bits, as LayerBit does. hearsStay stays false here; RefreshSnapshots
// sets it afterwards for colliders with listeners.
ColliderRegistry::PairTraits TraitsOf(const LightColliderSnapshot& snapshot) {
    return {.instanceId = snapshot.InstanceId,
            .bodyPlusOne = snapshot.BodyRuntimeIndexPlusOne,
            .mask = static_cast<std::uint32_t>(snapshot.CollisionMask),
            .layer = static_cast<std::uint8_t>(snapshot.Layer & 31),
            .isStatic = snapshot.IsStatic != 0,
            .isTrigger = snapshot.IsTrigger != 0};
}

template <class List>
void SwapBack(List& list, std::size_t index) {
    list[index] = std::move(list.back());
    list.pop_back();
}

}  // namespace

// Bits are only added, so whoever rebuilds a list starts from an empty Layers.
void ColliderRegistry::Layers::Add(const LightColliderSnapshot& snapshot) {
    if (snapshot.Layer >= 0 && snapshot.Layer < 32) present |= LayerBit(snapshot.Layer);
    masks |= static_cast<std::uint32_t>(snapshot.CollisionMask);
}

// A second registration changes nothing. The new collider's pose and snapshot stay empty until the
// next Sync, and injected snapshots move up by one index.
void ColliderRegistry::Register(ColliderSource* collider) {
    if (!collider || Find(collider) >= 0) return;
    const std::size_t index = colliders_.size();
    collider->place_ = {this, static_cast<std::int32_t>(index)};
    colliders_.emplace_back(collider);
    poses_.emplace_back();
    previousPoses_.emplace_back();
    // Injected ones, if any, stay behind the colliders.
    const auto at = static_cast<std::ptrdiff_t>(index);
    snapshots_.insert(snapshots_.begin() + at, LightColliderSnapshot{});
    traits_.insert(traits_.begin() + at, PairTraits{});
    structureDirty_ = true;
    ++placesRevision_;
}

void ColliderRegistry::Unregister(ColliderSource* collider) {
    if (!collider) return;
    if (const std::int32_t index = Find(collider); index >= 0) {
        RemoveAt(index);
        structureDirty_ = true;
    }
}

// Without a collider nobody knows which half is meant, so everything counts as changed.
void ColliderRegistry::MarkShapeDirty(const ColliderSource* collider) {
    if (!collider)
        structureDirty_ = true;
    else
        (collider->IsStatic() ? staticShapesDirty_ : dynamicShapesDirty_) = true;
}

// Direct when place_ names this registry. When it names another one, that one registered the
// collider later and overwrote the index, so the list has to be searched.
std::int32_t ColliderRegistry::Find(const ColliderSource* collider) const {
    if (collider->place_.registry == this) return collider->place_.index;
    if (!collider->place_.registry) return -1;
    const auto found = std::find(colliders_.begin(), colliders_.end(), collider);
    return found == colliders_.end() ? -1 : static_cast<std::int32_t>(found - colliders_.begin());
}

// Clears place_ only while it is ours; otherwise another registry would lose its index.
void ColliderRegistry::Release(ColliderSource* collider) const {
    if (collider && collider->place_.registry == this) collider->place_ = {};
}

// The last collider takes the free place, so the order isn't kept and its index must be corrected.
// Release comes first, while the leaving collider is still in the list.
void ColliderRegistry::RemoveAt(std::int32_t index) {
    const auto at = static_cast<std::size_t>(index), last = colliders_.size() - 1;
    Release(colliders_[at].Get());
    if (ColliderSource* moved = colliders_[last].Get(); moved && at != last && moved->place_.registry == this)
        moved->place_.index = index;
    SwapBack(colliders_, at);
    SwapBack(poses_, at);
    SwapBack(previousPoses_, at);
    // Erased in the middle instead of popped, since injected snapshots may follow. With 5
    // colliders and 2 injected, removing index 1 moves collider 4 there, and the injected ones go
    // from 5 and 6 to 4 and 5.
    snapshots_[at] = snapshots_[last];
    snapshots_.erase(snapshots_.begin() + static_cast<std::ptrdiff_t>(last));
    traits_[at] = traits_[last];
    traits_.erase(traits_.begin() + static_cast<std::ptrdiff_t>(last));
    ++placesRevision_;
}

void ColliderRegistry::Sync() {
    ClearInjectedSnapshots();
    // Tells a change made before this pass from one found during it. In the second case groups
    // already done were refreshed without the flag and need another round.
    const bool wasStructureDirty = structureDirty_;
    Changes changes;
    // A few at a time, so that a collider's memory is still near when its snapshot is made. Downwards, so
    // that the one that takes a removed collider's place has been read already.
    for (std::int32_t end = ComponentCount(); end > 0;) {
        // 70 colliders are taken as 38–69, 6–37 and 0–5. Removals can shorten the table below the
        // end of a group, hence the smaller of the two ends for the snapshots.
        const std::int32_t begin = std::max(0, end - kCollidersPerPrefetch);
        ReadPoses(begin, end);
        RefreshSnapshots(begin, std::min(end, ComponentCount()), changes);
        end = begin;
    }
    // Somebody has left, so all shapes are placed anew.
    if (structureDirty_ && !wasStructureDirty) RefreshSnapshots(0, ComponentCount(), changes);
    // The flags are cleared only after the revisions have used them. However many colliders
    // changed, each revision rises by one at most.
    hasListeners_ = changes.listeners;
    RefreshLists();
    if (changes.statics || structureDirty_ || staticShapesDirty_) ++staticRevision_;
    if (changes.dynamics || structureDirty_ || dynamicShapesDirty_) ++dynamicRevision_;
    structureDirty_ = staticShapesDirty_ = dynamicShapesDirty_ = false;
}

void ColliderRegistry::ReadPoses(std::int32_t begin, std::int32_t end) {
    PrefetchColliders(std::span(colliders_)
                          .subspan(static_cast<std::size_t>(begin), static_cast<std::size_t>(end - begin)));
    // Downwards here too: RemoveAt fills the gap from the end of the table, with a collider whose
    // pose is already read.
    for (std::int32_t index = end - 1; index >= begin; --index) {
        ColliderSource* collider = GetCollider(index);
        if (collider && collider->TryReadPose(poses_[static_cast<std::size_t>(index)])) continue;
        RemoveAt(index);
        structureDirty_ = true;
    }
}

// The colliders in the range must exist, as ReadPoses has just made sure by dropping the others.
void ColliderRegistry::RefreshSnapshots(std::int32_t begin, std::int32_t end, Changes& changes) {
    for (auto at = static_cast<std::size_t>(begin); at < static_cast<std::size_t>(end); ++at) {
        ColliderSource& collider = *colliders_[at].Get();
        LightColliderSnapshot& snapshot = snapshots_[at];
        const bool isDirty =
            structureDirty_ || (snapshot.IsStatic ? staticShapesDirty_ : dynamicShapesDirty_);
        // Who asks for shots at the princess puts her shape where her body is by then. She is pressed to the
        // same place again and again, and would then be missed there.
        const bool followsBody = snapshot.BodyRuntimeIndexPlusOne != 0 && !snapshot.IsStatic;
        if (isDirty || followsBody || poses_[at] != previousPoses_[at]) {
            collider.SyncRuntimeState(poses_[at]);
            previousPoses_[at] = poses_[at];
        }
        LightColliderSnapshot fresh = collider.CreateSnapshot();
        // The cells are the grid's entries, so they are carried over into the fresh snapshot.
        fresh.MinCellX = snapshot.MinCellX;
        fresh.MaxCellX = snapshot.MaxCellX;
        fresh.MinCellY = snapshot.MinCellY;
        fresh.MaxCellY = snapshot.MaxCellY;
        // Others may have put the collider at a pose of its own, so its bounds decide, not its transform.
        const bool hasMoved = fresh.BoundsMin != snapshot.BoundsMin || fresh.BoundsMax != snapshot.BoundsMax;
        (fresh.IsStatic ? changes.statics : changes.dynamics) |= hasMoved;
        snapshot = fresh;
        // This also resets hearsStay, so a collider without listeners needs nothing further.
        traits_[at] = TraitsOf(fresh);
        if (!collider.HasCollisionListeners()) continue;
        changes.listeners = true;
        traits_[at].hearsStay = collider.ListensTo(LightContactPhase::Stay);
    }
}

// Walks the indices upwards, which keeps both lists ascending.
void ColliderRegistry::RefreshLists() {
    staticIndices_.clear();
    dynamicIndices_.clear();
    layers_ = {};
    for (std::int32_t index = 0; index < ComponentCount(); ++index) {
        const LightColliderSnapshot& snapshot = snapshots_[static_cast<std::size_t>(index)];
        layers_.Add(snapshot);
        (snapshot.IsStatic ? staticIndices_ : dynamicIndices_).push_back(index);
    }
}

// The batch must not be a view of this registry's own snapshots, which are cut and may be moved
// before it is copied.
void ColliderRegistry::InjectBatchedSnapshots(std::span<const LightColliderSnapshot> batch) {
    const bool hadBatch = HasInjectedSnapshots();
    ClearInjectedSnapshots();
    // An empty batch just ends the old one.
    if (batch.empty()) return;
    // Replacing a batch is one change, not two.
    if (!hadBatch) ++injectedRevision_;
    // Entry i of the batch gets index ComponentCount() + i, until a collider comes or goes.
    ReserveByDoubling(snapshots_, snapshots_.size() + batch.size());
    snapshots_.insert(snapshots_.end(), batch.begin(), batch.end());
    for (const LightColliderSnapshot& snapshot : batch) traits_.push_back(TraitsOf(snapshot));
    RefreshInjectedLists();
}

void ColliderRegistry::RefreshInjectedLists() {
    injectedStaticIndices_.clear();
    injectedDynamicIndices_.clear();
    injectedLayers_ = {};
    for (std::int32_t index = ComponentCount(); index < ActiveColliderCount(); ++index) {
        const LightColliderSnapshot& snapshot = snapshots_[static_cast<std::size_t>(index)];
        injectedLayers_.Add(snapshot);
        (snapshot.IsStatic ? injectedStaticIndices_ : injectedDynamicIndices_).push_back(index);
    }
}

// Reads no poses and makes no snapshots. structureDirty_ stays set, so the next Sync still
// refreshes everything, and another call before it raises both revisions again.
void ColliderRegistry::RefreshPlaces() {
    if (!structureDirty_) return;
    RefreshLists();
    RefreshInjectedLists();
    ++staticRevision_;
    ++dynamicRevision_;
}

// Cuts snapshots and traits back to the colliders; the revision rises only if there was something
// to cut.
bool ColliderRegistry::ClearInjectedSnapshots() {
    if (!HasInjectedSnapshots()) return false;
    snapshots_.resize(colliders_.size());
    traits_.resize(colliders_.size());
    RefreshInjectedLists();
    ++injectedRevision_;
    return true;
}

void ColliderRegistry::ResetRuntimeState() {
    for (const auto& ref : colliders_) Release(ref.Get());
    // The revisions outlive the reset. Back at 1, they could match a number that a reader noted
    // earlier and hide the change. A static revision of 7 stays 7 here and becomes 8 at the next
    // Sync, because a fresh registry starts dirty.
    const std::int32_t revisions[] = {staticRevision_, dynamicRevision_, injectedRevision_, placesRevision_};
    *this = {};
    staticRevision_ = revisions[0];
    dynamicRevision_ = revisions[1];
    injectedRevision_ = revisions[2];
    placesRevision_ = revisions[3] + 1;
}

ColliderSource* ColliderRegistry::GetCollider(std::int32_t index) const {
    return index >= 0 && index < ComponentCount() ? colliders_[static_cast<std::size_t>(index)].Get()
                                                  : nullptr;
}

bool ColliderRegistry::TryGetSnapshot(std::int32_t index, LightColliderSnapshot& snapshot) const {
    const bool exists = index >= 0 && index < ActiveColliderCount();
    snapshot = exists ? snapshots_[static_cast<std::size_t>(index)] : LightColliderSnapshot{};
    return exists;
}

}  // namespace game
