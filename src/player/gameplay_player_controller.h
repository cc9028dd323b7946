#pragma once

#include "field/bullets/bullet_world_ports.h"
#include "field/entities/player_controller.h"

namespace game {

class AirwallController;
class LightBody2D;
class LightCircleCollider2D;
class PlayerTouchTrigger;

// The princess in a run. Her body is one of the light physics, like those of enemies and units, and she is a
// shield: an enemy bullet that crosses her is gone before it can hit anything.
class GameplayPlayerController final : public PlayerController, public IBulletRuntimePreCollisionProcessor {
public:
    // Her picture and weapon glide after her body; over a longer way than the limit they jump.
    bool smoothVisuals = true;
    float visualSmoothSharpness = 80;
    float visualSnapDistance = 1.5f;

    // The enabled ones.
    static const std::vector<Ref<GameplayPlayerController>>& ActiveGameplayPlayers();

    void OnEnable() override;
    void OnFixedUpdate() override;
    void OnLateUpdate() override;
    void OnDisable() override;

    LightBody2D* LightBody() const { return lightBody_.Get(); }
    float BodyMass() const override;
    void SetBodyMass(float mass) override;
    void SetBodyPosition(Vector2 position) override;
    void GetTouchedObjects(std::vector<Ref<SceneObject>>& results) override;

    bool ShouldProcess(float deltaTime) override;
    bool ShouldRecycle(BulletRuntime& bullet) override;
    // Each is put where the body is by now; null for one that takes no part.
    LightCircleCollider2D* TryGetEnemyBulletInterceptionRootCollider();
    LightCircleCollider2D* TryGetEnemyBulletInterceptionTriggerCollider();

protected:
    void CacheMovementComponents() override;
    void ConfigureMovementBody() override;
    float ReadTouchColliderRadius() const override;
    Vector2 GetTouchOffset() const override;
    Vector2 GetBodyPosition() const override;
    Vector2 GetBodyLinearVelocity() const override;
    void SetBodyLinearVelocity(Vector2 velocity) override;
    bool CanUseMouseMovement() const override;
    bool IsPointerOverMouseMovementBlocker() const override;
    Camera* ResolveMouseMovementCamera() const override;
    void SetDashEnemyPassThrough(bool isEnabled) override;

private:
    void SetCollidesWith(int layer, bool collides);
    void ClimbOutWhenShutIn();
    void SlowDownBeforeUnits();
    void StepOutFromUnderUnits();
    void ApplyVisualOffset(Vector2 offset);
    void ResetVisualSmoothing();

    Ref<LightBody2D> lightBody_;
    Ref<LightCircleCollider2D> lightCollider_;
    Ref<PlayerTouchTrigger> touchTrigger_;
    Ref<AirwallController> walls_;
    // The parts that are shifted now, all by the same offset.
    std::vector<Ref<engine::Transform>> shiftedVisuals_;
    Vector2 visualOffset_;
    std::optional<Vector2> smoothedVisualPosition_;
    // How long her middle has been inside a unit.
    float buriedSeconds_ = 0;
    // Set while she dashes through enemies: whether she collided with them before.
    std::optional<bool> collidedWithEnemies_;
    // Where, and for how long, she has been steered without getting anywhere.
    Vector2 strainPlace_;
    float strainSeconds_ = 0;
};

}  // namespace game
