#pragma once

#include "engine/scene/component.h"
#include "engine/scene/layers.h"
#include "field/physics2d/contact_listeners.h"
#include "field/physics2d/transform_pose.h"
#include "field/physics2d/world/collider_shape.h"
#include "field/physics2d/world/collider_source.h"

#include <vector>

namespace game {

class LightBody2D;

// Gives its object a shape in the light physics world, in which it takes part while it is enabled. Two
// colliders meet only when the mask of each holds the other's layer. The world keeps the shape at its
// transform, or at its body.
class LightCollider2D : public Component, public ColliderSource {
public:
    // ---- settings
    LayerMask CollisionMask() const { return collisionMask_; }
    void SetCollisionMask(LayerMask mask);
    // Static colliders never meet each other.
    bool IsStatic() const override { return isStatic_; }
    void SetStatic(bool isStatic);
    // Reports contacts, and neither pushes nor is pushed.
    bool IsTrigger() const { return isTrigger_; }
    void SetTrigger(bool isTrigger);
    // From the transform's position, scaled and turned with it.
    Vector2 Offset() const { return offset_; }
    void SetOffset(Vector2 offset);

    // ---- the shape in the world
    virtual Vector2 WorldCenter() const = 0;
    virtual LightColliderShapeType ShapeType() const = 0;
    const LightAABB& WorldBounds() const { return worldBounds_; }
    void SetWorldBounds(const LightAABB& bounds) { worldBounds_ = bounds; }
    // Takes the transform's pose.
    void RefreshWorldShape();
    virtual void UpdateWorldShape(Vector2 position, Vector2 scale, float degrees) = 0;
    // Puts the shape at a pose of its own; it stays there until the transform moves.
    void SyncRuntimeState(const LightColliderTransformData& pose) override;
    // Of the shape as it is.
    LightColliderSnapshot CreateSnapshot() const override;

    bool CanCollideWith(const LightCollider2D* other) const;
    // Whether it had a contact in the last physics step; known only while somebody listens.
    bool IsDebugColliding() const;

    // ---- listeners
    void RefreshListenerCache();
    bool HasCollisionListeners() const override {
        return !enterListeners_.empty() || !stayListeners_.empty() || !exitListeners_.empty();
    }

    // ---- the body that moves it
    LightBody2D* OwnerBody() const { return ownerBody_.Get(); }
    void BindOwnerBody(LightBody2D* body);
    void UnbindOwnerBody(const LightBody2D* body);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

    // ---- for the physics world
    std::int32_t ColliderId() const override { return InstanceId(); }
    bool IsActiveAndEnabled() const override { return Component::IsActiveAndEnabled(); }
    std::int32_t Layer() const override;
    bool TryReadPose(LightColliderTransformData& pose) override;
    bool ListensTo(LightContactPhase phase) const override;
    void Dispatch(LightContactPhase phase, const LightContactView& contact) override;

protected:
    virtual void WriteSnapshot(LightColliderSnapshot& snapshot) const = 0;
    // After a change of size: the shape follows at once, the world hears of it when it is a change.
    void ShapeChanged(bool isChange);

    LightAABB worldBounds_;

private:
    template <class Listener>
    struct ListenerEntry {
        Ref<Component> behaviour;
        Listener* listener;
    };
    template <class Listener>
    using ListenerList = std::vector<ListenerEntry<Listener>>;

    void CacheOwnerBody();
    void StateChanged();

    LayerMask collisionMask_ = LayerMask::All();
    bool isStatic_ = false;
    bool isTrigger_ = true;
    Vector2 offset_;
    ListenerList<ILightCollisionEnterListener2D> enterListeners_;
    ListenerList<ILightCollisionStayListener2D> stayListeners_;
    ListenerList<ILightCollisionExitListener2D> exitListeners_;
    // Bound from outside, and the one in force.
    Ref<LightBody2D> explicitOwnerBody_, ownerBody_;
    TransformPose pose_;
};

class LightBoxCollider2D final : public LightCollider2D {
public:
    Vector2 Size() const { return box_.size; }
    void SetSize(Vector2 size);
    Vector2 WorldSize() const { return box_.worldSize; }
    Vector2 WorldAxisX() const { return box_.worldAxisX; }

    Vector2 WorldCenter() const override { return box_.worldCenter; }
    LightColliderShapeType ShapeType() const override { return LightColliderShapeType::Box; }
    void UpdateWorldShape(Vector2 position, Vector2 scale, float degrees) override;

protected:
    void WriteSnapshot(LightColliderSnapshot& snapshot) const override { box_.Write(snapshot, worldBounds_); }

private:
    BoxShape box_;
};

class LightCircleCollider2D final : public LightCollider2D {
public:
    float Radius() const { return circle_.radius; }
    void SetRadius(float radius);
    float WorldRadius() const { return circle_.worldRadius; }

    Vector2 WorldCenter() const override { return circle_.worldCenter; }
    LightColliderShapeType ShapeType() const override { return LightColliderShapeType::Circle; }
    void UpdateWorldShape(Vector2 position, Vector2 scale, float degrees) override;

protected:
    void WriteSnapshot(LightColliderSnapshot& snapshot) const override {
        circle_.Write(snapshot, worldBounds_);
    }

private:
    CircleShape circle_;
};

}  // namespace game
