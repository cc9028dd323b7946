#pragma once

#include "engine/scene/layers.h"
#include "field/physics2d/light_collider.h"

#include <vector>

namespace game {

class LightPhysicsQueries;
class LightPhysicsWorld;

// Several queries in a row after one synchronisation: a query that finds the view up to date only looks at
// the frame.
using LightPhysicsQueryBatch = LightPhysicsQueries&;

// Finds colliders by place. Only the query's mask counts, not the colliders' own; triggers are found like any
// other. Results are cleared first; moving colliders come before static ones, cell by cell from the lowest
// row up.
//
// All queries of a rendered frame see the same view. What moved since is seen at its old place until
// LightPhysicsSystem::SynchronizeQueries.
class LightPhysicsQueries {
public:
    using Results = std::vector<Ref<LightCollider2D>>;

    explicit LightPhysicsQueries(LightPhysicsWorld& world) : world_(world) {}

    // Brings the view up to date without counting as a query.
    LightPhysicsQueryBatch BeginBatch();
    void OverlapCircle(Vector2 center, float radius, LayerMask layers, Results& results);
    void OverlapBox(Vector2 center, Vector2 size, LayerMask layers, Results& results) {
        OverlapBox(center, size, 0, layers, results);
    }
    void OverlapBox(Vector2 center, Vector2 size, float degrees, LayerMask layers, Results& results);
    // What the collider touches and may collide with: never itself, nor the others of its body.
    void QueryOverlap(LightCollider2D* source, Results& results);

    // Whether one collider touches a shape made by LightPhysicsMath::CreateCircleQuery or CreateBoxQuery.
    bool OverlapSnapshot(const LightColliderSnapshot& shape, LightCollider2D* collider);
    // False, and all zero, for a collider that takes no part.
    bool TryGetSnapshot(const LightCollider2D* collider, LightColliderSnapshot& snapshot);
    // How far apart to test along a path so that nothing is jumped over.
    float ResolveSweepSampleSpacing(float minSpacing, float maxSpacing) const;
    static bool ShouldQueryPair(const LightCollider2D* first, const LightCollider2D* second);

private:
    void Overlap(const LightColliderSnapshot& shape, LayerMask layers, Results& results);

    LightPhysicsWorld& world_;
};

// Tests of two shapes as they are now, outside the physics step and whatever their layers.
namespace LightCollisionUtility {
// The info is seen from the first one.
bool TryGetCollision(LightCollider2D* first, LightCollider2D* second, LightCollisionInfo& info);
bool TryGetCollisionNoRefresh(LightCollider2D* first, LightCollider2D* second, LightCollisionInfo& info);
bool OverlapSnapshot(const LightColliderSnapshot& shape, LightCollider2D* collider);
bool OverlapCircle(Vector2 center, float radius, LightCollider2D* collider);
bool OverlapBox(Vector2 center, Vector2 size, float degrees, LightCollider2D* collider);
}  // namespace LightCollisionUtility

}  // namespace game
