/*
 * Animates the looks that show enemy traits, from anger swells and flashes to marks, shields,
 * ghosts and drifting leaves. Several components take a RestingLook of their parts, which holds
 * position, rotation, scale and colour as they were at that moment. Their update then writes the
 * resting value plus an offset worked out from elapsed time, so rounding errors don't build up and
 * Restore can put a part back. That snapshot has to be taken before the first pose is applied, or
 * a moved pose would become the new rest.
 */
#include "field/enemies/traits/trait_visuals.h"

#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/base/smoothing.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/enemies/traits/enemy_trait_service.h"
#include "mechanics/towers/guard_commander_mark_service.h"

#include <numbers>

namespace game {

// The registered members are settings and scene references. Run state such as timers and captured
// looks is left out, since the components build it themselves when they are created, enabled or
// updated.
REGISTER_TYPE(AngryEffect)
    .Field("scaleCurve", &AngryEffect::scaleCurve)
    .Field("duration", &AngryEffect::duration)
    .Field("playOnStart", &AngryEffect::playOnStart)
    .Field("loop", &AngryEffect::loop)
    .Field("useUnscaledTime", &AngryEffect::useUnscaledTime)
    .Field("baseScale", &AngryEffect::baseScale);
REGISTER_TYPE(FlashEffect)
    .Base<AngryEffect>()
    .Field("fadeOutAfterConsumed", &FlashEffect::fadeOutAfterConsumed)
    .Field("fadeOutDuration", &FlashEffect::fadeOutDuration)
    .Field("destroyOnFadeOutComplete", &FlashEffect::destroyOnFadeOutComplete);
REGISTER_TYPE(DebridementVisual).Field("recoveryParticles", &DebridementVisual::recoveryParticles);
REGISTER_TYPE(EnemyFlyTraitVisual);
REGISTER_TYPE(EnemyTagPulseVisual)
    .Field("pulseSpeed", &EnemyTagPulseVisual::pulseSpeed)
    .Field("scaleAmplitude", &EnemyTagPulseVisual::scaleAmplitude)
    .Field("alphaAmplitude", &EnemyTagPulseVisual::alphaAmplitude)
    .Field("rotationAmplitude", &EnemyTagPulseVisual::rotationAmplitude)
    .Field("verticalAmplitude", &EnemyTagPulseVisual::verticalAmplitude);
REGISTER_TYPE(FrenzyMarkVisual)
    .Field("frenzyRenderer", &FrenzyMarkVisual::frenzyRenderer)
    .Field("activeMarkRenderer", &FrenzyMarkVisual::activeMarkRenderer);
REGISTER_TYPE(IronCuttingEffect)
    .Field("rotationSpeed", &IronCuttingEffect::rotationSpeed)
    .Field("useUnscaledTime", &IronCuttingEffect::useUnscaledTime);
REGISTER_TYPE(PestsVisual)
    .Field("orbitSpeed", &PestsVisual::orbitSpeed)
    .Field("verticalAmplitude", &PestsVisual::verticalAmplitude)
    .Field("wingFrameRate", &PestsVisual::wingFrameRate)
    .Field("wingFrames", &PestsVisual::wingFrames);
REGISTER_TYPE(RefractionVisual)
    .Field("referenceRadius", &RefractionVisual::referenceRadius)
    .Field("pulseSpeed", &RefractionVisual::pulseSpeed)
    .Field("pulseScaleAmplitude", &RefractionVisual::pulseScaleAmplitude)
    .Field("pulseAlphaAmplitude", &RefractionVisual::pulseAlphaAmplitude);
REGISTER_TYPE(ShadowPurgeVisual)
    .Field("ghost", &ShadowPurgeVisual::ghost)
    .Field("ghostRenderer", &ShadowPurgeVisual::ghostRenderer)
    .Field("horizontalWanderRange", &ShadowPurgeVisual::horizontalWanderRange)
    .Field("horizontalWanderFrequency", &ShadowPurgeVisual::horizontalWanderFrequency)
    .Field("verticalFloatAmplitude", &ShadowPurgeVisual::verticalFloatAmplitude)
    .Field("verticalFloatPeriod", &ShadowPurgeVisual::verticalFloatPeriod)
    .Field("scaleAmplitude", &ShadowPurgeVisual::scaleAmplitude)
    .Field("scaleFrequency", &ShadowPurgeVisual::scaleFrequency)
    .Field("alphaAmplitude", &ShadowPurgeVisual::alphaAmplitude)
    .Field("alphaFrequency", &ShadowPurgeVisual::alphaFrequency);
REGISTER_TYPE(ShockwaveVisual)
    .Field("leftBracket", &ShockwaveVisual::leftBracket)
    .Field("rightBracket", &ShockwaveVisual::rightBracket)
    .Field("leftRenderer", &ShockwaveVisual::leftRenderer)
    .Field("rightRenderer", &ShockwaveVisual::rightRenderer)
    .Field("cycleDuration", &ShockwaveVisual::cycleDuration)
    .Field("startScale", &ShockwaveVisual::startScale)
    .Field("endScale", &ShockwaveVisual::endScale)
    .Field("outwardDistance", &ShockwaveVisual::outwardDistance)
    .Field("fadeStartRatio", &ShockwaveVisual::fadeStartRatio);
REGISTER_TYPE(StoneSkinEffect)
    .Field("floatAmplitude", &StoneSkinEffect::floatAmplitude)
    .Field("floatSpeed", &StoneSkinEffect::floatSpeed)
    .Field("phaseStep", &StoneSkinEffect::phaseStep)
    .Field("useUnscaledTime", &StoneSkinEffect::useUnscaledTime);
REGISTER_TYPE(WiltEffect)
    .Field("particleSprites", &WiltEffect::particleSprites)
    .Field("spawnRadius", &WiltEffect::spawnRadius)
    .Field("spawnInnerRadiusRatio", &WiltEffect::spawnInnerRadiusRatio)
    .Field("spawnInterval", &WiltEffect::spawnInterval)
    .Field("maxParticles", &WiltEffect::maxParticles)
    .Field("particleLifetime", &WiltEffect::particleLifetime)
    .Field("floatSpeed", &WiltEffect::floatSpeed)
    .Field("startScaleRange", &WiltEffect::startScaleRange)
    .Field("endScaleRange", &WiltEffect::endScaleRange)
    .Field("growthDurationRatio", &WiltEffect::growthDurationRatio)
    .Field("fadeStartRatio", &WiltEffect::fadeStartRatio)
    .Field("startAlpha", &WiltEffect::startAlpha)
    .Field("horizontalDrift", &WiltEffect::horizontalDrift)
    .Field("useUnscaledTime", &WiltEffect::useUnscaledTime);

namespace {

// One full circle in radians, for the sine and cosine calls. Quaternion::FromZ takes degrees, so
// code that goes from one to the other multiplies by 360 / kTurn.
constexpr float kTurn = 2 * std::numbers::pi_v<float>;

// How far `progress` has come between `start` and 1.
float ShareAfter(float start, float progress) {
    return start < 1 ? Clamp01((progress - start) / (1 - start)) : 0;
}

float FrameSecondsOf(const Component& component, bool isUnscaled) {
    return isUnscaled ? component.Clock().UnscaledDelta() : component.Clock().Delta();
}

// Takes the direct children in their sibling order. Callers use the index in this list to stagger
// phases and, for the pests, to pair a look with its sprite, so the order matters.
std::vector<RestingLook> LooksOfChildren(const engine::Transform& parent) {
    std::vector<RestingLook> looks;
    for (int i = 0; i < parent.ChildCount(); ++i) looks.emplace_back(&parent.Child(i));
    return looks;
}

}  // namespace

// A null part is allowed and leaves a look on which Apply and Restore do nothing, so callers
// needn't check optional parts first. When no renderer is passed, the one on the part's own object
// is used, if there is one.
RestingLook::RestingLook(engine::Transform* shownPart, SpriteRenderer* shownBy)
    : part(shownPart), renderer(shownBy) {
    if (!part) return;
    position = part->LocalPosition();
    rotation = part->LocalRotation();
    scale = part->LocalScale();
    if (!renderer) renderer = part->Object().TryGet<SpriteRenderer>();
    if (renderer) color = renderer->Color();
}

// Apply doesn't touch rotation, so it is put back separately here.
void RestingLook::Restore() const {
    Apply({}, 1, 1);
    if (part) part->SetLocalRotation(rotation);
}

// Offset and factors are relative to the resting look, not to the current pose, so repeated calls
// replace one another instead of adding up. Rotation is left to the caller, who must set it after
// or before this call if the effect turns the part.
void RestingLook::Apply(Vector3 offset, float scaleFactor, float alphaFactor) const {
    if (!part) return;
    part->SetLocalPosition(position + offset);
    part->SetLocalScale(scale * scaleFactor);
    SetAlphaFactor(alphaFactor);
}

// The factor scales the resting alpha: 0.5 at rest with factor 1.2 gives 0.6, and results beyond 0
// to 1 are clamped. The whole captured colour is written, so a tint given to the renderer since
// the capture is overwritten.
void RestingLook::SetAlphaFactor(float factor) const {
    if (renderer) renderer->SetColor(color.WithAlpha(Clamp01(color.a * factor)));
}

// ---- anger and the flash

float AngryEffect::FrameSeconds() const {
    return FrameSecondsOf(*this, useUnscaledTime);
}

void AngryEffect::OnStart() {
    // A zero baseScale counts as not set and is replaced by the object's own scale. This must come
    // before Play, because the swell multiplies baseScale.
    if (baseScale == Vector3{}) baseScale = Transform().LocalScale();
    if (playOnStart) Play();
}

void AngryEffect::Restart() {
    timer_ = 0;
    isPlaying_ = true;
}

void AngryEffect::Stop() {
    isPlaying_ = false;
    ApplySwell(1);
}

// The timer is turned into a 0 to 1 position on the curve. A duration of 0 or less reads the
// curve's end and finishes at once, without dividing by zero. When looping, the timer goes back to
// exactly 0, so time past the end of the round is dropped and not carried over.
void AngryEffect::OnUpdate() {
    if (!isPlaying_) return;
    timer_ += FrameSeconds();
    ApplySwell(scaleCurve.Evaluate(duration > 0 ? Clamp01(timer_ / duration) : 1));
    if (timer_ < duration) return;
    if (loop)
        timer_ = 0;
    else
        Stop();
}

// A mirrored visual stays mirrored.
void AngryEffect::ApplySwell(float swell) {
    // The tilt follows the swell: 1.1 turns the visual by 3 degrees, 0.9 by -3, and 1 leaves it
    // upright. That is why Stop can return both scale and rotation to normal with a single
    // ApplySwell(1).
    constexpr float kDegreesPerSwell = 30;
    Vector3 scale = baseScale * swell;
    // The sign comes from the current transform, not from baseScale, so a flip made by other code
    // while the effect plays is kept.
    scale.x = Transform().LocalScale().x < 0 ? -std::abs(scale.x) : std::abs(scale.x);
    Transform().SetLocalScale(scale);
    Transform().SetLocalRotation(Quaternion::FromZ((swell - 1) * kDegreesPerSwell));
}

// Ends a running fade and sets the alpha of the renderers at or below this object. The cache is
// filled on the first call and holds the alphas found then, so that call must come before the
// effect has dimmed anything. Later factors are measured from those alphas, which is how a factor
// of 1 undoes an earlier fade to 0.
void FlashEffect::EndFade(float alphaFactor) {
    if (cachedRenderers_.empty())
        for (auto* renderer : Object().GetAllBelow<SpriteRenderer>(true))
            cachedRenderers_.emplace_back(&renderer->Transform());
    isFadingOut_ = false;
    fadeTimer_ = 0;
    for (const RestingLook& look : cachedRenderers_) look.SetAlphaFactor(alphaFactor);
}

void FlashEffect::Play() {
    EndFade(1);
    AngryEffect::Play();
}

void FlashEffect::Stop() {
    AngryEffect::Stop();
    EndFade(1);
}

// The flag is set after Stop because Stop goes through EndFade, which clears it. Stop also brings
// scale and alpha back to normal, so the fade starts from the full resting look.
void FlashEffect::Consume() {
    Stop();
    isFadingOut_ = fadeOutAfterConsumed;
}

void FlashEffect::OnUpdate() {
    AngryEffect::OnUpdate();
    // While fading, isPlaying_ is already false from Consume's Stop, so the base update above
    // leaves the scale alone and only alpha changes.
    if (!isFadingOut_) return;
    fadeTimer_ += FrameSeconds();
    // With a fadeOutDuration of 0 this test fails on the first update, so the division is skipped
    // and the fade ends at once. With a duration of 0.5, a timer of 0.2 gives a factor of 0.6.
    if (fadeTimer_ < fadeOutDuration) {
        for (const RestingLook& look : cachedRenderers_)
            look.SetAlphaFactor(1 - fadeTimer_ / fadeOutDuration);
        return;
    }
    EndFade(0);
    if (destroyOnFadeOutComplete) World().Destroy(Object());
}

// ---- small motions

void DebridementVisual::OnEnable() {
    if (!recoveryParticles) return;
    // Clearing first removes particles left from an earlier activation, and the extra Emit puts
    // one out right away instead of waiting for the system's own emission.
    recoveryParticles->StopAndClear();
    recoveryParticles->Play();
    recoveryParticles->Emit(1);
}

void DebridementVisual::OnDisable() {
    if (recoveryParticles) recoveryParticles->StopAndClear();
}

void EnemyFlyTraitVisual::OnCreate() {
    if (SceneObject* wings = Object().FindChild("Body")) body_ = RestingLook(&wings->Transform());
}

void EnemyFlyTraitVisual::OnUpdate() {
    constexpr float kBeatDegrees = 6, kBeatSeconds = 0.8f;
    if (!body_.part) return;
    elapsedTime_ += Clock().Delta();
    // Shifts the cosine into the range 0 to 1, so the body tilts to one side of its rest and back.
    // At 0 s the lift is 0, at 0.4 s it is 1 (6 degrees), and at 0.8 s it is 0 again.
    const float lift = (1 - exact::Cos(elapsedTime_ / kBeatSeconds * kTurn)) / 2;
    body_.part->SetLocalRotation(body_.rotation * Quaternion::FromZ(lift * kBeatDegrees));
}

void EnemyTagPulseVisual::OnEnable() {
    base_ = RestingLook(&Transform());
    elapsedTime_ = 0;
}

void EnemyTagPulseVisual::OnUpdate() {
    elapsedTime_ += Clock().Delta();
    const float wave = exact::Sin(elapsedTime_ * pulseSpeed);
    // One wave drives height, size, alpha and tilt, so they peak together. With scaleAmplitude 0.1
    // the size runs between 0.9 and 1.1 of the resting scale.
    base_.Apply({0, wave * verticalAmplitude, 0}, 1 + wave * scaleAmplitude, 1 + wave * alphaAmplitude);
    Transform().SetLocalRotation(base_.rotation * Quaternion::FromZ(wave * rotationAmplitude));
}

void IronCuttingEffect::OnUpdate() {
    Transform().Rotate(rotationSpeed * FrameSecondsOf(*this, useUnscaledTime));
}

void StoneSkinEffect::OnCreate() {
    fragments_ = LooksOfChildren(Transform());
}

void StoneSkinEffect::OnUpdate() {
    elapsedTime_ += FrameSecondsOf(*this, useUnscaledTime);
    // Fragments share one sine but each starts phaseStep radians after the one before, which makes
    // a ripple. With floatSpeed 2 and phaseStep 0.5, the first three are at phases 2, 2.5 and 3
    // after one second.
    float phase = elapsedTime_ * floatSpeed;
    for (const RestingLook& fragment : fragments_) {
        fragment.Apply({0, floatAmplitude * exact::Sin(phase), 0}, 1, 1);
        phase += phaseStep;
    }
}

void StoneSkinEffect::OnDisable() {
    for (const RestingLook& fragment : fragments_) fragment.Restore();
}

// ---- pests

void PestsVisual::OnCreate() {
    pests_ = LooksOfChildren(Transform());
    // Kept in step with pests_ by index, with a null entry for a child that has no renderer, so
    // OnDisable can hand each pest its own sprite back.
    for (const RestingLook& pest : pests_)
        baseSprites_.emplace_back(pest.renderer ? pest.renderer->Sprite() : nullptr);
}

void PestsVisual::OnUpdate() {
    constexpr float kBobRadiansPerSecond = 5.2f;
    elapsedTime_ += Clock().Delta();
    const Quaternion orbit = Quaternion::FromZ(elapsedTime_ * orbitSpeed);
    // The max keeps a negative wingFrameRate from reaching the cast, since converting a negative
    // float to an unsigned type is undefined.
    const auto frame = static_cast<std::size_t>(std::max(0.0f, elapsedTime_ * wingFrameRate));
    for (std::size_t i = 0; i < pests_.size(); ++i) {
        const RestingLook& pest = pests_[i];
        // Bobbing phases lie a third of a turn apart, so three pests are spread evenly and a
        // fourth moves in step with the first.
        const float bob = exact::Sin(static_cast<float>(i) * kTurn / 3 + elapsedTime_ * kBobRadiansPerSecond);
        // Apply adds its offset to the resting position, so that position is subtracted here. What
        // remains is the resting position turned around the parent's origin, plus the bob.
        pest.Apply(orbit * pest.position - pest.position + Vector3{0, bob * verticalAmplitude, 0}, 1, 1);
        // Neighbours are two frames apart so their wings don't beat together: with 4 frames and
        // frame 5, pest 0 shows frame 1 and pest 1 shows frame 3. The empty check also guards the
        // modulo against a zero size.
        if (pest.renderer && !wingFrames.empty())
            pest.renderer->SetSprite(wingFrames[(frame + 2 * i) % wingFrames.size()]);
    }
}

void PestsVisual::OnDisable() {
    for (std::size_t i = 0; i < pests_.size(); ++i) {
        pests_[i].Restore();
        if (pests_[i].renderer) pests_[i].renderer->SetSprite(baseSprites_[i]);
    }
}

// ---- the frenzy mark

void FrenzyMarkVisual::OnCreate() {
    if (frenzyRenderer) frenzy_ = RestingLook(&frenzyRenderer->Transform());
    if (activeMarkRenderer) activeMark_ = RestingLook(&activeMarkRenderer->Transform());
}

bool FrenzyMarkVisual::HasCommanderMark() const {
    return owner_ && owner_->GuardCommanderMarks() && owner_->GuardCommanderMarks()->IsMarked(owner_.Get());
}

// The owner and its mark renderer must be found before Restore, which uses both. Restore then sets
// marked_ to false, so SetMarked plays the transition if the enemy is already marked and does
// nothing otherwise.
void FrenzyMarkVisual::OnEnable() {
    owner_ = Object().TryGetAbove<EnemyBase>();
    commanderMarkRenderer_ = GuardCommanderMarkService::GetMarkRenderer(owner_.Get());
    Restore();
    SetMarked(HasCommanderMark());
}

void FrenzyMarkVisual::OnDisable() {
    // Runs while owner_ is still set, because Restore asks HasCommanderMark whether the
    // commander's own mark should be visible. With the owner cleared first, that mark would be
    // switched off even on a marked enemy.
    Restore();
    owner_ = nullptr;
    commanderMarkRenderer_ = nullptr;
}

// Returns to the unmarked state: the frenzy picture on, the active mark off. The transition is
// killed before the looks are restored, so a running tween can't write over them. The commander's
// own renderer gets its visibility back here, since SetMarked turns it off.
void FrenzyMarkVisual::Restore() {
    marked_ = false;
    markTransition_.Kill();
    frenzy_.Restore();
    activeMark_.Restore();
    if (frenzyRenderer) frenzyRenderer->SetEnabled(true);
    if (activeMarkRenderer) activeMarkRenderer->SetEnabled(false);
    if (commanderMarkRenderer_) commanderMarkRenderer_->SetEnabled(HasCommanderMark());
}

void FrenzyMarkVisual::SetMarked(bool isMarked) {
    // Stores the new state and leaves if nothing changed, so repeated calls with the same value
    // don't restart the animation. PlayTransition reads marked_, so it must be updated before that
    // call.
    if (std::exchange(marked_, isMarked) == isMarked) return;
    markTransition_.Kill();
    if (commanderMarkRenderer_) commanderMarkRenderer_->SetEnabled(false);
    // Both pictures are needed, as PlayTransition dereferences the renderers and parts of both. A
    // renderer found in a look implies that its part is set too.
    if (frenzy_.renderer && activeMark_.renderer)
        PlayTransition(isMarked ? frenzy_ : activeMark_, isMarked ? activeMark_ : frenzy_);
}

// The mark overshoots a little as it comes; the frenzy's picture doesn't.
void FrenzyMarkVisual::PlayTransition(const RestingLook& leaving, const RestingLook& coming) {
    constexpr double MarkTransitionDuration = 0.28, MarkSettleDuration = 0.12;
    constexpr float kHiddenScale = 0.72f, ActiveMarkOvershootScale = 1.04f;
    // An interrupted transition may have left either picture half faded, so both are put into a
    // known starting pose: the leaving one at rest, the coming one small and transparent.
    leaving.Restore();
    coming.Apply({}, kHiddenScale, 0);
    leaving.renderer->SetEnabled(true);
    coming.renderer->SetEnabled(true);
    Sequence steps;
    // The joined tweens run side by side for 0.28 s. When marking, the coming scale goes from 0.72
    // to 1.04 and then settles to 1 in another 0.12 s, 0.4 s in total. When unmarking, it goes
    // from 0.72 straight to 1.
    steps.Append(FadeTo(*leaving.renderer, 0, MarkTransitionDuration).SetEase(Ease::InOutSine))
        .Join(ScaleTo(*leaving.part, leaving.scale * kHiddenScale, MarkTransitionDuration)
                  .SetEase(marked_ ? Ease::InOutSine : Ease::InSine))
        .Join(FadeTo(*coming.renderer, coming.color.a, MarkTransitionDuration).SetEase(Ease::InOutSine))
        .Join(ScaleTo(*coming.part, coming.scale * (marked_ ? ActiveMarkOvershootScale : 1),
                      MarkTransitionDuration)
                  .SetEase(Ease::InOutSine));
    if (marked_) steps.Append(ScaleTo(*coming.part, coming.scale, MarkSettleDuration).SetEase(Ease::OutSine));
    // The look is captured by value, so the callback doesn't depend on the reference parameter.
    // The renderer is disabled before Restore, so getting its full alpha back doesn't make the old
    // picture visible again.
    markTransition_ = steps.OnComplete([leaving] {
        if (leaving.renderer) leaving.renderer->SetEnabled(false);
        leaving.Restore();
    });
}

// ---- the mirror

void RefractionVisual::OnEnable() {
    owner_ = Object().TryGetAbove<EnemyBase>();
    base_ = RestingLook(&Transform());
    elapsedTime_ = 0;
}

void RefractionVisual::OnDisable() {
    // OnEnable takes a new snapshot each time, so the resting pose must be back in place by then.
    // Otherwise the shield's offset, size and turn would be captured as rest and applied a second
    // time.
    base_.Restore();
    owner_ = nullptr;
}

void RefractionVisual::OnLateUpdate() {
    // Looks again if no owner was found when the visual was enabled, for example because it was
    // attached to the enemy later.
    if (!owner_) owner_ = Object().TryGetAbove<EnemyBase>();
    const float radius = EnemyTraitQueries::GetRefractionRadius(owner_.Get());
    const engine::Transform* parent = Transform().Parent();
    if (radius <= 0 || !parent) return;
    elapsedTime_ += Clock().Delta();
    const Vector2 forward = EnemyTraitService::Forward(*owner_);
    // The pose is written in the parent's space, so the direction of travel is converted first.
    // Both the offset and the angle below are taken from this local vector.
    const Vector3 ahead = parent->VectorToLocal({forward.x, forward.y, 0});
    const float wave = exact::Sin(elapsedTime_ * pulseSpeed);
    // Scales the art from the radius it was drawn for: referenceRadius 2 with radius 3 gives 1.5.
    // The two lower limits prevent a division by zero and a size that shrinks to nothing.
    const float size = std::max(radius / std::max(referenceRadius, 0.01f), 0.01f);
    // The centre sits half a radius ahead of the resting position, so a radius of 3 moves it 1.5
    // forward.
    base_.Apply(ahead * (radius / 2), size * (1 + wave * pulseScaleAmplitude),
                1 + wave * pulseAlphaAmplitude);
    Transform().SetLocalRotation(base_.rotation *
                                 Quaternion::FromZ(exact::Atan2(ahead.y, ahead.x) * 360 / kTurn));
}

// Measures the sprite as it is currently scaled, pulse included: a 2 by 1 sprite at world scale
// 1.5 gives half extents of 1.5 and 0.75. Mirroring is removed by the absolute values. The extents
// run along the sprite's own axes, so rotation isn't part of them. Without a sprite or with a zero
// scale the result is false, though center has still been written.
bool RefractionVisual::TryGetCollisionBox(Vector2& center, Vector2& halfExtents) const {
    center = Transform().Position().XY();
    const Sprite* sprite = base_.renderer ? base_.renderer->Sprite() : nullptr;
    const Vector2 size = sprite ? sprite->Size() : Vector2{};
    const Vector3 scale = Transform().WorldScale();
    halfExtents = Vector2{size.x * std::abs(scale.x), size.y * std::abs(scale.y)} / 2;
    return halfExtents.x > 0 && halfExtents.y > 0;
}

// A size that needs no live visual. The division by 2 turns full size into half extents, so a
// radius of 2 gives exactly the default width and height.
Vector2 RefractionVisual::GetDefaultHalfExtents(float shieldRadius) {
    return Vector2{DefaultMaterialWidth, DefaultMaterialHeight} * (std::max(shieldRadius, 0.01f) / 2);
}

// ---- the ghost

void ShadowPurgeVisual::OnEnable() {
    elapsedTime_ = 0;
    // Time and instance id together give ghosts different starting points in the noise, so they
    // don't wander in unison. The remainder keeps the seed below 100, where floats still have fine
    // steps.
    noiseSeed_ = static_cast<float>(std::fmod(std::abs(Clock().Time() * 13.7 + InstanceId() * 0.618), 100.0));
}

// Each motion reads its own line of the noise.
void ShadowPurgeVisual::OnUpdate() {
    elapsedTime_ += Clock().Delta();
    const auto noise = [&](float x, float y) {
        return ToSignedNoise(PerlinNoise(noiseSeed_ + x, noiseSeed_ + y));
    };
    const float t = elapsedTime_;
    const float height =
        verticalFloatPeriod > 0 ? verticalFloatAmplitude * exact::Sin(t / verticalFloatPeriod * kTurn) : 0;
    base_.Apply({noise(t * horizontalWanderFrequency, 11.7f) * horizontalWanderRange, height, 0},
                1 + noise(t * scaleFrequency, 73.4f) * scaleAmplitude,
                1 + noise(101.8f, t * alphaFrequency) * alphaAmplitude);
}

// ---- the shockwave

void ShockwaveVisual::OnCreate() {
    left_ = RestingLook(leftBracket.Get(), leftRenderer.Get());
    right_ = RestingLook(rightBracket.Get(), rightRenderer.Get());
}

void ShockwaveVisual::OnEnable() {
    elapsedTime_ = 0;
    // Shows the starting pose at once, so the brackets don't appear at rest before the first
    // update. With a cycleDuration of 0 or less, they stay in this pose.
    ApplyPose(0);
}

void ShockwaveVisual::OnUpdate() {
    elapsedTime_ += Clock().Delta();
    // The remainder wraps time into one cycle: 5 s with a 2 s cycle leaves 1 s, which is progress
    // 0.5.
    if (cycleDuration > 0) ApplyPose(std::fmod(elapsedTime_, cycleDuration) / cycleDuration);
}

void ShockwaveVisual::OnDisable() {
    left_.Restore();
    right_.Restore();
}

// Movement and scale use the eased progress, while the fade starts from the raw one. With
// outwardDistance 2, progress 0.5 puts the brackets 1 unit left and right of rest. With
// fadeStartRatio 0.6, alpha stays 1 up to progress 0.6 and has dropped to 0.5 at 0.8.
void ShockwaveVisual::ApplyPose(float progress) const {
    const float eased = SmoothStep(progress);
    const float scale = Lerp(startScale, endScale, eased),
                alpha = 1 - SmoothStep(ShareAfter(fadeStartRatio, progress));
    left_.Apply({-eased * outwardDistance, 0, 0}, scale, alpha);
    right_.Apply({eased * outwardDistance, 0, 0}, scale, alpha);
}

// ---- wilting

void WiltEffect::OnDisable() {
    spawnTimer_ = 0;
    // The leaves are scene objects of their own, so emptying the list isn't enough and they are
    // destroyed one by one. The list is swapped out first, so nothing in particles_ refers to a
    // leaf that is being destroyed.
    for (const ParticleData& particle : std::exchange(particles_, {}))
        if (particle.Renderer) World().Destroy(particle.Renderer->Object());
}

void WiltEffect::OnUpdate() {
    const float seconds = FrameSecondsOf(*this, useUnscaledTime);
    // Living leaves are aged before new ones are made, so a new leaf doesn't lose a frame of its
    // life. This also comes before the early return, so existing leaves finish even when spawning
    // is switched off.
    for (auto particle = particles_.begin(); particle != particles_.end();)
        particle = Age(*particle, seconds) ? particle + 1 : particles_.erase(particle);
    // An interval of 0 or less must not reach the loop below, which would then never use up its
    // timer.
    if (particleSprites.empty() || spawnInterval <= 0) return;
    // A long frame can owe several leaves: a timer of 0.3 plus 0.9 s at an interval of 0.5 makes
    // two and keeps 0.2. At maxParticles one interval is spent without a leaf and the loop ends
    // for this frame.
    for (spawnTimer_ += seconds; spawnTimer_ >= spawnInterval;) {
        spawnTimer_ -= spawnInterval;
        if (std::ssize(particles_) >= maxParticles) break;
        CreateParticle();
    }
}

// Poses a leaf for its age and returns whether it lives on. On false the caller must erase the
// entry, because its object is already gone or has just been handed to Destroy.
bool WiltEffect::Age(ParticleData& particle, float seconds) const {
    if (!particle.Renderer) return false;
    particle.Elapsed += seconds;
    const float t = Clamp01(particle.Elapsed / particle.Lifetime);
    // Growth fills only the first part of the life: with a ratio of 0.4 it is complete at t = 0.4.
    // A ratio of 0 or less shows the end scale from the start.
    const float growth = growthDurationRatio > 0 ? SmoothStep(t / growthDurationRatio) : 1;
    engine::Transform& leaf = particle.Renderer->Transform();
    // The sideways sway makes one full sine turn over a lifetime, whatever its length. The rise
    // uses elapsed seconds instead, so leaves that live longer climb higher.
    leaf.SetLocalPosition(particle.StartLocalPosition +
                          Vector3{particle.HorizontalDrift * exact::Sin(particle.DriftPhase + t * kTurn),
                                  particle.FloatSpeed * particle.Elapsed, 0});
    leaf.SetLocalScale(Vector3::One() * Lerp(particle.StartScale, particle.EndScale, growth));
    particle.Renderer->SetColor(Color::White().WithAlpha(startAlpha * (1 - ShareAfter(fadeStartRatio, t))));
    if (t >= 1) World().Destroy(leaf.Object());
    return t < 1;
}

void WiltEffect::CreateParticle() {
    Random& random = Random::Shared();
    SceneObject& leaf = World().Create("WiltParticle", &Object());
    leaf.SetLayer(Object().Layer());
    const float angle = random.Range(0.0f, kTurn);
    // Picks a spot in a ring: spawnRadius 1 with an inner ratio of 0.4 gives distances from 0.4 to
    // 1, leaving the middle free.
    const float radius = random.Range(spawnRadius * spawnInnerRadiusRatio, spawnRadius);
    leaf.Transform().SetLocalRotation(Quaternion::FromZ(random.Range(0.0f, 360.0f)));
    auto& renderer = leaf.Add<SpriteRenderer>();
    renderer.SetSprite(random.Pick(particleSprites));
    const auto* source = TryGet<SpriteRenderer>();
    // Draws the leaf one step above this object's own sprite, and takes over its layer and
    // material when there is one.
    renderer.SetSortingOrder(source ? source->SortingOrder() + 1 : 1);
    if (source) {
        renderer.SetSharedMaterial(source->AssignedMaterial());
        renderer.SetSortingLayer(source->SortingLayer());
    }
    // The random factors keep leaves from moving alike: a lifetime of 2 s becomes 1.7 to 2.3 s.
    // The lower limit of 0.01 matters because Age divides by Lifetime.
    particles_.push_back({.Renderer = renderer,
                          .StartLocalPosition = {exact::Cos(angle) * radius, exact::Sin(angle) * radius, 0},
                          .StartScale = random.Range(startScaleRange.x, startScaleRange.y),
                          .EndScale = random.Range(endScaleRange.x, endScaleRange.y),
                          .Lifetime = std::max(particleLifetime * random.Range(0.85f, 1.15f), 0.01f),
                          .FloatSpeed = floatSpeed * random.Range(0.85f, 1.15f),
                          .HorizontalDrift = horizontalDrift * random.Range(0.7f, 1.2f),
                          .DriftPhase = random.Range(0.0f, kTurn)});
    // Ageing by 0 seconds sets position, scale and alpha straight away. Without it the leaf would
    // sit at the parent's origin, unscaled and not yet tinted, until the next update.
    Age(particles_.back(), 0);
}

}  // namespace game
