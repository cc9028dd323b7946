#pragma once

#include "engine/scene/component.h"
#include "engine/scene/layers.h"
#include "field/physics2d/cell_rectangles.h"
#include "field/physics2d/light_collider.h"

#include <span>
#include <vector>

namespace game {

class IFootprint;

// Gives a unit on the grid the shape of its footprint: one box collider beside it for each rectangle that its
// cells merge into. The boxes do the colliding; this keeps their settings together.
//
// A footprint that changes once the boxes exist isn't noticed: units turn by turning their whole object.
class LightCompositeCollider2D final : public Component {
public:
    LayerMask CollisionMask() const { return collisionMask_; }
    void SetCollisionMask(LayerMask mask);
    bool IsStatic() const { return isStatic_; }
    void SetStatic(bool isStatic);
    bool IsTrigger() const { return isTrigger_; }
    void SetTrigger(bool isTrigger);
    bool RuntimeCollidersActive() const { return areActive_; }
    void SetRuntimeCollidersActive(bool areActive);

    std::span<const Ref<LightBoxCollider2D>> RuntimeColliders() const { return boxes_; }
    // Appends those that are active and enabled.
    void CollectRuntimeColliders(std::vector<Ref<LightCollider2D>>& colliders);
    bool ContainsRuntimeCollider(const LightCollider2D* collider) const;
    // Around all boxes.
    const LightAABB& WorldBounds() const { return worldBounds_; }
    void SetWorldBounds(const LightAABB& bounds) { worldBounds_ = bounds; }

    // Builds the boxes when they are missing.
    void EnsureRuntimeColliders();
    // Puts them at their transform, or at a given pose.
    void RefreshRuntimeColliders();
    void SyncRuntimeState(const LightColliderTransformData& pose);

    void BindOwnerBody(LightBody2D* body);
    void UnbindOwnerBody(const LightBody2D* body);

    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    bool FindCellsGroup();
    CellMatrix ReadCells() const;
    void Rebuild();
    void DestroyBoxes();
    void ApplyProperties();
    void EnableBoxes(bool areEnabled);
    template <class Place>
    void PlaceBoxes(Place place);

    Ref<IFootprint> cellsGroup_;
    LayerMask collisionMask_{engine::Layers::kEnemy};
    bool isStatic_ = true;
    bool isTrigger_ = false;
    std::vector<Ref<LightBoxCollider2D>> boxes_;
    // What the boxes were built for.
    CellMatrix cells_;
    Ref<LightBody2D> ownerBody_;
    bool isDirty_ = true;
    // Adding a box runs its hooks, which may ask for the boxes.
    bool isBuilding_ = false;
    bool areActive_ = true;
    LightAABB worldBounds_;
};

}  // namespace game
