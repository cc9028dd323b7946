#pragma once

#include "engine/render/draw_shift.h"
#include "field/physics2d/transform_pose.h"
#include "field/physics2d/world/body_world.h"

#include <span>
#include <vector>

namespace game {

class LightCollider2D;
class LightCompositeCollider2D;

enum class LightForceMode { Force = 0, Impulse = 1 };

// Lets the light physics world move its object: it has a speed, is slowed by drag, and is pushed out of what
// it touches. It never turns. A Dynamic body moves its transform; a Kinematic or Static one follows it, and
// only pushes others. What hangs on it is drawn between its last two steps, which come less often than
// pictures.
//
// It needs exactly one collider, simple or composite; without an own choice it takes the one beside it.
class LightBody2D final : public engine::DrawShift, public BodySource {
public:
    static constexpr float MinMass = 0.0001f;

    // ---- settings
    LightBodyType BodyType() const { return bodyType_; }
    void SetBodyType(LightBodyType type);
    float Mass() const { return mass_; }
    void SetMass(float mass);
    // Per second.
    float LinearDrag() const { return linearDrag_; }
    void SetLinearDrag(float drag);
    // The gap that is kept to others.
    float SkinWidth() const { return skinWidth_; }
    void SetSkinWidth(float width);

    LightCollider2D* AttachedCollider() const { return collider_.Get(); }
    void SetAttachedCollider(LightCollider2D* collider);
    LightCompositeCollider2D* AttachedCompositeCollider() const { return composite_.Get(); }
    void SetAttachedCompositeCollider(LightCompositeCollider2D* composite);

    // ---- motion
    Vector2 LinearVelocity() const;
    void SetLinearVelocity(Vector2 velocity);
    // Kept and returned; nothing turns.
    float AngularVelocity() const { return angularVelocity_; }
    void SetAngularVelocity(float velocity) { angularVelocity_ = velocity; }
    Vector2 Position() const;
    // Teleports; the speed stays. Moving the transform by hand does the same with the next step.
    void SetPosition(Vector2 position);
    void MovePosition(Vector2 position) { SetPosition(position); }
    // A Force acts for one fixed step, an Impulse at once. Only Dynamic bodies feel them.
    void AddForce(Vector2 force, LightForceMode mode = LightForceMode::Force);

    // Where it is seen by now: less than a step behind its place.
    Vector2 SeenPosition() const { return Position() + WayToLastStep(); }
    // The same for any object, whether or not a body moves it.
    static Vector3 SeenPosition(const SceneObject& object);
    // Off while somebody else places the pictures that hang on it.
    bool carriesPictures = true;
    // In which its pictures appear when it enters the field; 0 = at once.
    float fadeInSeconds = 0;
    float Opacity() const override;
    Vector2 Shift() const override { return carriesPictures ? WayToLastStep() : Vector2{}; }

    bool IsStaticBody() const { return bodyType_ == LightBodyType::Static; }
    bool IsKinematicBody() const { return bodyType_ == LightBodyType::Kinematic; }
    bool IsImmovableBody() const { return bodyType_ != LightBodyType::Dynamic; }
    float InverseMass() const;

    // Where the body is by now; its transform follows at the end of a step. False when it has no pose of its
    // own yet.
    bool TryGetRuntimeTransformData(LightColliderTransformData& pose) const;
    // Takes over a pose that others gave the transform; true when it is a new one.
    bool SyncRuntimePoseFromTransformIfChanged();
    void RefreshAttachedShapes();

    // ---- all bodies
    // Enabled ones, in order of enabling.
    static std::span<LightBody2D* const> ActiveBodyList() { return activeBodies_; }
    static bool IsSimulationActive() { return runtimeWorld_ && runtimeWorld_->IsSimulating(); }
    static void BindRuntimeWorld(LightBodyRuntimeWorld& world);
    static void UnbindRuntimeWorld(const LightBodyRuntimeWorld& world);
    static void EnsureRegisteredBodies();

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

    // ---- for the body world
    bool IsActiveAndEnabled() const override { return Component::IsActiveAndEnabled(); }
    LightBodySettings ReadSettings() const override {
        return {bodyType_, linearDrag_, InverseMass(), skinWidth_};
    }
    Vector2 ReadInitialLinearVelocity() const override { return velocity_; }
    LightColliderTransformData ReadTransform() const override { return transformPose_.Read(Transform()); }
    void WriteTransformPosition(Vector2 position) override;
    void SetRuntimePose(const LightColliderTransformData& pose) override;
    void ClearRuntimePose() override { hasRuntimePose_ = false; }

private:
    bool IsInWorld() const { return runtimeWorld_ && runtimeWorld_->ContainsBody(this); }
    void BindOwnShape();
    bool HasValidBinding();
    void ClearOwnerBinding();
    void ApplyToShape();
    void SettingsChanged();
    // From its place back to where the picture is by now, between the last two steps.
    Vector2 WayToLastStep() const;

    // The list and the world hold no body that isn't enabled, and a body leaves both before it ends.
    static std::vector<LightBody2D*> activeBodies_;
    static inline LightBodyRuntimeWorld* runtimeWorld_ = nullptr;

    Ref<LightCollider2D> collider_;
    Ref<LightCompositeCollider2D> composite_;
    LightBodyType bodyType_ = LightBodyType::Dynamic;
    float mass_ = 1;
    float linearDrag_ = 1;
    float skinWidth_ = 0.001f;
    // The last one read or written: with it the body enters a world.
    mutable Vector2 velocity_;
    float angularVelocity_ = 0;
    LightColliderTransformData runtimePose_;
    bool hasRuntimePose_ = false;
    bool isRegistered_ = false;
    mutable TransformPose transformPose_;
    // From its place back to the one before, and the number of the fixed step that moved it so.
    Vector2 stepBack_;
    std::int64_t movingStep_ = -1;
    double enabledAt_ = 0;
};

}  // namespace game
