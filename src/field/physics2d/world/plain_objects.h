/*
 * Stands in for bodies and colliders with plain public fields, which a test sets and the physics
 * reads through the source interfaces. A collider takes its pose from the body store if it has a
 * body there, else from its own transform. The pose goes through SyncRuntimeState, which works out
 * the world shape and bounds, and CreateSnapshot then writes these down. A changed field therefore
 * shows in a snapshot only after those steps have run again.
 */
#pragma once

#include "field/physics2d/world/body_world.h"
#include "field/physics2d/world/collider_shape.h"
#include "field/physics2d/world/collider_source.h"

#include <functional>

namespace game {

// A body without a scene, for tests and benchmarks. Its pose stands for the transform.
class PlainBody final : public engine::Tracked, public BodySource {
public:
    LightColliderTransformData transform{{}, {1, 1}, 0};
    LightBodySettings settings;
    Vector2 initialVelocity;
    bool isEnabled = true;
    bool hasRuntimePose = false;

    bool IsActiveAndEnabled() const override { return isEnabled; }
    LightBodySettings ReadSettings() const override { return settings; }
    Vector2 ReadInitialLinearVelocity() const override { return initialVelocity; }
    LightColliderTransformData ReadTransform() const override { return transform; }
    void WriteTransformPosition(Vector2 position) override { transform.WorldPosition = position; }
    // The pose itself is dropped and only the fact is kept, so ReadTransform goes on giving the
    // field above.
    void SetRuntimePose(const LightColliderTransformData&) override { hasRuntimePose = true; }
    void ClearRuntimePose() override { hasRuntimePose = false; }
};

// A circle or box collider without a scene.
class PlainCollider final : public engine::Tracked, public ColliderSource {
public:
    LightColliderTransformData transform{{}, {1, 1}, 0};
    std::int32_t layer = 0;
    std::uint32_t mask = ~0u;
    bool isStatic = false;
    bool isTrigger = true;
    bool isEnabled = true;
    bool isBox = false;
    BoxShape box;
    CircleShape circle;
    // The store tells the body's pose; the body sits on the same object.
    const LightBodyRuntimeWorld* store = nullptr;
    // Not owned. Whoever sets it must set the store too, which is used without a check once there
    // is a body.
    const PlainBody* body = nullptr;
    std::function<void(LightContactPhase, const LightContactView&)> listener;

    std::int32_t ColliderId() const override { return InstanceId(); }
    bool IsActiveAndEnabled() const override { return isEnabled; }
    bool IsStatic() const override { return isStatic; }
    std::int32_t Layer() const override { return layer; }
    bool TryReadPose(LightColliderTransformData& pose) override {
        // False tells the caller that there is no pose to be had; pose is left as it was.
        if (!isEnabled) return false;
        // A body that the store doesn't know falls back to the collider's own transform.
        if (!body || !store->TryGetTransformData(body->RuntimeBodyIndex(), pose)) pose = transform;
        return true;
    }
    void SyncRuntimeState(const LightColliderTransformData& pose) override {
        bounds_ = isBox ? box.Update({}, pose.WorldPosition, pose.WorldScale, pose.WorldRotation)
                        : circle.Update({}, pose.WorldPosition, pose.WorldScale, pose.WorldRotation);
    }
    // Needs an earlier SyncRuntimeState: bounds_ and the shape's world values come from there, not
    // from the fields.
    LightColliderSnapshot CreateSnapshot() const override {
        LightColliderSnapshot snapshot;
        snapshot.InstanceId = InstanceId();
        if (body) {
            // One is added so that 0 can stand for no body: body 0 is written as 1.
            snapshot.BodyRuntimeIndexPlusOne = body->RuntimeBodyIndex() + 1;
            snapshot.BodyPosition = store->GetPosition(body->RuntimeBodyIndex());
        }
        snapshot.Layer = layer;
        // The cast keeps the bits, so a mask of all layers becomes −1 and still admits each of
        // them.
        snapshot.CollisionMask = static_cast<std::int32_t>(mask);
        snapshot.IsStatic = isStatic;
        snapshot.IsTrigger = isTrigger;
        if (isBox)
            box.Write(snapshot, bounds_);
        else
            circle.Write(snapshot, bounds_);
        return snapshot;
    }
    bool HasCollisionListeners() const override { return listener != nullptr; }
    // One listener gets all phases and must tell them apart by its argument.
    bool ListensTo(LightContactPhase) const override { return listener != nullptr; }
    void Dispatch(LightContactPhase phase, const LightContactView& contact) override {
        if (listener) listener(phase, contact);
    }

private:
    LightAABB bounds_;
};

}  // namespace game
