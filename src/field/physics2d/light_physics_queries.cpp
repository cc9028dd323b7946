/*
 * Answers which colliders overlap a shape, in two ways. LightPhysicsQueries first has the world
 * bring its view up to date, then compares snapshots from that view and filters the hits by layer
 * or by pair. LightCollisionUtility leaves the world aside and makes snapshots straight from the
 * colliders. The first way falls back on live colliders where the registry has no snapshot.
 */
#include "field/physics2d/light_physics_queries.h"

#include "field/physics2d/world/overlap_query.h"

namespace game {
namespace {

bool TakesPart(const LightCollider2D* collider) {
    return collider && !collider->IsDestroyed() && collider->IsActiveAndEnabled();
}

// Valid because colliders enter the world through LightPhysicsSystem::RegisterCollider, which
// takes nothing but LightCollider2D.
LightCollider2D& AsCollider(ColliderSource& source) {
    return static_cast<LightCollider2D&>(source);
}

}  // namespace

LightPhysicsQueryBatch LightPhysicsQueries::BeginBatch() {
    // False keeps this call from being counted as a query; the methods that look for overlaps pass
    // true.
    world_.EnsureQueryData(false);
    return *this;
}

// Common path of circle and box. An empty mask finds nothing, as no layer bit can match it.
void LightPhysicsQueries::Overlap(const LightColliderSnapshot& shape, LayerMask layers, Results& results) {
    world_.EnsureQueryData(true);
    results.clear();
    ForEachOverlap(
        world_, shape,
        [&](const ColliderSource& collider) { return (layers.bits & LayerBit(collider.Layer())) != 0; },
        [&](std::int32_t, ColliderSource& collider) { results.emplace_back(AsCollider(collider)); });
}

void LightPhysicsQueries::OverlapCircle(Vector2 center, float radius, LayerMask layers, Results& results) {
    Overlap(LightPhysicsMath::CreateCircleQuery(center, radius), layers, results);
}

void LightPhysicsQueries::OverlapBox(Vector2 center, Vector2 size, float degrees, LayerMask layers,
                                     Results& results) {
    Overlap(LightPhysicsMath::CreateBoxQuery(center, size, degrees), layers, results);
}

void LightPhysicsQueries::QueryOverlap(LightCollider2D* source, Results& results) {
    world_.EnsureQueryData(true);
    // Cleared before the source is tested, so a null or destroyed source gives an empty list and
    // not the hits of an earlier call.
    results.clear();
    if (!source || source->IsDestroyed()) return;
    LightColliderSnapshot shape;
    // A source that isn't registered, such as a disabled one, can still ask: its shape is then
    // taken from its transform as it stands now, while the others are seen in the world's view.
    if (!world_.Registry().TryGetSnapshot(source->RuntimeIndex(), shape)) {
        source->RefreshWorldShape();
        shape = source->CreateSnapshot();
    }
    ForEachOverlap(
        world_, shape, [&](ColliderSource& other) { return ShouldQueryPair(source, &AsCollider(other)); },
        [&](std::int32_t, ColliderSource& other) { results.emplace_back(AsCollider(other)); });
}

bool LightPhysicsQueries::OverlapSnapshot(const LightColliderSnapshot& shape, LightCollider2D* collider) {
    world_.EnsureQueryData(true);
    if (!TakesPart(collider)) return false;
    LightColliderSnapshot snapshot;
    if (world_.Registry().TryGetSnapshot(collider->RuntimeIndex(), snapshot))
        return LightPhysicsMath::Overlaps(shape, snapshot);
    // Reached by an enabled collider that the registry has no snapshot of; its shape is refreshed
    // and tested directly.
    return LightCollisionUtility::OverlapSnapshot(shape, collider);
}

bool LightPhysicsQueries::TryGetSnapshot(const LightCollider2D* collider, LightColliderSnapshot& snapshot) {
    world_.EnsureQueryData(false);
    // The index -1 stands for a collider that takes no part, so that the registry gives the
    // failing answer and fills the snapshot in that case too.
    return world_.Registry().TryGetSnapshot(TakesPart(collider) ? collider->RuntimeIndex() : -1, snapshot);
}

// A quarter of a grid cell, held between the two limits. With cells of 2 it is 0.5; a maximum of
// 0.4 lowers that to 0.4, and cells of 0.2 give 0.05, which a minimum of 0.1 raises to 0.1.
float LightPhysicsQueries::ResolveSweepSampleSpacing(float minSpacing, float maxSpacing) const {
    const float quarter = world_.GridCellSize() * 0.25f;
    return quarter < minSpacing ? minSpacing : quarter > maxSpacing ? maxSpacing : quarter;
}

bool LightPhysicsQueries::ShouldQueryPair(const LightCollider2D* first, const LightCollider2D* second) {
    // The two sides differ: the first asks and may be disabled, the second is to be found and must
    // be active.
    if (!first || first->IsDestroyed() || first == second || !TakesPart(second)) return false;
    // The null test matters: two colliders without a body have equal, empty owners and would
    // otherwise be taken for parts of one body.
    if (first->OwnerBody() && first->OwnerBody() == second->OwnerBody()) return false;
    return first->CanCollideWith(second);
}

namespace LightCollisionUtility {

// Refreshing moves both shapes to their transforms, which undoes a pose set by SyncRuntimeState.
// Use the variant below to test the shapes where they are.
bool TryGetCollision(LightCollider2D* first, LightCollider2D* second, LightCollisionInfo& info) {
    for (LightCollider2D* collider : {first, second})
        if (collider && !collider->IsDestroyed()) collider->RefreshWorldShape();
    return TryGetCollisionNoRefresh(first, second, info);
}

bool TryGetCollisionNoRefresh(LightCollider2D* first, LightCollider2D* second, LightCollisionInfo& info) {
    // Emptied first, so a failed test leaves no details of an earlier contact behind.
    info = {};
    if (!first || !second || first->IsDestroyed() || second->IsDestroyed()) return false;
    LightCollisionJobResult hit;
    if (!LightPhysicsMath::TryGetCollision(first->CreateSnapshot(), second->CreateSnapshot(), 0, 1, hit))
        return false;
    info = {first, second, hit.Normal, hit.ContactPoint, hit.Penetration};
    return true;
}

bool OverlapSnapshot(const LightColliderSnapshot& shape, LightCollider2D* collider) {
    // A disabled collider is tested like any other here, unlike in
    // LightPhysicsQueries::OverlapSnapshot.
    if (!collider || collider->IsDestroyed()) return false;
    collider->RefreshWorldShape();
    return LightPhysicsMath::Overlaps(shape, collider->CreateSnapshot());
}

bool OverlapCircle(Vector2 center, float radius, LightCollider2D* collider) {
    return OverlapSnapshot(LightPhysicsMath::CreateCircleQuery(center, radius), collider);
}

bool OverlapBox(Vector2 center, Vector2 size, float degrees, LightCollider2D* collider) {
    return OverlapSnapshot(LightPhysicsMath::CreateBoxQuery(center, size, degrees), collider);
}

}  // namespace LightCollisionUtility
}  // namespace game
