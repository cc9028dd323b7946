/*
 * Moves and colours the weapon below an enemy's body. Bind records the weapon's rest pose and
 * colours; after that the setters only note what is wanted, or start a timer or tween, and
 * OnLateUpdate turns it into a picture. Each frame builds the pose anew from the rest pose plus
 * the progress of bob, lift, cast and aim, so offsets never pile up. The punch is apart from this:
 * it scales the body root, and the weapon moves along with it. StopAllEffects brings everything
 * but the angry tint back to rest.
 */
#include "field/enemies/presentation/enemy_weapon_view.h"

#include "engine/base/exact_math.h"
#include "engine/registry/register.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/presentation/enemy_body_view.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EnemyWeaponView)
    .Field("aimAtTarget", &EnemyWeaponView::aimAtTarget)
    .Field("aimAngleOffset", &EnemyWeaponView::aimAngleOffset)
    .Field("limitVisualAimAngle", &EnemyWeaponView::limitVisualAimAngle)
    .Field("visualAimAngleLimit", &EnemyWeaponView::visualAimAngleLimit)
    .Field("mirrorWeaponAnchorPositionOnFlip", &EnemyWeaponView::mirrorWeaponAnchorPositionOnFlip)
    .Field("useAttackPunch", &EnemyWeaponView::useAttackPunch)
    .Field("useAttackLift", &EnemyWeaponView::useAttackLift)
    .Field("attackLiftLocalOffset", &EnemyWeaponView::attackLiftLocalOffset)
    .Field("attackLiftAngle", &EnemyWeaponView::attackLiftAngle)
    .Field("attackLiftUpDuration", &EnemyWeaponView::attackLiftUpDuration)
    .Field("attackLiftDownDuration", &EnemyWeaponView::attackLiftDownDuration)
    .Field("empoweredGlowColor", &EnemyWeaponView::empoweredGlowColor)
    .Field("empoweredGlowIntensity", &EnemyWeaponView::empoweredGlowIntensity)
    .Field("empoweredGlowWidth", &EnemyWeaponView::empoweredGlowWidth)
    .Field("empoweredGlowFadeInDuration", &EnemyWeaponView::empoweredGlowFadeInDuration)
    .Field("empoweredGlowFadeOutDuration", &EnemyWeaponView::empoweredGlowFadeOutDuration)
    .Field("empoweredGlowPulseSpeed", &EnemyWeaponView::empoweredGlowPulseSpeed)
    .Field("empoweredGlowPulseAmount", &EnemyWeaponView::empoweredGlowPulseAmount)
    .Field("empoweredGlowAlphaThreshold", &EnemyWeaponView::empoweredGlowAlphaThreshold)
    .Field("useSummonCastPose", &EnemyWeaponView::useSummonCastPose)
    .Field("summonCastLocalOffset", &EnemyWeaponView::summonCastLocalOffset)
    .Field("summonCastRaiseDuration", &EnemyWeaponView::summonCastRaiseDuration)
    .Field("summonCastLowerDuration", &EnemyWeaponView::summonCastLowerDuration)
    .Field("useMoveBob", &EnemyWeaponView::useMoveBob)
    .Field("moveBobAmplitude", &EnemyWeaponView::moveBobAmplitude);

namespace {

// The vibrato counts half waves, so 6 of them make three full swings in 0.4 seconds.
constexpr float kPunchSeconds = 0.4f, kPunchRatio = 0.2f;
constexpr float kPunchVibrato = 6;
constexpr float kBlinkIntervalAtIgnition = 0.16f, kBlinkIntervalAtEnd = 0.045f;
// Stands in for a fuse duration that is not positive, so the blink never divides by zero.
constexpr float kLeastFuseSeconds = 0.01f;
constexpr Color kSuicideBlinkColor{1, 0.25f, 0.25f, 1};
// A target within 0.01 units of the weapon gives no usable direction, so it is not aimed at.
constexpr float kLeastSquaredAimDistance = 0.0001f;

const PropertyId kBaseColor = PropertyIdOf("_BaseColor");
// The glow names must match those that kWeaponFragment reads.
const PropertyId kGlowColor = PropertyIdOf("_GlowColor");
const PropertyId kGlowIntensity = PropertyIdOf("_GlowIntensity");
const PropertyId kGlowWidth = PropertyIdOf("_GlowWidth");
const PropertyId kAlphaThreshold = PropertyIdOf("_AlphaThreshold");
const PropertyId kSpriteUvRect = PropertyIdOf("_SpriteUvRect");
const PropertyId kSpritePixelSize = PropertyIdOf("_SpritePixelSize");

// The sprite shader, with a halo in the clear pixels round the weapon and a gleam on the weapon itself.
constexpr const char* kWeaponFragment = R"(
float Solid(vec2 uv) {
    bool isInside = all(greaterThanEqual(uv, _SpriteUvRect.xy)) && all(lessThanEqual(uv, _SpriteUvRect.zw));
    return isInside && texture(_MainTex, uv).a > _AlphaThreshold ? 1.0 : 0.0;
}
vec4 Shade() {
    vec4 c = ShadeSprite();
    if (_GlowIntensity <= 0.0) return c;
    vec2 reach = (_SpriteUvRect.zw - _SpriteUvRect.xy) / _SpritePixelSize.xy * _GlowWidth;
    float around = 0.0;
    for (int i = 0; i < 24; ++i) {
        float angle = float(i) * 2.39996;
        around += Solid(vUv0.xy + vec2(cos(angle), sin(angle)) * reach * sqrt(float(i + 1) / 24.0)) / 24.0;
    }
    vec3 light = min(_GlowColor.rgb / 3.0, vec3(1.0));
    c.rgb = mix(c.rgb, light * c.a, min(_GlowIntensity * 0.25, 1.0));
    return c + vec4(light, 1.0) * min(around * _GlowIntensity * 1.5, 1.0) * (1.0 - c.a);
}
)";

// At the default intensity of 0 the shader returns the plain sprite before it takes any of its 24
// halo samples.
REGISTER_SHADER(WithSpriteEffects({.name = "Custom/EnemyWeapon",
                                   .properties = {{"_GlowIntensity", 0.0f},
                                                  {"_GlowWidth", 1.5f},
                                                  {"_AlphaThreshold", 0.05f},
                                                  {"_SpriteUvRect", Vector4{0, 0, 1, 1}},
                                                  {"_SpritePixelSize", Vector4{1, 1, 0, 0}}},
                                   .fragment = kWeaponFragment}));

// Null goes in and null comes out, so Bind can chain its lookups and a missing anchor simply
// leaves all that hangs below it null.
SceneObject* TryGetChild(const SceneObject* parent, std::string_view name) {
    return parent ? parent->FindChild(name) : nullptr;
}

// The shader divides by this size to turn the glow width from pixels into texture coordinates,
// hence at least 1 each way. A sprite that is not drawn in simple mode counts by its drawn size: 2
// by 0.5 units at 16 pixels per unit make 32 by 8. The renderer must have a sprite.
Vector2 GetRenderedPixelSize(const SpriteRenderer& renderer) {
    const Sprite& sprite = *renderer.Sprite();
    const Vector2 size = renderer.DrawMode() == SpriteDrawMode::Simple
                             ? sprite.PixelRect().Size()
                             : renderer.Size() * std::max(1.0f, sprite.PixelsPerUnit());
    return {std::max(1.0f, size.x), std::max(1.0f, size.y)};
}

// The tween keeps a reference to progress, so pass a field of the owner and never a local
// variable.
Tween TweenProgress(Component& owner, float& progress, float end, float seconds, Ease ease) {
    return TweenValue<float>([&progress] { return progress; },
                             [&progress](const float& value) { progress = value; }, end, seconds)
        .SetEase(ease)
        .SetTarget(owner);
}

}  // namespace

void EnemyWeaponView::Bind(engine::Transform* attackRoot, EnemyBodyView* bodyView) {
    attackRoot_ = attackRoot;
    bodyView_ = bodyView;
    SceneObject* anchor = TryGetChild(attackRoot ? &attackRoot->Object() : nullptr, "WeaponAnchor");
    const SceneObject* picture = TryGetChild(anchor, "WeaponSprite");
    SceneObject* muzzle = TryGetChild(picture, "BulletSpawnPoint");
    weaponRoot_ = anchor ? &anchor->Transform() : nullptr;
    bulletSpawnPoint_ = muzzle ? &muzzle->Transform() : nullptr;
    const auto particlesOf = [&](std::string_view name) {
        const SceneObject* object = TryGetChild(picture, name);
        return object ? object->TryGet<ParticleSystem>() : nullptr;
    };
    fuseParticles_ = {particlesOf("SuicideFuseSpark"), particlesOf("SuicideFuseSmoke")};
    parts_.clear();
    if (anchor) {
        for (SpriteRenderer* renderer : anchor->GetAllBelow<SpriteRenderer>(true))
            parts_.push_back({renderer, renderer->Color()});
        // Only here is the weapon sure to be at rest; later it may be aiming or lifted.
        weaponRootTransform_ = SerializeTransform(*weaponRoot_);
        // Taken at rest in the weapon root's space, so TryGetBulletSpawnPosition can turn it to
        // any angle later.
        if (muzzle) bulletSpawnPointLocalOffset_ = weaponRoot_->PointToLocal(muzzle->Transform().Position());
    }
    // This has to come before StopAllEffects, which writes the recorded scale back to the body
    // root.
    RefreshRuntimeAnchors();
    StopAllEffects();
}

void EnemyWeaponView::RefreshRuntimeAnchors() {
    // Whatever scale the body root has now becomes the rest size that the punch swings about and
    // StopAllEffects restores.
    if (attackRoot_) attackRootTransform_ = SerializeTransform(*attackRoot_);
}

void EnemyWeaponView::HandleFlipChanged(bool facingLeft) {
    // A running punch would put the old facing back.
    if (std::exchange(currentFlip_, facingLeft) != facingLeft) attackPunchTime_.reset();
}

void EnemyWeaponView::StopAllEffects() {
    // The tween goes before the progress is set to 0 below, or it would write its own value over
    // it.
    std::exchange(summonCastTween_, {}).Kill();
    attackPunchTime_ = attackLiftTime_ = std::nullopt;
    if (attackRoot_) attackRoot_->SetLocalScale(attackRootTransform_.ScaleFacing(currentFlip_));
    aimTarget_ = nullptr;
    isSummonCasting_ = isMoveVisualActive_ = isEmpoweredAttackReady_ = false;
    attackLiftProgress_ = summonCastProgress_ = empoweredGlowProgress_ = 0;
    SetSuicideExploding(false);
    WriteGlow(0);
    // OnDisable comes here too and no late update follows it, so the rest pose is written at once.
    RefreshWeaponPose();
}

// The controller passes on its state in OnUpdate, so the pose here already uses this frame's
// target and flags. The lift advances before the pose that reads its progress.
void EnemyWeaponView::OnLateUpdate() {
    if (attackPunchTime_) AdvanceAttackPunch();
    if (attackLiftTime_) AdvanceAttackLift();
    RefreshWeaponPose();
    if (isSuicideExploding_) {
        RefreshFuse();
        UpdateBlinking();
    }
    UpdateGlow();
}

// ---- pose

float EnemyWeaponView::FacingSign() const {
    return currentFlip_ && !mirrorWeaponAnchorPositionOnFlip ? -1 : 1;
}

Vector3 EnemyWeaponView::WeaponLocalPosition() const {
    Vector3 position = weaponRootTransform_.LocalPosition;
    if (useMoveBob && isMoveVisualActive_ && bodyView_)
        position.y += bodyView_->TryGetWalkBobFactor().value_or(0) * moveBobAmplitude;
    if (useAttackLift) position += attackLiftLocalOffset * attackLiftProgress_;
    if (useSummonCastPose) position.y += summonCastProgress_ * summonCastLocalOffset.y;
    // The sign comes after all offsets, so the lift's x is turned as well. With mirroring off and
    // the enemy facing left, a rest x of 0.5 becomes −0.5, and the mirrored body draws it at 0.5
    // again.
    position.x *= FacingSign();
    return position;
}

// Measured in the body's own space, which is mirrored when it faces left.
std::optional<float> EnemyWeaponView::TryGetUnclampedAimAngle() const {
    if (!aimAtTarget || !weaponRoot_ || !attackRoot_ || !aimTarget_ || !aimTarget_->IsActive())
        return std::nullopt;
    // A target ahead of the weapon at its own height gives 0 degrees whichever way the body faces,
    // and one 3 ahead and 3 up gives 45, before the offset is added.
    const Vector2 toTarget =
        (attackRoot_->PointToLocal(aimTarget_->Transform().Position()) - WeaponLocalPosition()).XY();
    if (toTarget.SquaredLength() <= kLeastSquaredAimDistance) return std::nullopt;
    return exact::Atan2(toTarget.y, toTarget.x) * kRadiansToDegrees + aimAngleOffset;
}

void EnemyWeaponView::RefreshWeaponPose() {
    if (!weaponRoot_) return;
    // A weapon with nothing to draw is not aimed and stays at its rest angle.
    const bool isShown = std::ranges::any_of(parts_, [](const Part& part) {
        return part.renderer && part.renderer->IsEnabled() && part.renderer->Sprite();
    });
    const std::optional<float> aim = isShown ? TryGetUnclampedAimAngle() : std::nullopt;
    const float limit = std::abs(visualAimAngleLimit);
    // DeltaAngle makes the rest angle signed: 350 degrees becomes −10, which can then be mirrored
    // by its sign.
    float angle = FacingSign() * DeltaAngle(0, weaponRootTransform_.LocalRotation.EulerAngles().z);
    // The aim replaces the rest angle, and the lift is added after the limit. With a limit of 30
    // an aim of 50 becomes 30, and a full lift of −20 then makes it 10.
    if (aim) angle = limitVisualAimAngle ? Clamp(*aim, -limit, limit) : *aim;
    if (useAttackLift) angle += attackLiftProgress_ * attackLiftAngle * FacingSign();
    weaponRoot_->SetLocalPosition(WeaponLocalPosition());
    weaponRoot_->SetLocalAngle(angle);
}

bool EnemyWeaponView::TryGetBulletSpawnPosition(Vector3& position) const {
    position = {};
    if (!bulletSpawnPoint_) return false;
    if (const std::optional<float> aim = limitVisualAimAngle ? TryGetUnclampedAimAngle() : std::nullopt) {
        // The muzzle's rest offset is scaled, turned by the full aim and set on the weapon's place
        // in the body's space: an offset of (1, 0) at 90 degrees becomes (0, 1). An aim exists
        // only if attackRoot_ does, so it needs no check here.
        const Vector3 muzzle =
            Quaternion::FromZ(*aim) * (bulletSpawnPointLocalOffset_ * weaponRootTransform_.LocalScale);
        position = attackRoot_->PointToWorld(WeaponLocalPosition() + muzzle);
    } else {
        // Without a limit, or without a target, the muzzle's real place is used, as the last
        // written pose left it.
        position = bulletSpawnPoint_->Position();
    }
    return true;
}

// ---- attacks

void EnemyWeaponView::PlayAttackEffect(EnemyAttackType type) {
    // A summon only raises the weapon, without punch or lift. The controller sets the same state
    // in each OnUpdate and so decides when it comes down.
    if (type == EnemyAttackType::Summon) return SetSummonCasting(true);
    if (useAttackPunch && type != EnemyAttackType::Charge) PlayAttackPunch();
    if (useAttackLift) PlayAttackLift();
}

// A new attack starts the punch from the beginning, so quick attacks never add up to a larger
// swing.
void EnemyWeaponView::PlayAttackPunch() {
    attackPunchTime_ = 0;
}

void EnemyWeaponView::PlayAttackLift() {
    attackLiftTime_ = attackLiftProgress_ = 0;
}

// The size swings about its rest, less each time.
void EnemyWeaponView::AdvanceAttackPunch() {
    // The first peak comes at a twelfth of the time: the sine is 1 and the fading (11/12)² = 0.84,
    // so the body grows to about 1.17 times its size. At the end the swing is 0, so the last scale
    // written is the rest size.
    const float part = std::min((*attackPunchTime_ += Clock().Delta()) / kPunchSeconds, 1.0f);
    const float swing = exact::Sin(part * kPi * kPunchVibrato) * (1 - part) * (1 - part);
    if (attackRoot_)
        attackRoot_->SetLocalScale(attackRootTransform_.ScaleFacing(currentFlip_) *
                                   (1 + swing * kPunchRatio));
    if (part >= 1) attackPunchTime_.reset();
}

void EnemyWeaponView::AdvanceAttackLift() {
    // With 0.1 seconds up and 0.18 down, the progress is 0.75 at 0.05 seconds and 0.75 again at
    // 0.19. A duration of 0 skips its branch, so neither division meets a zero.
    const float seconds = *attackLiftTime_ += Clock().Delta();
    const float falling = seconds - attackLiftUpDuration;
    if (falling < 0) {
        attackLiftProgress_ = Evaluate(Ease::OutQuad, seconds / attackLiftUpDuration);
    } else if (falling < attackLiftDownDuration) {
        attackLiftProgress_ = 1 - Evaluate(Ease::InQuad, falling / attackLiftDownDuration);
    } else {
        attackLiftProgress_ = 0;
        attackLiftTime_.reset();
    }
}

void EnemyWeaponView::SetSummonCasting(bool isCasting) {
    // The controller calls this each frame, so an unchanged state must return here or the tween
    // would start over every time.
    if (std::exchange(isSummonCasting_, isCasting) == isCasting) return;
    summonCastTween_.Kill();
    const float end = isCasting ? 1 : 0;
    const float seconds = isCasting ? summonCastRaiseDuration : summonCastLowerDuration;
    // A cast that is broken off is lowered from the height it has reached. Without the pose, a
    // weapon or a duration, the progress jumps to its end.
    if (useSummonCastPose && weaponRoot_ && seconds > 0)
        summonCastTween_ =
            TweenProgress(*this, summonCastProgress_, end, seconds, isCasting ? Ease::OutQuad : Ease::InQuad);
    else
        summonCastProgress_ = end;
}

// ---- the fuse

void EnemyWeaponView::SetSuicideExploding(bool isExploding, float countdown, float duration) {
    // The times are stored before the early return, because UpdateBlinking needs the fresh
    // countdown even while the fuse just burns on.
    suicideExplodeCountdown_ = countdown;
    suicideExplodeDuration_ = duration;
    if (std::exchange(isSuicideExploding_, isExploding) == isExploding) return;
    suicideBlinkTimer_ = 0;
    RefreshFuse();
    SetHighlighted(isExploding);
}

void EnemyWeaponView::RefreshFuse() {
    for (const Ref<ParticleSystem>& particles : fuseParticles_) {
        if (!particles) continue;
        if (isSuicideExploding_)
            particles->Play();
        else
            particles->StopAndClear();
    }
}

void EnemyWeaponView::UpdateBlinking() {
    const float duration = suicideExplodeDuration_ > 0 ? suicideExplodeDuration_ : kLeastFuseSeconds;
    // The blinks quicken as the countdown runs out. With 1 of 2 seconds left the interval is
    // halfway, 0.1025 seconds, and the first half of it is highlighted.
    const float interval =
        Lerp(kBlinkIntervalAtIgnition, kBlinkIntervalAtEnd, 1 - suicideExplodeCountdown_ / duration);
    suicideBlinkTimer_ += Clock().Delta();
    const bool beginsAnew = suicideBlinkTimer_ >= interval;
    // The rest of the time is carried over, so the rhythm does not drift: 0.17 at an interval of
    // 0.16 leaves 0.01. A new blink is highlighted for its first frame even if the carried time is
    // already past the half.
    if (beginsAnew) suicideBlinkTimer_ -= interval;
    SetHighlighted(beginsAnew || suicideBlinkTimer_ < interval / 2);
}

void EnemyWeaponView::SetHighlighted(bool isHighlighted) {
    // The colours are written only when the highlight changes, and the normal one is the colour
    // each part had at Bind.
    if (std::exchange(suicideBlinkHighlighted_, isHighlighted) == isHighlighted) return;
    for (const Part& part : parts_)
        if (part.renderer) part.renderer->SetColor(isHighlighted ? kSuicideBlinkColor : part.originalColor);
}

// ---- glow and anger

bool EnemyWeaponView::IsEmpoweredGlowFullyVisible() const {
    // False as soon as the attack is no longer ready, even while the glow is still fading out.
    return isEmpoweredAttackReady_ && Approximately(empoweredGlowProgress_, 1.0f);
}

void EnemyWeaponView::UpdateGlow() {
    const float end = isEmpoweredAttackReady_ ? 1 : 0;
    const float seconds =
        isEmpoweredAttackReady_ ? empoweredGlowFadeInDuration : empoweredGlowFadeOutDuration;
    // The fade is linear: at 0.3 seconds a frame of 0.015 moves it by 0.05. Without a duration it
    // jumps to its end.
    empoweredGlowProgress_ =
        seconds > 0 ? MoveTowards(empoweredGlowProgress_, end, Clock().Delta() / seconds) : end;
    float breath = 1;
    if (isEmpoweredAttackReady_) {
        // The pulse speed is in waves per second. An amount of 0.15 lets the breath run between
        // 0.85 and 1, so a full glow of 1.8 sinks to 1.53 and rises again.
        const float wave = exact::Sin(static_cast<float>(Clock().Time()) * empoweredGlowPulseSpeed * 2 * kPi);
        breath = Lerp(1 - empoweredGlowPulseAmount, 1, (wave + 1) / 2);
    }
    WriteGlow(breath * empoweredGlowProgress_ * empoweredGlowIntensity);
}

void EnemyWeaponView::WriteGlow(float intensity) {
    // A new view starts at 0, the same as the shader's default, so a weapon that never glows is
    // never written to.
    if (Approximately(lastAppliedGlowIntensity_, intensity)) return;
    lastAppliedGlowIntensity_ = intensity;
    PropertySet values;
    for (const Part& part : parts_) {
        if (!part.renderer || !part.renderer->Sprite()) continue;
        const Rect& uv = part.renderer->Sprite()->Uv();
        const Vector2 pixels = GetRenderedPixelSize(*part.renderer);
        // Reading the present values first keeps those that others have set, such as the angry
        // tint, when the whole set is applied again.
        part.renderer->ReadProperties(values);
        values.SetColor(kGlowColor, empoweredGlowColor);
        values.SetFloat(kGlowIntensity, intensity);
        values.SetFloat(kGlowWidth, empoweredGlowWidth);
        values.SetFloat(kAlphaThreshold, empoweredGlowAlphaThreshold);
        // The shader takes the lower corner from xy and the upper from zw, not a corner and a
        // size.
        values.SetVector(kSpriteUvRect, {uv.x, uv.y, uv.XMax(), uv.YMax()});
        values.SetVector(kSpritePixelSize, {pixels.x, pixels.y, 0, 0});
        part.renderer->ApplyProperties(values);
    }
}

void EnemyWeaponView::SetAngryVisual(bool isOn) {
    PropertySet values;
    for (const Part& part : parts_) {
        if (!part.renderer) continue;
        part.renderer->ReadProperties(values);
        // Calm removes the value instead of writing white, so the tint leaves no override of its
        // own behind.
        if (isOn)
            values.SetColor(kBaseColor, EnemyTagView::AngryBaseColor);
        else
            values.Remove(kBaseColor);
        part.renderer->ApplyProperties(values);
    }
}

}  // namespace game
