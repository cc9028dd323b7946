/*
 * Swings a box-shaped blow at the nearest enemy during a fight, and between blows lets the shovel
 * sway at rest. Attack fixes attackDirection_ and starts the effect; FollowSwing waits for the
 * moment in the animation and then deals the damage, so that one direction serves the box, the
 * hits and the knockback alike. Without an effect to follow, the damage falls within Attack
 * itself. The guard against projectiles runs apart from the swing: ShouldProcess fills in the two
 * guard centers that ShouldRecycle then measures from.
 */
#include "engine/animation/animator.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "field/bullets/bullet_runtime.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/player_controller.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "field/physics2d/light_physics_queries.h"
#include "player/bullet_interception.h"
#include "player/melee_weapon.h"
#include "presentation/audio/audio_manager.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

// Hits everything in a box toward its target, and now and then digs open the chunk below the princess. Enemy
// projectiles that come close to her or to the shovel are knocked away.
class ShovelWeapon final : public MeleeWeapon {
public:
    static constexpr std::string_view ShovelDamageSourceId = "T_Shovel";

    // The first stands in for either of the others.
    Ref<Animator> shovelFX, shovelFXRight, shovelFXLeft;
    // The idle name is both played to end a swing and compared to tell whether the effects rest.
    // It has to name a real state of each animator, or the pivot stays hidden.
    std::string attackStateName = "ShovelFX", idleStateName = "Empty";
    float damageTimePercent = 0.3f;
    // In seconds at normal speed. OnAwake fits it to the attack interval.
    float attackClipLength = 0.67f;
    // Along the swing, and across it.
    Vector2 attackBoxSize{2.8f, 1.8f};
    // From the fire point to the middle of the box. With 1.1 and a length of 2.8 the box runs from
    // 0.3 behind the fire point to 2.5 ahead of it.
    float attackBoxForwardOffset = 1.1f;
    // A share of 1, rolled once for each attack that starts, whether or not it hits: 0.02 is one
    // attack in fifty on average.
    float openChunkChance = 0.02f;
    float shovelBreathAmplitude = 4, shovelBreathFrequency = 1.2f;
    // Left open they are the princess and the fire point.
    Ref<engine::Transform> bodyGuardCenter, weaponGuardCenter;
    float bodyGuardRadius = 0.45f, weaponGuardRadius = 0.55f;
    bool onlyGuardDuringCombat = true;
    bool playDeflectParticle = true;
    std::string deflectParticleId = "OnTowerHit";

    // It takes no orders.
    void SetTarget(SceneObject* /*target*/) override { ClearManualLockedTarget(); }
    bool CanManuallyLockTarget(SceneObject* /*target*/) const override { return false; }

    void OnUpdate() override {
        // A swing that the end of the fight overtakes hits nobody.
        if (!IsInCombat() && swing_.IsRunning()) ResetAttackState();
        // Comes before AimAndSwing, so that a swing ending in this frame no longer blocks the next
        // one.
        FollowSwing();
        if (autoFire) AimAndSwing();
        // Asked after aiming, so that a swing begun just now already hides the shovel in this
        // frame.
        const bool isIdle = !swing_.IsRunning() && AreEffectsAtRest();
        ShowPivot(isIdle);
        if (!isIdle) return;
        // Both are set from the rest values and not from the present ones, so the sway doesn't add
        // up and no turn or flip from aiming remains.
        pivot->SetLocalScale(restScale_);
        pivot->SetLocalRotation(restRotation_ *
                                WeaponSway(shovelBreathAmplitude, shovelBreathFrequency, Clock().Time()));
    }

    // The animation has moved on since the update. Where it has just ended, a picture would show no shovel.
    void OnLateUpdate() override {
        if (AreEffectsAtRest()) ShowPivot(true);
    }

    // Stopping the swing drops a blow that is still due, so it can't land after the weapon is
    // enabled again.
    void OnDisable() override {
        MeleeWeapon::OnDisable();
        ClearManualLockedTarget();
        ResetAttackState();
        ShowPivot(true);
    }

    void Attack(Vector3 aim) override {
        if (!CanAttack() || swing_.IsRunning()) return;
        attackDirection_ = ResolveShotDirection(aim);
        lastShootDir_ = attackDirection_;
        // From here on the attack counts as made, even if its box turns out to hold nobody.
        SetNextFireTime();
        if (Random::Shared().Unit() < openChunkChance)
            if (auto* chunks = World().FindFirst<UnlockChunkManager>())
                chunks->TryOpenChunkBelowWorldPosition(GetSource()->Transform().Position(), true);
        // Straight up or down has an x of 0 and takes the right-hand effect. A missing side falls
        // back to shovelFX, and if that is missing too, the blow lands at once.
        const Ref<Animator>& sided = attackDirection_.x < 0 ? shovelFXLeft : shovelFXRight;
        if (const Ref<Animator>& effect = sided ? sided : shovelFX) {
            // Has to precede Begin, because it stops swing_. It also sends the other side's effect
            // back to idle.
            ResetAttackState();
            ShowPivot(false);
            effect->Transform().SetLocalAngle(DegreesOf(attackDirection_));
            swing_.Begin(*effect, attackStateName, damageTimePercent);
        } else {
            DealDamage();
        }
        OnAttackFeedback();
    }

    BulletInfo GetBulletInfo() override {
        BulletInfo info = WeaponBase::GetBulletInfo();
        info.sourceID = ShovelDamageSourceId;
        info.sourceObj = GetSource();
        return info;
    }

    bool ShouldProcess(float /*deltaTime*/) override {
        if (!IsActiveAndEnabled() || (onlyGuardDuringCombat && !IsInCombat())) return false;
        // Both centers are looked up once and then kept. A weapon that is its own source has no
        // separate body to guard, so that center stays empty.
        if (!bodyGuardCenter && GetSource() != &Object()) bodyGuardCenter = GetSource()->Transform();
        if (!weaponGuardCenter) weaponGuardCenter = firePoint;
        return bodyGuardCenter || weaponGuardCenter;
    }

    bool ShouldRecycle(BulletRuntime& bullet) override {
        using Interception = PrincessEnemyBulletInterceptionUtility;
        if (!Interception::IsEnemyRuntimeProjectile(&bullet)) return false;
        const Vector2 center = Interception::CollisionCenterAt(bullet, bullet.Motion.Position);
        // The princess is measured from her touch center, anything else from its position. The
        // bullet's inner radius widens the guard: 0.45 with a bullet of 0.1 reaches to 0.55, edge
        // included. A negative guard radius counts as 0.
        const auto guards = [&](const Ref<engine::Transform>& guard, float radius) {
            if (!guard) return false;
            const bool isPlayer = playerController_ && guard == &playerController_->Transform();
            return Distance(isPlayer ? playerController_->TouchCenter() : guard->Position().XY(), center) <=
                   std::max(0.0f, radius) + Interception::ResolveInnerBulletRadius(bullet);
        };
        // Where both centers are the same transform, the body's radius alone decides: at the
        // defaults a bullet whose edge is 0.5 away passes, although 0.55 would have caught it.
        if (!guards(bodyGuardCenter, bodyGuardRadius) &&
            !(weaponGuardCenter != bodyGuardCenter && guards(weaponGuardCenter, weaponGuardRadius)))
            return false;
        if (playDeflectParticle) deflect_.Play(bullet, center, deflectParticleId, Clock().Frame());
        return true;
    }

private:
    std::array<Ref<Animator>, 3> Effects() const { return {shovelFX, shovelFXRight, shovelFXLeft}; }
    // Empty entries count as resting, so a shovel without effects is shown all the time.
    bool AreEffectsAtRest() const {
        return std::ranges::all_of(Effects(), [&](const Ref<Animator>& effect) {
            return !effect || effect->CurrentState().IsName(idleStateName);
        });
    }
    Vector2 Origin() const { return firePoint->Position().XY(); }
    static float DegreesOf(Vector2 direction) {
        return exact::Atan2(direction.y, direction.x) * kRadiansToDegrees;
    }
    // A circle that holds the box whichever way it points: the offset plus half the diagonal. At
    // the defaults that is 1.1 + 3.33 / 2, about 2.76. MeetsBox then does the exact test.
    float Reach() const { return std::max(0.0f, attackBoxForwardOffset) + attackBoxSize.Length() / 2; }

    void OnAwake() override {
        restRotation_ = pivot->LocalRotation();
        restScale_ = pivot->LocalScale();
        targetLayer = GetPlayerWeaponDamageTargetMask();
        // Makes one clip last one interval: 0.67 seconds at a fireRate of 0.335 play at double
        // speed. It is worked out once, so a later change of fireRate doesn't reach the effects
        // from here.
        for (const Ref<Animator>& effect : Effects())
            if (effect) effect->speed = fireRate > 0 ? attackClipLength / fireRate : 1;
    }

    void OnAttackFeedback() override {
        if (playerController_) playerController_->PlayAttackFeedback();
        Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Character_Char_Shovel);
    }

    // The direction must have length 1, since it is multiplied by the offset. Search and damage
    // share this test, so a target is chosen by the same box that later hits it.
    bool MeetsBox(LightCollider2D& collider, Vector2 direction) const {
        return LightCollisionUtility::OverlapBox(Origin() + direction * attackBoxForwardOffset, attackBoxSize,
                                                 DegreesOf(direction), &collider);
    }

    void AimAndSwing() {
        if (!IsInCombat()) return ClearManualLockedTarget();
        if (TakeSearchTurn())
            FindNearestInReach(Origin(), Reach(), [&](LightCollider2D& collider, Vector2 direction) {
                return MeetsBox(collider, direction);
            });
        // Between two searches the target is an old one and may have become invalid meanwhile.
        if (!IsValidAttackTarget(currentTarget_.Get())) return;
        const Vector2 aim = currentTarget_->Transform().Position().XY() - Origin();
        // The pivot follows the target even while a swing runs. attackDirection_ doesn't, because
        // Attack turns the call away before setting it.
        TurnPivotToward(aim);
        Attack(aim);
    }

    void FollowSwing() {
        using enum SwingWatch::Moment;
        const SwingWatch::Moment moment = swing_.Poll(Clock().Time());
        // EndsEarly stands in both lines: the swing is over but its blow is still owed, so it is
        // dealt before the reset.
        if (moment == Lands || moment == EndsEarly) DealDamage();
        if (moment == Ends || moment == EndsEarly) ResetAttackState();
    }

    void ResetAttackState() {
        swing_.Stop();
        for (const Ref<Animator>& effect : Effects()) {
            if (!effect || !effect->IsActiveAndEnabled()) continue;
            effect->Play(idleStateName);
            // Applies the idle state right away, so that AreEffectsAtRest doesn't have to wait for
            // the animator's next step.
            effect->EvaluateNow();
        }
    }

    void DealDamage() {
        const auto targets = CollectTargets(Origin(), Reach(), [&](LightCollider2D& collider) {
            return MeetsBox(collider, attackDirection_);
        });
        const BulletInfo info = GetBulletInfo();
        // The target is tested again after Strike, since the hit may have removed it. One that
        // Strike refuses isn't pushed either.
        for (const Ref<SceneObject>& target : targets)
            if (target &&
                Strike(*target, MakeAimedHit(info, ShovelDamageSourceId, attackDirection_, *target)) &&
                target)
                KnockBack(target->TryGetAbove<EnemyBase>(), info.strenth);
    }

    void KnockBack(EnemyBase* enemy, float strength) const {
        // A target that is no enemy, or an enemy without a movement controller, takes the damage
        // but isn't moved.
        EnemyMovementController* movement = enemy ? enemy->MovementController() : nullptr;
        if (strength != 0 && movement && !movement->IsKnockbackImmune())
            movement->ApplyKnockback(attackDirection_,
                                     NewMetaSkillRuntime::ModifyKnockbackStrength(enemy, strength));
    }

    Quaternion restRotation_;
    Vector3 restScale_;
    Vector2 attackDirection_{1, 0};
    SwingWatch swing_;
    DeflectEffect deflect_;
};

REGISTER_TYPE(ShovelWeapon)
    .Base<WeaponBase>()
    .Field("shovelFX", &ShovelWeapon::shovelFX)
    .Field("shovelFXRight", &ShovelWeapon::shovelFXRight)
    .Field("shovelFXLeft", &ShovelWeapon::shovelFXLeft)
    .Field("attackStateName", &ShovelWeapon::attackStateName)
    .Field("idleStateName", &ShovelWeapon::idleStateName)
    .Field("damageTimePercent", &ShovelWeapon::damageTimePercent)
    .Field("attackClipLength", &ShovelWeapon::attackClipLength)
    .Field("attackBoxSize", &ShovelWeapon::attackBoxSize)
    .Field("attackBoxForwardOffset", &ShovelWeapon::attackBoxForwardOffset)
    .Field("openChunkChance", &ShovelWeapon::openChunkChance)
    .Field("shovelBreathAmplitude", &ShovelWeapon::shovelBreathAmplitude)
    .Field("shovelBreathFrequency", &ShovelWeapon::shovelBreathFrequency)
    .Field("bodyGuardCenter", &ShovelWeapon::bodyGuardCenter)
    .Field("weaponGuardCenter", &ShovelWeapon::weaponGuardCenter)
    .Field("bodyGuardRadius", &ShovelWeapon::bodyGuardRadius)
    .Field("weaponGuardRadius", &ShovelWeapon::weaponGuardRadius)
    .Field("onlyGuardDuringCombat", &ShovelWeapon::onlyGuardDuringCombat)
    .Field("playDeflectParticle", &ShovelWeapon::playDeflectParticle)
    .Field("deflectParticleId", &ShovelWeapon::deflectParticleId);
// The code copes with each of these: ShouldProcess looks up the centers, and Attack does without
// shovelFX.
MAY_STAY_EMPTY(ShovelWeapon, "bodyGuardCenter", "shovelFX", "weaponGuardCenter");

}  // namespace game
