/*
 * Moves the orb beside the princess, fires at the current target, and in combat creates phantoms
 * that fire on their own. In each frame the weapon hovers first, then ticks the phantom timer,
 * then aims, so a newly chosen side shows in the next frame's movement. Both the orb and its
 * phantoms shoot through SpawnBullet, but only the orb's own shots start its cooldown and play
 * feedback. A phantom keeps a reference to its weapon, copies the look of its sprite once, and
 * fades out when the weapon is gone or dismisses it.
 */
#include "player/orb_weapon.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/base/smoothing.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/entities/player_controller.h"
#include "presentation/audio/audio_manager.h"

#include <numbers>
#include <utility>

namespace game {

REGISTER_TYPE(OrbWeapon)
    .Base<WeaponBase>()
    .Field("sideDistance", &OrbWeapon::sideDistance)
    .Field("sideSwitchSmoothTime", &OrbWeapon::sideSwitchSmoothTime)
    .Field("hoverAmplitude", &OrbWeapon::hoverAmplitude)
    .Field("hoverFrequency", &OrbWeapon::hoverFrequency);
// Registered without fields, since a phantom gets its settings through Initialize.
REGISTER_TYPE(OrbProjectorPhantomController);

namespace {

// Compared with squared lengths, so it stands for a distance of 0.01.
constexpr float kNoDirection = 0.0001f;
// A target that is this close to straight above or below leaves the orb on its side.
constexpr float kSideDeadZone = 0.05f;
constexpr float kPhantomHoverAmplitude = 0.08f, kPhantomHoverFrequency = 1.5f;
// Wait after a phantom's failed shot, instead of a whole attack interval.
constexpr float kPhantomRetrySeconds = 0.1f;

// `turns` counts full cycles: with a frequency of 1.5, half a second makes 0.75 turns, the lowest
// point, so an amplitude of 0.08 gives -0.08.
float Bob(float amplitude, double turns) {
    return amplitude * exact::Sin(turns * 2 * std::numbers::pi);
}

}  // namespace

// The starting side comes from where the orb was placed: an x below -0.01 means left, anything
// else right. hover_ must hold the current local position before Hover(0), which then puts the orb
// at its full side distance without gliding there.
void OrbWeapon::OnAwake() {
    EnsurePlayerWeaponAutoTargetLayer();
    if (!bulletPrefab) bulletPrefab = Load<SceneObject>(OrbBulletResourcePath);
    baseLocalPosition_ = hover_ = Transform().LocalPosition();
    if (baseLocalPosition_.x < -0.01f) currentSide_ = -1;
    horizontalOffset_ = std::abs(sideDistance) * currentSide_;
    Hover(0);
}

void OrbWeapon::OnUpdate() {
    Hover(Clock().Delta());
    TickIntrinsicPhantom();
    if (autoFire) AimAndFire();
}

// The horizontal offset stays, but its speed is dropped, so that a later switch-on doesn't
// continue an old glide.
void OrbWeapon::OnDisable() {
    horizontalVelocity_ = 0;
    DismissPhantom();
    ClearManualLockedTarget();
}

void OrbWeapon::Hover(float seconds) {
    // A step of zero leaves offset and speed alone. Otherwise the offset glides to the other side,
    // from 0.7 to -0.7 for instance, and horizontalVelocity_ carries the speed from call to call.
    if (seconds > 0)
        horizontalOffset_ = SmoothDamp(horizontalOffset_, std::abs(sideDistance) * currentSide_,
                                       horizontalVelocity_, std::max(0.01f, sideSwitchSmoothTime), seconds);
    const float bob =
        hoverAmplitude > 0 && hoverFrequency > 0 ? Bob(hoverAmplitude, Clock().Time() * hoverFrequency) : 0;
    // By the difference: its picture also glides after the princess's body.
    const Vector3 hover{horizontalOffset_, baseLocalPosition_.y + bob, baseLocalPosition_.z};
    // Only the change since the last hover is added, so whatever else has shifted the local
    // position is kept. Setting the position to `hover` outright would wipe that out in every
    // frame.
    Transform().SetLocalPosition(Transform().LocalPosition() + hover - std::exchange(hover_, hover));
    Transform().SetLocalRotation({});
    pivot->SetLocalRotation({});
}

// ---- firing

void OrbWeapon::AimAndFire() {
    if (!IsInCombat()) return ClearManualLockedTarget();
    RefreshTarget();
    if (!IsValidAttackTarget(currentTarget_.Get())) return;
    const Vector3 target = currentTarget_->Transform().Position();
    // Measured from the princess and not from the orb, because the orb's own change of side would
    // otherwise alter the answer. A target 0.03 to her left keeps the old side, one 0.2 to her
    // left moves the orb there.
    if (const float across = target.x - GetSource()->Transform().Position().x;
        std::abs(across) > kSideDeadZone)
        currentSide_ = across > 0 ? 1 : -1;
    Attack(target - firePoint->Position());
}

void OrbWeapon::Attack(Vector3 direction) {
    if (!CanAttack() || !bulletPrefab || !firePoint) return;
    // A target right at the muzzle gives no usable direction; the shot then goes straight out to
    // the orb's side.
    lastShootDir_ = direction.XY().SquaredLength() > kNoDirection ? direction.XY().Normalized()
                                                                  : Vector2{currentSide_, 0};
    // A shot that fails to spawn costs no cooldown and plays no feedback, so the next frame may
    // try again.
    if (!SpawnBullet(firePoint->Position().XY(), lastShootDir_.XY(), currentTarget_.Get())) return;
    SetNextFireTime();
    OnAttackFeedback();
}

// Leaves cooldown and feedback to the caller, which lets phantoms shoot without delaying the orb.
bool OrbWeapon::SpawnBullet(Vector2 origin, Vector2 direction, SceneObject* target) {
    BulletInfo info = GetBulletInfo();
    BulletRuntimeSpawnOptions shot = MakeShot(info, direction);
    shot.SpawnPosition = origin;
    shot.TargetObject = target;
    return BulletRuntimeSpawnUtility::Spawn(shot);
}

BulletInfo OrbWeapon::GetBulletInfo() {
    BulletInfo info = WeaponBase::GetBulletInfo();
    info.sourceID = OrbWeaponId;
    info.sourceObj = GetSource();
    return info;
}

void OrbWeapon::OnAttackFeedback() {
    PlayWeaponAttackScaleFeedback();
    if (playerController_) playerController_->PlayAttackFeedback();
    Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Character_Char_MagicWand);
}

// ---- phantoms

void OrbWeapon::TickIntrinsicPhantom() {
    // Outside combat the timer is reset in every frame, so the first phantom comes a full 8
    // seconds into a combat.
    if (!IsInCombat()) return DismissPhantom();
    intrinsicPhantomTimer_ -= Clock().Delta();
    if (intrinsicPhantomTimer_ > 0) return;
    // Must come before the new phantom is stored, or it would fade out the new one. It also
    // restarts the 8 seconds; as a phantom lives for 4, about 4 seconds pass without one.
    DismissPhantom();
    SceneObject& phantom = CreateProjectorPhantom(IntrinsicPhantomDuration);
    phantom.SetName("OrbIntrinsicPhantom");
    intrinsicPhantom_ = phantom.Get<OrbProjectorPhantomController>();
}

// The wait for the next one begins anew.
void OrbWeapon::DismissPhantom() {
    intrinsicPhantomTimer_ = IntrinsicPhantomSpawnInterval;
    if (const auto phantom = std::exchange(intrinsicPhantom_, nullptr)) phantom->BeginFadeOut();
}

SceneObject& OrbWeapon::CreateProjectorPhantom(float duration) {
    SceneObject& phantom = World().Create("OrbProjectorPhantom");
    // The position has to be set before Initialize, which takes it as the anchor of the phantom's
    // hovering.
    phantom.Transform().SetPosition(Transform().Position());
    phantom.Add<OrbProjectorPhantomController>().Initialize(this, duration, PhantomTint);
    return phantom;
}

// Searches afresh around `origin`, with the weapon's range and layer, and ignores the orb's
// current target. False means that nothing was fired, and the phantom soon asks again.
bool OrbWeapon::TryFireFromPhantom(Vector2 origin) {
    const ScratchList<Ref<SceneObject>> candidates;
    GetTargetsInRange(*candidates, origin, range, targetLayer);
    std::erase_if(*candidates, [](const Ref<SceneObject>& one) { return !IsValidAttackTarget(one.Get()); });
    if (candidates->empty() || !bulletPrefab) return false;
    const auto offsetOf = [&](const Ref<SceneObject>& one) {
        return one->Transform().Position().XY() - origin;
    };
    const Ref<SceneObject> nearest =
        std::ranges::min(*candidates, {}, [&](const auto& one) { return offsetOf(one).SquaredLength(); });
    const Vector2 offset = offsetOf(nearest);
    return SpawnBullet(origin, offset.SquaredLength() > kNoDirection ? offset.Normalized() : Vector2{1, 0},
                       nearest.Get());
}

// Scales the colour's own alpha: a tint of 0.55 at half fade gives 0.275.
Color OrbProjectorPhantomController::ColorWithFade(Color color, float alpha) {
    color.a *= Clamp01(alpha);
    return color;
}

void OrbProjectorPhantomController::Initialize(OrbWeapon* source, float duration, const Color& tint) {
    sourceWeapon_ = source;
    phantomTint_ = tint;
    anchorPosition_ = Transform().Position().XY();
    remainingLifetime_ = std::max(0.1f, duration);
    // The first shot comes one whole interval after the phantom appears.
    attackTimer_ = source ? source->AttackInterval() : 0;
    // A random start within the cycle, so that the phantom doesn't bob in step with the orb.
    phaseOffset_ = Random::Shared().Unit();
    phantomRenderer_ = Object().GetOrAdd<SpriteRenderer>();
    phantomRenderer_->SetColor(ColorWithFade(tint, 0));
    const SpriteRenderer* orb = source ? source->Object().TryGetBelow<SpriteRenderer>() : nullptr;
    if (!orb) return;
    Object().SetLayer(orb->Object().Layer());
    Transform().SetLocalScale(orb->Transform().WorldScale());
    phantomRenderer_->SetSprite(orb->Sprite());
    phantomRenderer_->SetSharedMaterial(orb->SharedMaterial());
    phantomRenderer_->SetSortingLayer(orb->SortingLayer());
    // One below the orb, which is thus drawn over its phantom where both share a sorting layer.
    phantomRenderer_->SetSortingOrder(orb->SortingOrder() - 1);
}

// Can only shorten the life: 3 seconds left become 0.2, while 0.1 stays 0.1. Repeated calls are
// therefore harmless, and OnUpdate makes them once the weapon is gone.
void OrbProjectorPhantomController::BeginFadeOut() {
    fadingOut_ = true;
    remainingLifetime_ = std::min(remainingLifetime_, FadeDuration);
}

void OrbProjectorPhantomController::OnUpdate() {
    if (!sourceWeapon_) BeginFadeOut();
    const float seconds = Clock().Delta();
    elapsedLifetime_ += seconds;
    remainingLifetime_ -= seconds;
    if (remainingLifetime_ <= 0) return World().Destroy(Object());
    // The smaller of the two times drives both fades: alpha rises over the first 0.2 seconds and
    // falls over the last 0.2.
    phantomRenderer_->SetColor(
        ColorWithFade(phantomTint_, std::min(elapsedLifetime_, remainingLifetime_) / FadeDuration));
    // Also guards the use of sourceWeapon_ below, since a lost weapon has set fadingOut_ above. A
    // phantom whose time simply runs out never sets it and may fire to the end.
    if (fadingOut_) return;
    const Vector2 position =
        anchorPosition_ +
        Vector2{0, Bob(kPhantomHoverAmplitude, phaseOffset_ + Clock().Time() * kPhantomHoverFrequency)};
    Transform().SetPosition(position);
    attackTimer_ -= seconds;
    // Added rather than assigned, so the overshoot of a frame counts towards the next shot: -0.01
    // with an interval of 0.5 leaves 0.49.
    if (attackTimer_ <= 0)
        attackTimer_ += sourceWeapon_->TryFireFromPhantom(position) ? sourceWeapon_->AttackInterval()
                                                                    : kPhantomRetrySeconds;
}

}  // namespace game
