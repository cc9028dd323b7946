#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/layers.h"
#include "engine/scene/routine.h"

#include <functional>
#include <optional>
#include <vector>

namespace engine {
class Animator;
class Body;
class Camera;
class CircleCollider;
class FeedbackPlayer;
class SpriteRenderer;
}  // namespace engine

namespace game {

class CampFoodService;
class GhostTrail;
class LightCollider2D;
class ProjectileStatusService;
class VirtualJoystick;

// The princess: she walks by keys, stick or held pointer, dashes, and touches what is around her. This class
// moves a rigid body, as in the camp; GameplayPlayerController moves a body of the combat's light physics.
class PlayerController : public Component {
public:
    static constexpr int kOrder = -20;
    // Tells the straight distance from the start to the end of the dash.
    using DashCompleted = std::function<void(float distance)>;
    using DashMoved = std::function<void(Vector2 from, Vector2 to)>;

    bool isMainPlayer = true;
    // Tiles a second.
    float moveSpeed = 5;
    float accelerationTime = 0.1f;
    float decelerationTime = 0.1f;
    // Input shorter than this counts as none.
    float movementThreshold = 0.1f;
    bool mouseMovementEnabled = true;
    float mouseMoveStopDistance = 0.12f;
    // Seconds between the after-images of a dash.
    float ghostInterval = 0.1f;
    Ref<FeedbackPlayer> attackFeedback;
    Ref<FeedbackPlayer> blowFeedback;
    Ref<VirtualJoystick> virtualJoystick;
    Ref<engine::Transform> visualCenterTransform;

    Event<bool> OnMovementStateChanged;
    Event<float> OnDashCompleted;
    Event<float> OnTouchRadiusChanged;

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnFixedUpdate() override;
    void OnDisable() override;

    // ---- the main player

    // Null when there is none.
    static PlayerController* MainPlayer();
    bool IsMainPlayer() const { return isMainPlayer; }
    void SetMainPlayerState(bool isMain);
    // A controller that is created between these two is a mere copy, and never the main player.
    static void PushMainPlayerRegistrationSuppressed();
    static void PopMainPlayerRegistrationSuppressed();

    // ---- where she is and where she goes

    Vector2 BodyPosition() const { return GetBodyPosition(); }
    float BodyRadius() const { return ReadTouchColliderRadius(); }
    // The point at which others aim.
    engine::Transform* VisualCenterTransform() const;
    Vector3 VisualCenterPosition() const;
    Vector2 TouchCenter() const;
    Vector2 GetMoveInput() const { return moveInput_; }
    Vector2 GetCurrentOrLastMoveDirection() const;
    void TeleportTo(Vector2 position) { SetBodyPosition(position); }
    virtual void SetBodyPosition(Vector2 position);
    virtual float BodyMass() const;
    virtual void SetBodyMass(float mass);
    float MoveSpeed() const { return moveSpeed; }
    // The speed of the last fixed step, after skills and wind.
    float EffectiveMoveSpeed() const { return effectiveMoveSpeed_; }
    float AccelerationTime() const { return accelerationTime; }
    float DecelerationTime() const { return decelerationTime; }
    float GhostInterval() const { return ghostInterval; }
    float MovementThreshold() const { return movementThreshold; }

    // ---- holding her

    void SetMovementEnabled(bool isEnabled);
    virtual void StopMovement();
    // A root holds her for a time, but only in combat. `source` is known by its address, and may be null.
    void ApplyMovementRoot(float duration, const void* source);
    void RemoveMovementRoot(const void* source);
    bool HasMovementRoot(const void* source) const;
    bool IsMovementRooted() const;

    // ---- dashing, in the direction in which she last walked

    void Dash(float dashSpeed, float dashDuration, DashCompleted onCompleted = {}, DashMoved onMoved = {},
              bool passThroughEnemies = false);
    void DashDistance(float dashDistance, float dashDuration, DashCompleted onCompleted = {},
                      DashMoved onMoved = {}, bool passThroughEnemies = false);
    bool IsDashing() const { return isDashing_; }

    // ---- touching

    float TouchRadius() const { return touchRadius_; }
    void SetTouchRadius(float radius);
    void SetTouchRadiusImmediate(float radius) { SetTouchRadius(radius); }
    // A call during an expansion adds its duration to the time that is left.
    void ExpandTouchRadius(float radius, float duration);
    // The units within a radius; a negative one stands for the touch radius.
    std::vector<Ref<SceneObject>> GetSurroundingObjects(float radius, LayerMask layers = LayerMask::All());
    void GetSurroundingObjects(std::vector<Ref<SceneObject>>& results, float radius,
                               LayerMask layers = LayerMask::All());
    virtual void GetTouchedObjects(std::vector<Ref<SceneObject>>& results);

    void PlayAttackFeedback();
    void PlayBlowFeedback();

    // ---- services of the combat session; null outside it

    CampFoodService* CampFood() const { return campFood_; }
    void BindCampFood(CampFoodService* service) { campFood_ = service; }
    void UnbindCampFood(const CampFoodService* service);
    ProjectileStatusService* ProjectileStatuses() const { return projectileStatuses_; }
    void BindProjectileStatuses(ProjectileStatusService* service) { projectileStatuses_ = service; }
    void UnbindProjectileStatuses(const ProjectileStatusService* service);

protected:
    virtual void CacheMovementComponents();
    virtual void ConfigureMovementBody();
    virtual float ReadTouchColliderRadius() const;
    virtual Vector2 GetTouchOffset() const;
    virtual Vector2 GetBodyPosition() const;
    virtual Vector2 GetBodyLinearVelocity() const;
    virtual void SetBodyLinearVelocity(Vector2 velocity);
    virtual bool CanUseMouseMovement() const;
    virtual bool IsPointerOverMouseMovementBlocker() const;
    virtual Camera* ResolveMouseMovementCamera() const;
    virtual void SetDashEnemyPassThrough(bool /*isEnabled*/) {}

private:
    struct MovementRoot {
        const void* source;
        double until;
    };

    void GetMovementInput();
    void WalkTowardPointer();
    void EndPointerWalk();
    std::optional<Vector2> TryPointerWorldPosition();
    void UpdateAnimationState();
    void ReportDistanceFromBasement();
    bool CanMove() const { return isMovementEnabled_ && !IsMovementRooted(); }
    Routine RunDash(float dashSpeed, float dashDuration, DashCompleted onCompleted, DashMoved onMoved,
                    bool passThroughEnemies);
    Routine RunTouchRadiusExpiry();
    static SceneObject* ResolveSurroundingObject(LightCollider2D& collider);

    Ref<Body> body_;
    Ref<CircleCollider> circle_;
    Ref<Animator> animator_;
    Ref<SpriteRenderer> spriteRenderer_;
    Ref<GhostTrail> ghostTrail_;
    Ref<Camera> movementCamera_;
    Ref<engine::Transform> basementTransform_;
    CampFoodService* campFood_ = nullptr;
    ProjectileStatusService* projectileStatuses_ = nullptr;

    Vector2 moveInput_;
    Vector2 lastMoveInput_;
    Vector2 currentVelocity_;
    // Where the held pointer leads her; none while she doesn't follow it.
    std::optional<Vector2> mouseMoveTarget_;
    std::vector<MovementRoot> movementRoots_;
    // Counts the roots, so that a dash notices one even outside combat.
    std::uint32_t movementRootVersion_ = 0;
    float effectiveMoveSpeed_ = 0;
    float touchRadius_ = 0.4f;
    float defaultTouchRadius_ = 0.4f;
    double expandTouchRadiusEndTime_ = 0;
    RoutineHandle touchRadiusExpiry_;
    bool isMoving_ = false;
    bool isMovementEnabled_ = true;
    bool isDashing_ = false;
};

}  // namespace game
