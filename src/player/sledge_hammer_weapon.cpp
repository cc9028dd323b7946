/*
 * Strikes an ellipse ahead of the princess in a chain of swings, and removes enemy projectiles
 * that cross it meanwhile. OnUpdate starts the first swing; from then on the routine Swing shows
 * the frames, deals the damage on one of them, and aims and starts the following swings itself
 * until the fight ends or no target is found. isAttacking_ ties the two together: while it is set,
 * the update neither aims nor sways, and projectiles are tested. Search, damage and projectiles
 * all measure through ToUnitCircle. Apart from all this, each update passes a weight bonus on to
 * the items touched now.
 */
#include "engine/audio/sound_system.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/weight/weight_manager.h"
#include "player/bullet_interception.h"
#include "player/melee_weapon.h"
#include "presentation/audio/audio_manager.h"

namespace game {

// Smashes everything in an ellipse in front of the princess, enemy projectiles included, and swings again as
// long as something is there. What she touches meanwhile is heavier.
class SledgeHammerWeapon final : public MeleeWeapon {
public:
    static constexpr float TouchWeightBonus = 20;

    Ref<SpriteRenderer> attackEffectRenderer;
    std::vector<Ref<Sprite>> attackFrames;
    // Shown at each blow, as large as the ellipse and where it lies.
    Ref<SceneObject> blow;
    // For a record that gives none.
    float defaultAttackInterval = 0.75f, defaultDamage = 20, defaultAttackRange = 2;
    // The ellipse is as wide as the range, and this share of it high.
    float attackVerticalRangeScale = 0.65f;
    // Moves the ellipse's center along the aim; the ellipse itself isn't turned. Aiming right with
    // a range of 2, it runs from 1.3 behind the pivot to 2.7 ahead of it.
    float attackForwardOffset = 0.7f;
    float attackEffectForwardOffset = 0.35f;
    // A share of the frames, not a percentage.
    float damageFramePercent = 0.4f;
    float hammerBreathAmplitude = 4, hammerBreathFrequency = 1.2f;

    void OnUpdate() override {
        // Stands before the branches, because touching counts during a swing and outside a fight
        // too, and the swing returns early.
        RefreshTouchWeight();
        if (!IsInCombat()) {
            StopSwing();
        } else if (isAttacking_) {
            // The routine has the pivot, the aim and the target to itself until it ends.
            return;
        } else {
            if (TakeSearchTurn()) FindTarget();
            if (IsValidAttackTarget(currentTarget_.Get())) {
                const Vector3 aim = ResolveStableAimDirection(currentTarget_.Get());
                Aim(aim);
                Attack(aim);
            }
        }
        // Asked again, because Attack may have begun a swing just above.
        if (!isAttacking_)
            pivot->SetLocalRotation(restRotation_ *
                                    WeaponSway(hammerBreathAmplitude, hammerBreathFrequency, Clock().Time()));
    }

    void OnDisable() override {
        MeleeWeapon::OnDisable();
        // An empty list takes the bonus back from every item that has it. Otherwise it would
        // outlast the weapon's use.
        SetWeightedItems({});
        StopSwing();
    }

    void Attack(Vector3 direction) override {
        if (!CanAttack() || isAttacking_) return;
        Aim(direction);
        SetNextFireTime();
        // Set before the routine starts. Without frames Swing has nothing to wait for and may
        // reach ResetSwing at once, and setting the flag afterwards would leave it on for good.
        isAttacking_ = true;
        ShowPivot(false);
        swing_ = StartRoutine(Swing());
        OnAttackFeedback();
    }

    bool ShouldProcess(float /*deltaTime*/) override {
        // Projectiles are stopped during the whole swing, not just on the frame that deals the
        // damage.
        return IsActiveAndEnabled() && isAttacking_ && IsInCombat();
    }

    // The bullet's way is tested in the space where the ellipse is the unit circle.
    bool ShouldRecycle(BulletRuntime& bullet) override {
        using Interception = PrincessEnemyBulletInterceptionUtility;
        if (!Interception::IsEnemyRuntimeProjectile(&bullet)) return false;
        const float radius = Interception::ResolveRuntimeBulletRadius(&bullet);
        // The bullet's radius is added to both half-axes, so that its center can be treated as a
        // point: 2 by 1.3 becomes 2.1 by 1.4 for a radius of 0.1.
        const auto scaled = [&](Vector2 position) {
            return ToUnitCircle(Interception::CollisionCenterAt(bullet, position), attackDirection_, radius);
        };
        // Tests the whole way since the last position. A bullet that jumps from one side of the
        // ellipse to the other in a single step has both ends outside, yet its way passes within 1
        // of the middle.
        return Interception::ClosestPointOnSegment({}, scaled(bullet.Motion.PrevPosition),
                                                   scaled(bullet.Motion.Position))
                   .SquaredLength() <= 1;
    }

private:
    // The first keeps ToUnitCircle from dividing by zero, the second keeps a swing of many frames
    // from waiting no time at all.
    static constexpr float kSmallestRadius = 0.01f, kShortestFrameSeconds = 0.01f;
    static constexpr std::int32_t kSliceSortingOrder = 12;

    void OnAwake() override {
        // The instance's number keeps two hammers apart, so that one doesn't take away the other's
        // bonus. Setting and removing must use the same key.
        touchWeightSourceKey_ = Format("Weapon_SledgeHammer_{0}", InstanceId());
        targetLayer = GetPlayerWeaponDamageTargetMask();
        if (fireRate <= 0) fireRate = defaultAttackInterval;
        if (damage < 1) damage = RoundToInt(defaultDamage);
        if (range <= 0) range = defaultAttackRange;
        // Needs the final range, so it follows the defaults. It is the farthest that the ellipse
        // reaches from the pivot in any direction, 2 + 0.7 = 2.7, and serves as the coarse circle
        // for the search.
        detectionRadius = range + attackForwardOffset;
        if (!attackEffectRenderer) MakeSliceRenderer();
        restRotation_ = pivot->LocalRotation();
        isFacingRight_ = pivot->LocalScale().x >= 0;
        ShowSlice(nullptr);
    }

    void OnAttackFeedback() override {
        PlayWeaponAttackScaleFeedback();
        if (playerController_) playerController_->PlayAttackFeedback();
        Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Character_Char_Hammer);
    }

    void MakeSliceRenderer() {
        // Looked up before the slice is made, since that is a child with a renderer of its own and
        // could be found instead. Without a hammer sprite the slice keeps its default layer and
        // material.
        const SpriteRenderer* hammer = Object().TryGetBelow<SpriteRenderer>();
        SceneObject& slice = World().Create("HammerSliceEffect", &Object());
        slice.SetLayer(Object().Layer());
        slice.Transform().SetLocalPosition({attackEffectForwardOffset, 0, -0.1f});
        attackEffectRenderer = slice.Add<SpriteRenderer>();
        attackEffectRenderer->SetSortingOrder(kSliceSortingOrder);
        if (!hammer) return;
        attackEffectRenderer->SetSortingLayer(hammer->SortingLayer());
        attackEffectRenderer->SetSharedMaterial(hammer->SharedMaterial());
    }

    // An empty frame hides the slice.
    void ShowSlice(const Ref<Sprite>& frame) {
        if (!attackEffectRenderer) return;
        attackEffectRenderer->SetEnabled(static_cast<bool>(frame));
        attackEffectRenderer->SetSprite(frame);
    }

    void ShowBlow() {
        if (!blow) return;
        // Switched off first, so that a blow still showing from the last swing is activated anew
        // at its new place. Its own depth is kept.
        blow->SetActive(false);
        const Vector2 center = Origin() + attackDirection_ * attackForwardOffset;
        blow->Transform().SetPosition({center, blow->Transform().Position().z});
        blow->Transform().SetLocalScale({range, Height(), 1});
        blow->SetActive(true);
    }

    // ---- the ellipse

    Vector2 Origin() const { return pivot->Position().XY(); }
    // The limits keep the height from exceeding the range, so a circle of radius `range` around
    // the center holds the whole ellipse. DealDamage relies on that.
    float Height() const { return range * std::clamp(attackVerticalRangeScale, 0.1f, 1.0f); }

    // Puts a point into the space where the ellipse, grown by `growth` on each half-axis, is the
    // unit circle. With the pivot at 0, a range of 2 and the aim to the right, the point (2.7, 0)
    // becomes (1, 0), which is just on the edge and still counts.
    Vector2 ToUnitCircle(Vector2 point, Vector2 direction, float growth) const {
        const Vector2 offset = point - (Origin() + direction * attackForwardOffset);
        return {offset.x / std::max(kSmallestRadius, range + growth),
                offset.y / std::max(kSmallestRadius, Height() + growth)};
    }

    bool MeetsEllipse(const LightCollider2D& collider, Vector2 direction) const {
        if (const auto* circle = dynamic_cast<const LightCircleCollider2D*>(&collider))
            return ToUnitCircle(circle->WorldCenter(), direction, std::max(0.0f, circle->WorldRadius()))
                       .SquaredLength() <= 1;
        // Any other shape counts as its upright bounds. The point of them nearest to the center
        // decides: with the center at (0.7, 0) and bounds that begin at x = 2.5 on the same
        // height, 1.8 / 2 = 0.9 is a hit. Bounds that contain the center give 0.
        const Vector2 center = Origin() + direction * attackForwardOffset;
        const Vector2 least = collider.WorldBounds().Min(), most = collider.WorldBounds().Max();
        return ToUnitCircle({Clamp(center.x, least.x, most.x), Clamp(center.y, least.y, most.y)}, direction,
                            0)
                   .SquaredLength() <= 1;
    }

    void FindTarget() {
        FindNearestInReach(Origin(), detectionRadius, [&](LightCollider2D& collider, Vector2 direction) {
            return MeetsEllipse(collider, direction);
        });
    }

    // ---- swinging

    void Aim(Vector3 aim) {
        attackDirection_ = ResolveShotDirection(aim);
        lastShootDir_ = attackDirection_;
        isFacingRight_ = ShouldFaceRightWithDeadZone(aim);
        const float side = isFacingRight_ ? 1 : -1;
        Vector3 scale = pivot->LocalScale();
        // The sign is removed before the side is applied, so that aiming left twice doesn't turn
        // the hammer back to the right. The slice's place below works the same way.
        scale.x = std::abs(scale.x) * side;
        pivot->SetLocalScale(scale);
        if (!attackEffectRenderer) return;
        attackEffectRenderer->SetFlipX(!isFacingRight_);
        Vector3 place = attackEffectRenderer->Transform().LocalPosition();
        place.x = std::abs(place.x) * side;
        attackEffectRenderer->Transform().SetLocalPosition(place);
    }

    Routine Swing() {
        // Counted once for the whole chain, so attackFrames must not shrink while the routine
        // runs.
        const auto count = static_cast<std::int32_t>(attackEffectRenderer ? attackFrames.size() : 0);
        // Without pictures there is a single blow at once and no chain; the next one comes through
        // OnUpdate.
        if (count == 0) DealDamage();
        while (count > 0) {
            // Six frames give 0.4 * 6 = 2.4, so the blow lands on index 2, the third picture. The
            // clamp keeps a share of 1 on the last picture; index 6 would never come up.
            const std::int32_t damageFrame =
                std::clamp(RoundToInt(damageFramePercent * static_cast<float>(count)), 0, count - 1);
            // The frames share the interval: 0.75 seconds over six are 0.125 each. A hundred would
            // get 0.0075, are raised to 0.01, and so stretch the swing to a full second.
            const double start = Clock().Time(),
                         frameSeconds = std::max(fireRate / static_cast<float>(count), kShortestFrameSeconds);
            for (std::int32_t frame = 0; frame < count; ++frame) {
                ShowSlice(attackFrames[static_cast<std::size_t>(frame)]);
                if (frame == damageFrame) DealDamage();
                // Measured from the start, so that the waits' roundings don't add up.
                co_await Delay(start + frameSeconds * (frame + 1) - Clock().Time());
            }
            if (!PrepareNextSwing()) break;
        }
        // Reached only when the chain ends by itself. A routine that is stopped from outside
        // doesn't get here, which is why StopSwing resets too.
        ResetSwing();
    }

    bool PrepareNextSwing() {
        if (!IsActiveAndEnabled() || !IsInCombat()) return false;
        FindTarget();
        if (!currentTarget_) return false;
        Aim(ResolveStableAimDirection(currentTarget_.Get()));
        // CanAttack isn't asked, since the frames have already filled the interval. The time is
        // still set, so that after the chain OnUpdate waits from its last swing on.
        SetNextFireTime();
        OnAttackFeedback();
        return true;
    }

    void DealDamage() {
        ShowBlow();
        static const SoundEventId thud = SoundEventId::OfPath("event:/Fight/HammerBlow");
        // Heard at every blow, even one that meets nobody.
        SoundSystem::Shared().PlayOnce(thud);
        const auto targets = CollectTargets(
            Origin() + attackDirection_ * attackForwardOffset, range,
            [&](LightCollider2D& collider) { return MeetsEllipse(collider, attackDirection_); });
        const BulletInfo info = GetBulletInfo();
        // An entry can have become empty through an earlier strike of the same blow.
        for (const Ref<SceneObject>& target : targets)
            if (target) Strike(*target, MakeAimedHit(info, "SledgeHammer", attackDirection_, *target));
    }

    void StopSwing() {
        swing_.Stop();
        // Runs in every update outside a fight, so it resets only what was really swinging.
        if (isAttacking_) ResetSwing();
    }

    void ResetSwing() {
        isAttacking_ = false;
        ShowSlice(nullptr);
        ShowPivot(true);
    }

    // ---- touching

    void RefreshTouchWeight() {
        const ScratchList<Ref<FieldItem>> touched;
        GetTouchedItems(*touched);
        SetWeightedItems(*touched);
    }

    void SetWeightedItems(std::span<const Ref<FieldItem>> items) {
        // Compares the order as well. As long as the list stays the same, the weight manager isn't
        // called.
        if (std::ranges::equal(items, weightedItems_)) return;
        // The new list is stored first, and the loop goes over the old one. Going from A and B to
        // B and C, A loses the bonus, and B and C are set; B isn't removed in between.
        for (const Ref<FieldItem>& item : std::exchange(weightedItems_, {items.begin(), items.end()}))
            if (item && std::ranges::count(items, item) == 0)
                WeightManager::RemoveBonusWeightContribution(&item->Object(), touchWeightSourceKey_);
        for (const Ref<FieldItem>& item : items)
            if (item)
                WeightManager::SetBonusWeightContribution(&item->Object(), touchWeightSourceKey_,
                                                          TouchWeightBonus);
    }

    std::string touchWeightSourceKey_;
    std::vector<Ref<FieldItem>> weightedItems_;
    Quaternion restRotation_;
    Vector2 attackDirection_{1, 0};
    RoutineHandle swing_;
    bool isAttacking_ = false;
};

REGISTER_TYPE(SledgeHammerWeapon)
    .Base<WeaponBase>()
    .Field("attackEffectRenderer", &SledgeHammerWeapon::attackEffectRenderer)
    .Field("attackFrames", &SledgeHammerWeapon::attackFrames)
    .Field("blow", &SledgeHammerWeapon::blow)
    .Field("defaultAttackInterval", &SledgeHammerWeapon::defaultAttackInterval)
    .Field("defaultDamage", &SledgeHammerWeapon::defaultDamage)
    .Field("defaultAttackRange", &SledgeHammerWeapon::defaultAttackRange)
    .Field("attackVerticalRangeScale", &SledgeHammerWeapon::attackVerticalRangeScale)
    .Field("attackForwardOffset", &SledgeHammerWeapon::attackForwardOffset)
    .Field("attackEffectForwardOffset", &SledgeHammerWeapon::attackEffectForwardOffset)
    .Field("damageFramePercent", &SledgeHammerWeapon::damageFramePercent)
    .Field("hammerBreathAmplitude", &SledgeHammerWeapon::hammerBreathAmplitude)
    .Field("hammerBreathFrequency", &SledgeHammerWeapon::hammerBreathFrequency);

}  // namespace game
