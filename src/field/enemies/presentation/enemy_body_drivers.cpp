/*
 * Animates an enemy's body in two independent halves: the tint and scale pulse of hits and plague,
 * and the bob or hover of movement. The effect driver ranks the looks on each tick, a recent hit
 * before plague and plague before none, and the shader driver writes the winner into the sprite's
 * properties. The pulse scales the body's holder, while the motion driver poses the body itself
 * and its shadow. Both work from a stored rest transform, which has to be read while no pose or
 * pulse is applied, or the distortion would become the new rest.
 */
#include "field/enemies/presentation/enemy_body_drivers.h"

#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"

namespace game {
namespace {

const PropertyId kOverlayColor = PropertyIdOf("_OverlayColor");
const PropertyId kOverlayAmount = PropertyIdOf("_OverlayAmount");
const PropertyId kBlendAmount = PropertyIdOf("_BlendAmount");
const PropertyId kBaseColor = PropertyIdOf("_BaseColor");

constexpr Color kFireHitOverlayColor{0.5f, 0.2705882f, 0, 1};
constexpr Color kPoisonHitOverlayColor{0.0229375f, 0.2924528f, 0, 1};
constexpr Color kIceHitOverlayColor{0, 0.4764151f, 0.9528302f, 1};
constexpr float kElementalOverlayAmount = 0.75f;
constexpr float kFlashSeconds = 0.1f;
// As long as the fade in ApplyElementalTint, so the colour has reached zero when the presentation
// ends. A shorter time would cut it off midway.
constexpr float kTemporaryPresentationSeconds = 1;
constexpr float kScalePulseSeconds = 0.2f, kScalePulseAmount = 0.1f;

constexpr float kWalkMoveDuration = 0.8f, kWalkMoveAmplitude = 0.1f, kWalkRotationAmplitude = 8;
constexpr float kFlyMoveDuration = 1, kFlyBaseYOffset = 0.3f, kFlyMoveAmplitude = 0.15f, kFlyTiltZ = 5;
constexpr float kFlyShadowMinScale = 0.8f, kFlyShadowMaxScale = 1;

// The peak of 1.5 comes at 0.3 of the pulse: 0.06 s after the hit the holder stands at 1 + 0.1 *
// 1.5 = 1.15 times its size.
const Curve kScalePulseCurve{{{0, 0}, {0.3f, 1.5f}, {1, 0}}};
// Two bobs for one sway: the body is at its lowest at 0.25 and 0.75 of the cycle, just where the
// tilt is greatest to one side and then the other.
const Curve kWalkMoveCurveY{{{0, 1}, {0.25f, 0}, {0.5f, 1}, {0.75f, 0}, {1, 1}}};
const Curve kWalkRotationCurveZ{{{0, 0}, {0.25f, 1}, {0.75f, -1}, {1, 0}}};
const Curve kFlyMoveCurveY{{{0, 1}, {0.5f, 0}, {1, 1}}};

// None for the hits that flash white.
std::optional<Color> TryGetElementalColor(DamageType type) {
    if (type == DamageType::Fire) return kFireHitOverlayColor;
    if (type == DamageType::Poison) return kPoisonHitOverlayColor;
    if (type == DamageType::Ice) return kIceHitOverlayColor;
    return std::nullopt;
}

// The shader mixes the body toward the overlay, so a dark one would swallow the figure: only its hue is kept.
Color Brightened(const Color& color) {
    // The strongest channel is raised to 0.9 and the rest keep their proportion above a floor of
    // 0.15. The fire colour (0.5, 0.27, 0) becomes about (0.9, 0.56, 0.15). The ice colour peaks
    // at 0.95 and stays as it is, and black has no hue to keep, which also avoids dividing by
    // zero.
    constexpr float kLeastPeak = 0.9f, kLeastChannel = 0.15f;
    const float peak = std::max({color.r, color.g, color.b});
    if (peak <= 0 || peak >= kLeastPeak) return color;
    const auto lift = [&](float channel) {
        return kLeastChannel + (kLeastPeak - kLeastChannel) * channel / peak;
    };
    return {lift(color.r), lift(color.g), lift(color.b), color.a};
}

// Reads the renderer's current values, edits them and writes them back, so that properties the
// change doesn't touch survive. That is how a base colour outlasts the tints laid over it.
template <class Change>
void ChangeProperties(SpriteRenderer* renderer, Change change) {
    if (!renderer) return;
    // Its memory serves every call; what it holds is replaced each time.
    static PropertySet values;
    renderer->ReadProperties(values);
    change(values);
    renderer->ApplyProperties(values);
}

void RemoveTint(PropertySet& values) {
    for (const PropertyId id : {kOverlayColor, kOverlayAmount, kBlendAmount}) values.Remove(id);
}

}  // namespace

// ---- tints

EnemyBodyShaderEffectDriver::EnemyBodyShaderEffectDriver(SpriteRenderer* renderer) : renderer_(renderer) {}

// Takes away the tint properties only; a persistent base colour stays. The check spares a body
// without properties the round trip.
void EnemyBodyShaderEffectDriver::RestoreInitialMaterialValues() {
    if (renderer_ && renderer_->HasProperties()) ChangeProperties(renderer_.Get(), RemoveTint);
}

void EnemyBodyShaderEffectDriver::SetPersistentBaseColor(std::optional<Color> color) {
    ChangeProperties(renderer_.Get(), [&](PropertySet& values) {
        if (color)
            values.SetColor(kBaseColor, *color);
        else
            values.Remove(kBaseColor);
    });
}

void EnemyBodyShaderEffectDriver::ApplyNormalHit(float elapsed) {
    // The flash is over after 0.1 s, though the hit holds its rank for a full second. For the rest
    // of that time the body is untinted and plague still waits.
    if (elapsed >= kFlashSeconds) return RestoreInitialMaterialValues();
    ChangeProperties(renderer_.Get(), [](PropertySet& values) {
        // An elemental overlay may be left from the hit before and would otherwise mix with the
        // white.
        RemoveTint(values);
        values.SetFloat(kBlendAmount, 1);
    });
}

void EnemyBodyShaderEffectDriver::ApplyElementalTint(const Color& color, float elapsed) {
    ChangeProperties(renderer_.Get(), [&](PropertySet& values) {
        values.Remove(kBlendAmount);
        values.SetColor(kOverlayColor, Brightened(color));
        // Starts at 0.75 and falls in a straight line: 0.375 after half a second, zero from one
        // second on.
        values.SetFloat(kOverlayAmount, kElementalOverlayAmount * (1 - Clamp01(elapsed)));
    });
}

// ---- hits and plague

EnemyBodyEffectDriver::EnemyBodyEffectDriver(Transform* bodyHolder, SpriteRenderer* renderer,
                                             ParticleSystem* plaguedParticleSystem)
    : bodyHolder_(bodyHolder), plaguedParticleSystem_(plaguedParticleSystem), shaderEffectDriver_(renderer) {
    if (bodyHolder) bodyHolderTransform_ = SerializeTransform(*bodyHolder);
    StopAllEffects();
}

void EnemyBodyEffectDriver::PlayHitPresentation(DamageType type, double time) {
    // Dropping the series here makes plague start again from its first pulse once the hit is over,
    // instead of resuming in the middle of a fade.
    if (plaguedVisualActive_) PausePlaguedVisual();
    temporary_ = {type, time};
    scalePulseStartTime_ = time;
    Tick(time);
}

void EnemyBodyEffectDriver::SetPlaguedVisual(bool isOn, double time) {
    plaguedVisualActive_ = isOn;
    PausePlaguedVisual();
    Tick(time);
}

void EnemyBodyEffectDriver::PausePlaguedVisual() {
    plaguedSeries_.reset();
    if (plaguedParticleSystem_) plaguedParticleSystem_->StopAndClear();
}

void EnemyBodyEffectDriver::Tick(double time) {
    // Expiry comes before the choice of look, so the tick that ends a hit already shows plague or
    // cleans up. HasActiveEffects is false after that, and a caller that ticks only while it is
    // true would never get to a later cleanup.
    if (temporary_ && time - temporary_->startTime >= kTemporaryPresentationSeconds) temporary_.reset();
    if (temporary_) {
        const auto elapsed = static_cast<float>(time - temporary_->startTime);
        if (const std::optional<Color> color = TryGetElementalColor(temporary_->type))
            shaderEffectDriver_.ApplyElementalTint(*color, elapsed);
        else
            shaderEffectDriver_.ApplyNormalHit(elapsed);
    } else if (plaguedVisualActive_) {
        ApplyPlaguedTint(time);
    } else {
        // Ends a pulse that is still running, as when plague is switched off just after a beat;
        // UpdateScalePulse then puts the holder back.
        scalePulseStartTime_.reset();
        shaderEffectDriver_.RestoreInitialMaterialValues();
    }
    UpdateScalePulse(time);
}

void EnemyBodyEffectDriver::ApplyPlaguedTint(double time) {
    if (!plaguedSeries_) plaguedSeries_ = {.startTime = time};
    const auto age = static_cast<float>(time - plaguedSeries_->startTime);
    const std::int32_t cycle = FloorToInt(age);
    // The index starts at -1, so the first tick counts as a new cycle and pulses at once. At an
    // age of 2.25 s the cycle is 2 and the tint is 0.25 s into its fade. A long frame that skips
    // cycles still gives a single pulse.
    if (std::exchange(plaguedSeries_->cycleIndex, cycle) != cycle) {
        scalePulseStartTime_ = time;
        if (plaguedParticleSystem_) plaguedParticleSystem_->Play();
    }
    shaderEffectDriver_.ApplyElementalTint(kPoisonHitOverlayColor, age - static_cast<float>(cycle));
}

void EnemyBodyEffectDriver::UpdateScalePulse(double time) {
    if (scalePulseStartTime_ && time - *scalePulseStartTime_ >= kScalePulseSeconds)
        scalePulseStartTime_.reset();
    if (!scalePulseStartTime_) return ResetHolder();
    if (!bodyHolder_) return;
    const float progress = static_cast<float>(time - *scalePulseStartTime_) / kScalePulseSeconds;
    bodyHolder_->SetLocalScale(bodyHolderTransform_.LocalScale *
                               (1 + kScalePulseAmount * kScalePulseCurve.Evaluate(progress)));
    bodyHolderScaleDirty_ = true;
}

void EnemyBodyEffectDriver::ResetHolder() {
    // The rest is written back only after a pulse has changed the holder. Without the flag, every
    // tick without a pulse would overwrite what others do to it.
    if (std::exchange(bodyHolderScaleDirty_, false) && bodyHolder_)
        bodyHolderTransform_.ApplyToTransform(*bodyHolder_);
}

void EnemyBodyEffectDriver::RefreshBaseTransforms(double time) {
    // The pulse has to come off before the holder is read, or its swollen scale would be stored as
    // the rest. The tick afterwards lays a running pulse over the new rest.
    ResetHolder();
    if (bodyHolder_) bodyHolderTransform_ = SerializeTransform(*bodyHolder_);
    Tick(time);
}

void EnemyBodyEffectDriver::StopAllEffects() {
    temporary_.reset();
    plaguedVisualActive_ = false;
    PausePlaguedVisual();
    scalePulseStartTime_.reset();
    ResetHolder();
    shaderEffectDriver_.RestoreInitialMaterialValues();
}

// ---- walk and flight

EnemyBodyMotionDriver::EnemyBodyMotionDriver(Transform* body, Transform* shadow)
    : body_(body), shadow_(shadow) {
    RefreshBaseTransforms();
}

void EnemyBodyMotionDriver::RefreshBaseTransforms() {
    // The scale is taken first because StopMoveVisual writes the stored one back and would undo a
    // change from outside. With the bob removed, the whole transform can then be read as the rest.
    if (body_) bodyTransform_.LocalScale = body_->LocalScale();
    if (isPlaying_) StopMoveVisual();
    if (body_) bodyTransform_ = SerializeTransform(*body_);
    if (shadow_) shadowTransform_ = SerializeTransform(*shadow_);
}

void EnemyBodyMotionDriver::PlayCurrentMoveVisual() {
    if (isFrozen_ || !body_) return;
    // Puts the body back to its rest and the cycle to 0, so a call during movement starts afresh
    // with newly drawn multipliers.
    StopMoveVisual();
    isPlaying_ = true;
    heightMultiplier_ = Random::Shared().Range(isFlyingMovement_ ? 0.7f : 0.8f, 1.0f);
    secondMultiplier_ = Random::Shared().Range(isFlyingMovement_ ? 0.8f : 0.5f, 1.0f);
    ApplyPose();
}

void EnemyBodyMotionDriver::StopMoveVisual() {
    isPlaying_ = false;
    cycle_ = 0;
    if (body_) {
        // The weapon's punch may be scaling the body.
        KillTweens(*body_);
        bodyTransform_.ApplyToTransform(*body_);
        body_->SetLocalScale(bodyTransform_.ScaleFacing(currentFlip_));
    }
    if (shadow_) shadowTransform_.ApplyToTransform(*shadow_);
}

void EnemyBodyMotionDriver::Advance(float seconds) {
    if (!isPlaying_ || !body_) return;
    // Wraps round and keeps the remainder: a walk at 0.95 that advances 0.08 s goes to 1.05 and so
    // to 0.05.
    cycle_ = Repeat(cycle_ + seconds / (isFlyingMovement_ ? kFlyMoveDuration : kWalkMoveDuration), 1);
    ApplyPose();
}

// Expects a body; the callers have checked for one. The pose is built from the rest each time, not
// from the last pose, so errors don't add up.
void EnemyBodyMotionDriver::ApplyPose() {
    float height = heightMultiplier_ * kWalkMoveAmplitude * kWalkMoveCurveY.Evaluate(cycle_);
    float tilt = secondMultiplier_ * kWalkRotationAmplitude * kWalkRotationCurveZ.Evaluate(cycle_);
    if (isFlyingMovement_) {
        height = kFlyBaseYOffset + heightMultiplier_ * kFlyMoveAmplitude * kFlyMoveCurveY.Evaluate(cycle_);
        tilt = currentFlip_ ? kFlyTiltZ : -kFlyTiltZ;
        // Must not clamp, since the curve overshoots: at its peak of 1.5 the shadow reaches 0.8 +
        // 0.2 * 1.5 = 1.1 before the multiplier.
        const float breath =
            LerpUnclamped(kFlyShadowMinScale, kFlyShadowMaxScale, kScalePulseCurve.Evaluate(cycle_));
        if (shadow_) shadow_->SetLocalScale(shadowTransform_.LocalScale * (secondMultiplier_ * breath));
    }
    body_->SetLocalPosition(bodyTransform_.LocalPosition + Vector3{0, height});
    body_->SetLocalRotation(bodyTransform_.LocalRotation * Quaternion::FromZ(tilt));
}

void EnemyBodyMotionDriver::SetMoveWayToFly() {
    // The flag is set even while frozen, when nothing can play; the thaw then starts the flight.
    isFlyingMovement_ = true;
    PlayCurrentMoveVisual();
}

void EnemyBodyMotionDriver::SetFrozen(bool isFrozen) {
    // Has to change before the call below, because PlayCurrentMoveVisual refuses while it is set.
    isFrozen_ = isFrozen;
    if (isFrozen)
        StopMoveVisual();
    else
        PlayCurrentMoveVisual();
}

std::optional<float> EnemyBodyMotionDriver::TryGetWalkBobFactor() const {
    if (!isPlaying_ || isFlyingMovement_) return std::nullopt;
    // 1 at the top of a bob and 0 at the bottom, without the random height, so it gives the phase
    // and not the distance.
    return kWalkMoveCurveY.Evaluate(cycle_);
}

void EnemyBodyMotionDriver::StopAllEffects() {
    StopMoveVisual();
    // Back to walking and unfrozen, so a body that is enabled again doesn't inherit the last
    // life's movement.
    isFrozen_ = isFlyingMovement_ = false;
}

}  // namespace game
