/*
 * Turns a gun towards the mouse or the nearest unit and spawns its bullets. OnUpdate picks one of
 * two modes, and both end in TurnToward and FireWhenReady, which share the pivot, the firing point
 * and one cooldown. The automatic mode searches only at intervals and keeps its target in between.
 * Skills and camp food alter a shot just before it is spawned.
 */
#include "camp/camp_food_run_effect_controller.h"
#include "catalog/black_board/game_black_board.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/shoot_bulletable.h"
#include "field/entities/unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "skills/skill_event_manager.h"

namespace game {

// A plain gun that stands apart from the weapons: it follows the mouse and fires while the button is held, or
// aims and fires by itself.
class PlayerGun final : public Component, public IShootBulletable {
public:
    // Both are required: without either, OnUpdate does nothing. Bullets start at firePoint, and
    // the gun turns about pivot.
    Ref<engine::Transform> pivot, firePoint;
    Ref<SceneObject> bulletPrefab;
    // Seconds between two shots.
    float fireRate = 0.2f;
    float bulletSpeed = 10;
    std::int32_t bulletDamage = 10;
    // Share of the remaining angle turned per second: 10 at a frame of 0.02 seconds turns a fifth
    // of it.
    float rotationSpeed = 10;
    bool isFacingRight = true;

    bool autoFireEnabled = false;
    // Around the gun's own transform, not around pivot.
    float detectionRadius = 8;
    float targetSearchInterval = 0.2f;
    LayerMask targetLayer;
    // Wait before the first shot at a target that follows a search without result.
    float autoFireStartDelay = 0.3f;

    void OnUpdate() override {
        if (!pivot || !firePoint) return;
        if (autoFireEnabled)
            AutoAimAndFire();
        else
            FollowMouse();
    }

    void ToggleAutoFire() {
        currentTarget_ = nullptr;
        autoFireEnabled = !autoFireEnabled;
    }

    // Unlike the toggle, switching on what is already on keeps the current target.
    void SetAutoFire(bool isOn) {
        autoFireEnabled = isOn;
        if (!isOn) currentTarget_ = nullptr;
    }

    // The plain values of the gun; FireWhenReady applies the skills' change of damage to its own
    // copy.
    BulletInfo GetBulletInfo() override {
        BulletInfo info;
        info.damage = bulletDamage;
        info.speed = bulletSpeed;
        info.sourceID = GameBlackBoard::PLAYER_ID;
        info.standPoint = UnitStandPoint::Player;
        return info;
    }

    SceneObject* GetSource() const override { return &Object(); }

private:
    void FollowMouse() {
        // Without a main camera the gun keeps its angle and still fires towards the last known
        // point.
        if (const Camera* camera = World().Module<Cameras>().Main()) {
            mouseWorldPos_ = camera->ScreenToWorld(GameplayInputGate::PointerScreenPosition()).XY();
            TurnToward(mouseWorldPos_);
        }
        if (GameplayInputGate::PrimaryPointerHeld())
            FireWhenReady(mouseWorldPos_);
        else if (GameplayInputGate::PrimaryPointerUpThisFrame())
            nextFireTime_ = 0;
    }

    void AutoAimAndFire() {
        if (Clock().Time() >= nextSearchTime_) {
            nextSearchTime_ = Clock().Time() + targetSearchInterval;
            currentTarget_ = FindNearestTarget();
            // Only an empty search rearms the start delay. Going straight from one target to
            // another costs no new wait.
            if (!currentTarget_) hasFindTarget_ = false;
        }
        if (!currentTarget_) return;
        // On the first sighting the cooldown is moved ahead: a target found at 5.0 seconds is
        // first shot at at 5.3.
        if (!std::exchange(hasFindTarget_, true)) nextFireTime_ = Clock().Time() + autoFireStartDelay;
        TurnToward(currentTarget_->Transform().Position().XY());
        // Along the barrel, which may not have turned all the way yet.
        FireWhenReady(firePoint->Position().XY());
    }

    // Null when nothing fits or there is no physics system. Of two units equally near, the one
    // listed first wins.
    SceneObject* FindNearestTarget() const {
        const Vector2 here = Transform().Position().XY();
        const ScratchList<Ref<LightCollider2D>> colliders;
        if (LightPhysicsSystem* physics = LightPhysicsSystem::Instance())
            physics->Queries().OverlapCircle(here, detectionRadius, targetLayer, *colliders);
        SceneObject* nearest = nullptr;
        float nearestSquared = std::numeric_limits<float>::max();
        for (const Ref<LightCollider2D>& collider : colliders) {
            // IUnit is an interface, so a cast to Component is needed to reach the scene object; a
            // null stays null through the cast.
            const auto* unit = dynamic_cast<Component*>(collider->Object().TryGetAbove<IUnit>());
            if (!unit || !unit->Object().IsActive() || DetectTargetCompBase::IsGhosted(&unit->Object()))
                continue;
            // The body's position stands for the whole unit; a collider without a body is measured
            // by its own centre.
            const Vector2 position =
                collider->OwnerBody() ? collider->OwnerBody()->Position() : collider->WorldCenter();
            if ((position - here).SquaredLength() >= nearestSquared) continue;
            nearestSquared = (position - here).SquaredLength();
            nearest = &unit->Object();
        }
        return nearest;
    }

    void TurnToward(Vector2 point) {
        const Vector2 direction = point - pivot->Position().XY();
        const float degrees = exact::Atan2(direction.y, direction.x) * kRadiansToDegrees;
        // The clamp keeps a long frame from turning past the goal, as the slerp itself has no
        // limit.
        pivot->SetRotation(SlerpUnclamped(pivot->Rotation(), Quaternion::FromZ(degrees),
                                          Clamp01(rotationSpeed * Clock().Delta())));
        // Judged by the wanted angle, not the one reached so far. At 120 degrees the gun points
        // left, and the flipped y scale keeps its picture from standing upside down. The scale is
        // written only when the side changes, and replaces any other y scale with 1 or -1.
        if (const bool facesRight = std::abs(degrees) < 90;
            std::exchange(isFacingRight, facesRight) != facesRight)
            pivot->SetLocalScale({pivot->LocalScale().x, facesRight ? 1.0f : -1.0f, pivot->LocalScale().z});
    }

    void FireWhenReady(Vector2 toward) {
        if (Clock().Time() < nextFireTime_) return;
        // The cooldown starts before the prefab check and the spawn, so a shot that comes to
        // nothing still uses it up.
        nextFireTime_ = Clock().Time() + fireRate;
        if (!bulletPrefab) return;
        PlayerController* player = Object().TryGetAbove<PlayerController>();
        BulletInfo info = GetBulletInfo();
        info.damage = SkillEventManager::ModifyValue(ESkillTriggerType::OnPlayerAttacked, info.damage);
        const BulletEffectPtr food[] = {CampFoodRunEffectController::GetPlayerAttackRuntimeEffect(player)};
        BulletRuntimeSpawnOptions shot;
        shot.BulletObjectTemplate = bulletPrefab.Get();
        // The options hold a pointer to `info`, which must therefore live until Spawn has
        // returned.
        shot.BulletInfo = &info;
        shot.SourceObject = &Object();
        shot.SpawnPosition = firePoint->Position();
        // From the pivot, not the muzzle: given the muzzle's own position, as in automatic mode,
        // this is the direction of the barrel.
        shot.Direction = (toward - pivot->Position().XY()).Normalized();
        if (food[0]) shot.ExtraRuntimeEffects = food;
        if (BulletRuntimeSpawnUtility::Spawn(shot) && player) player->PlayAttackFeedback();
    }

    Ref<SceneObject> currentTarget_;
    Vector2 mouseWorldPos_;
    // In clock seconds; 0 means ready at once. Both modes share nextFireTime_.
    double nextFireTime_ = 0, nextSearchTime_ = 0;
    bool hasFindTarget_ = false;
};

REGISTER_TYPE(PlayerGun)
    .Operation("ToggleAutoFire", &PlayerGun::ToggleAutoFire)
    .Operation("SetAutoFire", &PlayerGun::SetAutoFire)
    .Field("pivot", &PlayerGun::pivot)
    .Field("firePoint", &PlayerGun::firePoint)
    .Field("bulletPrefab", &PlayerGun::bulletPrefab)
    .Field("fireRate", &PlayerGun::fireRate)
    .Field("bulletSpeed", &PlayerGun::bulletSpeed)
    .Field("bulletDamage", &PlayerGun::bulletDamage)
    .Field("rotationSpeed", &PlayerGun::rotationSpeed)
    .Field("isFacingRight", &PlayerGun::isFacingRight)
    .Field("autoFireEnabled", &PlayerGun::autoFireEnabled)
    .Field("detectionRadius", &PlayerGun::detectionRadius)
    .Field("targetSearchInterval", &PlayerGun::targetSearchInterval)
    .Field("targetLayer", &PlayerGun::targetLayer)
    .Field("autoFireStartDelay", &PlayerGun::autoFireStartDelay);

}  // namespace game
