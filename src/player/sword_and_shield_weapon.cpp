/*
 * Slashes in a circle around the fire point whose radius depends on whether the slash goes up or
 * down, while a shield sways beside it. Attack stores direction_ and starts one of two effects;
 * OnUpdate polls slash_ and deals the damage when its moment comes, so direction_ has to hold
 * until then. Projectiles are tested against the same circle for as long as slash_ runs. Each
 * update also adds to the time that every touched item has been touched. The camp component shares
 * only the sway and needs no fight, target or weapon.
 */
#include "engine/animation/animator.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "player/bullet_interception.h"
#include "player/melee_weapon.h"
#include "presentation/audio/audio_manager.h"

namespace game {

// Slashes at everything near the princess, further below her than above, and cuts enemy projectiles down
// while it does. What she touches gains armor.
class SwordAndShieldWeapon final : public MeleeWeapon {
public:
    static constexpr std::int32_t TouchArmorPerSecond = 1;

    // The shield's; `pivot` is the sword's.
    Ref<engine::Transform> pivot2;
    // One of them plays and the other is sent to idle, depending on IsUpward.
    Ref<Animator> swordFXDown, swordFXUP;
    // A slash never damages these.
    std::vector<Ref<SceneObject>> UntriggeredGOs;
    float swordBreathAmplitude = 4, swordBreathFrequency = 1.2f;
    float shieldBreathAmplitude = 4, shieldBreathFrequency = 1.2f;
    float upperAttackRange = 1.5f, lowerAttackRange = 2;
    float damageTimePercent = 0.3f;

    void OnUpdate() override {
        // Has to run exactly once in each update, since it adds the frame's time. It depends on
        // neither fight nor slash.
        GrantTouchArmor();
        // A slash that a long frame has skipped over still lands.
        const SwingWatch::Moment moment = slash_.Poll(Clock().Time());
        // Comes before the next Attack, which would replace direction_ and with it the radius of
        // the slash that is landing.
        if (moment == SwingWatch::Moment::Lands || moment == SwingWatch::Moment::EndsEarly) DealDamage();
        if (autoFire) {
            if (TakeSearchTurn()) FindTarget();
            // The search goes on outside a fight, but the slash waits for one.
            if (IsInCombat() && IsValidAttackTarget(currentTarget_.Get()))
                Attack((currentTarget_->Transform().Position() - pivot->Position()).Normalized());
        }
        const bool isIdle = !slash_.IsRunning() && AreEffectsAtRest();
        ShowPivot(isIdle);
        const double now = Clock().Time();
        // The sword sways only at rest, the shield during a slash as well. Both start from the
        // rotation stored in OnAwake, so the sway doesn't build up.
        if (isIdle)
            pivot->SetRotation(swordBaseRotation_ *
                               WeaponSway(swordBreathAmplitude, swordBreathFrequency, now));
        if (pivot2)
            pivot2->SetRotation(shieldBaseRotation_ *
                                WeaponSway(shieldBreathAmplitude, shieldBreathFrequency, now));
    }

    // The animation has moved on since the update. Where it has just ended, a picture would show no sword.
    void OnLateUpdate() override {
        if (AreEffectsAtRest()) ShowPivot(true);
    }

    void OnDisable() override {
        MeleeWeapon::OnDisable();
        // A touch begun before the weapon was disabled doesn't count on afterwards; its part of a
        // second is lost.
        touches_.clear();
        // A slash that hasn't landed yet is dropped.
        slash_.Stop();
    }

    void Attack(Vector3 direction) override {
        if (!CanAttack() || slash_.IsRunning()) return;
        SetNextFireTime();
        if (swordFXDown && swordFXUP) {
            ShowPivot(false);
            // Must be set before IsUpward is asked, because that reads direction_ to choose the
            // effect here and the radius later.
            direction_ = direction.XY();
            (IsUpward() ? swordFXDown : swordFXUP)->Play(kIdleState);
            slash_.Begin(*(IsUpward() ? swordFXUP : swordFXDown), kSlashState, damageTimePercent);
        }
        OnAttackFeedback();
    }

    bool ShouldProcess(float /*deltaTime*/) override {
        return IsActiveAndEnabled() && slash_.IsRunning() && firePoint && IsInCombat();
    }

    bool ShouldRecycle(BulletRuntime& bullet) override {
        using Interception = PrincessEnemyBulletInterceptionUtility;
        // The same circle as in DealDamage, so a downward slash also stops projectiles farther
        // out.
        return firePoint && Interception::IsEnemyRuntimeProjectile(&bullet) &&
               Interception::CrossesCircle(bullet, firePoint->Position().XY(), SlashRadius());
    }

private:
    static constexpr std::string_view kSlashState = "SwordFX", kIdleState = "Empty";
    static constexpr float kClipSeconds = 2.0f / 3;

    // How long an item has been touched without a break, less the full seconds already paid for.
    // It stays below 1.
    struct Touch {
        Ref<FieldItem> item;
        float seconds = 0;
    };

    // A missing effect counts as resting, so it doesn't keep the sword hidden.
    static bool IsAtRest(const Ref<Animator>& effect) {
        return !effect || effect->CurrentState().IsName(kIdleState);
    }
    bool AreEffectsAtRest() const { return IsAtRest(swordFXDown) && IsAtRest(swordFXUP); }
    // A level slash counts as upward and gets the upper range.
    bool IsUpward() const { return direction_.y >= 0; }
    float SlashRadius() const { return IsUpward() ? upperAttackRange : lowerAttackRange; }

    void OnAwake() override {
        targetLayer = GetPlayerWeaponDamageTargetMask();
        // A child of this name takes precedence over a transform that was assigned. It has to be
        // settled before the shield's rotation is read below.
        if (SceneObject* shield = Object().FindPath("Pivot2")) pivot2 = shield->Transform();
        swordBaseRotation_ = pivot->Rotation();
        if (pivot2) shieldBaseRotation_ = pivot2->Rotation();
        // Fits the clip to the interval: a fireRate of 1 second plays it at two thirds of its
        // speed, a third of a second at double speed. An interval of 0 leaves the speed as it is.
        for (const Ref<Animator>& effect : {swordFXDown, swordFXUP})
            if (effect && fireRate > 0) effect->speed = kClipSeconds / fireRate;
    }

    void OnAttackFeedback() override {
        if (playerController_) playerController_->PlayAttackFeedback();
        Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Character_Char_Sword);
    }

    void FindTarget() {
        currentTarget_ = nullptr;
        const Vector2 origin = pivot->Position().XY();
        float nearestSquared = std::numeric_limits<float>::max();
        const ScratchList<Ref<SceneObject>> candidates;
        // Each pass looks through a whole circle but keeps only its own half, split at the pivot's
        // height. An enemy 1.8 above is out of the first circle, and the second pass, which does
        // find it, rejects it for being above. One 1.8 below is accepted.
        for (const bool isUpper : {true, false}) {
            GetTargetsInRange(*candidates, firePoint->Position().XY(),
                              std::max(0.0f, isUpper ? upperAttackRange : lowerAttackRange), targetLayer);
            for (const Ref<SceneObject>& candidate : candidates) {
                const Vector2 delta = candidate->Transform().Position().XY() - origin;
                if ((delta.y >= 0) != isUpper || delta.SquaredLength() >= nearestSquared ||
                    !IsValidAttackTarget(candidate.Get()))
                    continue;
                // Carried over from the upper pass to the lower one, so the nearest of both halves
                // wins. At equal distance the first one found stays.
                nearestSquared = delta.SquaredLength();
                currentTarget_ = candidate;
            }
        }
        hasFindTarget_ = static_cast<bool>(currentTarget_);
    }

    // Skills that change an attack are asked once for each target.
    void DealDamage() {
        std::vector<Ref<SceneObject>> targets;
        // The whole circle is hit, not just the half that the slash points to: an upward slash
        // also meets an enemy 1 below.
        GetTargetsInRange(targets, firePoint->Position().XY(), SlashRadius(), targetLayer);
        for (const Ref<SceneObject>& target : targets) {
            // Entries can become empty when an earlier strike removes their object.
            if (!target || std::ranges::count(UntriggeredGOs, target) > 0) continue;
            const Vector2 toTarget = (target->Transform().Position() - Transform().Position()).XY();
            // Without a direction the hit points from the weapon to the target, so each target
            // gets its own.
            const Vector2 direction = (direction_ == Vector2::Zero() ? toTarget : direction_).Normalized();
            Strike(*target, MakeHit(GetBulletInfo(), "T_SwordAndShield", direction));
        }
    }

    // Only full seconds of one touch count.
    void GrantTouchArmor() {
        const ScratchList<Ref<FieldItem>> touched;
        GetTouchedItems(*touched);
        // An item let go is forgotten, so touching it again starts from 0.
        std::erase_if(touches_,
                      [&](const Touch& touch) { return std::ranges::count(*touched, touch.item) == 0; });
        for (const Ref<FieldItem>& item : touched) {
            auto touch = std::ranges::find(touches_, item, &Touch::item);
            // The insertion may move the list's storage, so its own result is used and not the
            // iterator from the search.
            if (touch == touches_.end()) touch = touches_.insert(touch, {item});
            const float seconds = touch->seconds + Clock().Delta();
            // Keeps the remainder for the next frame: 0.9 + 0.2 = 1.1 gives one point of armor and
            // leaves 0.1. A long frame of 2.3 seconds after 0.9 gives three and leaves 0.2.
            touch->seconds = seconds - std::floor(seconds);
            // The item is tested before every point, in case adding armor has removed it.
            for (auto full = static_cast<int>(seconds); full > 0 && item; --full)
                item->AddArmor(TouchArmorPerSecond);
        }
    }

    std::vector<Touch> touches_;
    Quaternion swordBaseRotation_, shieldBaseRotation_;
    Vector2 direction_;
    SwingWatch slash_;
};

// Sword and shield in the camp, where they only sway.
class SwordAndShieldCamp final : public Component {
public:
    Ref<engine::Transform> pivot, pivot2;
    float swordBreathAmplitude = 4, swordBreathFrequency = 1.2f;
    float shieldBreathAmplitude = 4, shieldBreathFrequency = 1.2f;

    // The only place where the resting rotations are read, so both pivots should be assigned by
    // then.
    void OnCreate() override {
        if (pivot) swordBaseRotation_ = pivot->Rotation();
        if (pivot2) shieldBaseRotation_ = pivot2->Rotation();
    }

    void OnUpdate() override {
        const double now = Clock().Time();
        // Either part may be missing; the other sways without it.
        if (pivot)
            pivot->SetRotation(swordBaseRotation_ *
                               WeaponSway(swordBreathAmplitude, swordBreathFrequency, now));
        if (pivot2)
            pivot2->SetRotation(shieldBaseRotation_ *
                                WeaponSway(shieldBreathAmplitude, shieldBreathFrequency, now));
    }

private:
    Quaternion swordBaseRotation_, shieldBaseRotation_;
};

REGISTER_TYPE(SwordAndShieldWeapon)
    .Base<WeaponBase>()
    .Field("pivot2", &SwordAndShieldWeapon::pivot2)
    .Field("swordFXDown", &SwordAndShieldWeapon::swordFXDown)
    .Field("swordFXUP", &SwordAndShieldWeapon::swordFXUP)
    .Field("UntriggeredGOs", &SwordAndShieldWeapon::UntriggeredGOs)
    .Field("swordBreathAmplitude", &SwordAndShieldWeapon::swordBreathAmplitude)
    .Field("swordBreathFrequency", &SwordAndShieldWeapon::swordBreathFrequency)
    .Field("shieldBreathAmplitude", &SwordAndShieldWeapon::shieldBreathAmplitude)
    .Field("shieldBreathFrequency", &SwordAndShieldWeapon::shieldBreathFrequency)
    .Field("upperAttackRange", &SwordAndShieldWeapon::upperAttackRange)
    .Field("lowerAttackRange", &SwordAndShieldWeapon::lowerAttackRange)
    .Field("damageTimePercent", &SwordAndShieldWeapon::damageTimePercent);
// An empty list spares nobody, and without a second pivot there is simply no shield to sway.
MAY_STAY_EMPTY(SwordAndShieldWeapon, "UntriggeredGOs", "pivot2");
REGISTER_TYPE(SwordAndShieldCamp)
    .Field("pivot", &SwordAndShieldCamp::pivot)
    .Field("pivot2", &SwordAndShieldCamp::pivot2)
    .Field("swordBreathAmplitude", &SwordAndShieldCamp::swordBreathAmplitude)
    .Field("swordBreathFrequency", &SwordAndShieldCamp::swordBreathFrequency)
    .Field("shieldBreathAmplitude", &SwordAndShieldCamp::shieldBreathAmplitude)
    .Field("shieldBreathFrequency", &SwordAndShieldCamp::shieldBreathFrequency);

}  // namespace game
