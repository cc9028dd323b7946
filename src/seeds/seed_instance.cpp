/*
 * Moves, turns and scales a single seed or fruit object through its launch, disappearance,
 * transformation and breathing. OnUpdate plays one of them at a time: the launch or disappear
 * curve goes first, then the transformation, then the breathing. Play is the common reset: it
 * installs an animation and drops whatever else was running, so anything that belongs to the new
 * one has to be set after it. While a runtime handle is bound, each update ends by sending the
 * object's position to the seed world.
 */
#include "seeds/seed_instance.h"

#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/tween/ease.h"
#include "field/physics2d/light_collider.h"
#include "seeds/seed_world_driver.h"

namespace game {

namespace {

// In durations of the transformation. A bounce follows.
constexpr float kTransformEnd = 1.25f;
// In seconds, so unlike the transformation the bounce keeps its length when transformDuration
// changes.
constexpr float kPunchSeconds = 0.2f;

}  // namespace

REGISTER_TYPE(SeedInstance)
    .Field("launchDistance", &SeedInstance::launchDistance)
    .Field("launchHeight", &SeedInstance::launchHeight)
    .Field("launchDuration", &SeedInstance::launchDuration)
    .Field("breathScale", &SeedInstance::breathScale)
    .Field("breathDuration", &SeedInstance::breathDuration)
    .Field("enableRandomRotation", &SeedInstance::enableRandomRotation)
    .Field("randomRotationRange", &SeedInstance::randomRotationRange)
    .Field("fruitColliderRadius", &SeedInstance::fruitColliderRadius)
    .Field("transformDuration", &SeedInstance::transformDuration);

void SeedInstance::OnCreate() {
    DisableCollisionProxies();
}

void SeedInstance::DisableCollisionProxies() {
    if (auto* collider = Object().TryGetBelow<CircleCollider>(true)) collider->SetEnabled(false);
    if (auto* collider = TryGet<LightCircleCollider2D>()) collider->SetEnabled(false);
}

void SeedInstance::MakeOpaque() {
    if (auto* picture = Object().TryGetBelow<SpriteRenderer>(true))
        picture->SetColor(picture->Color().WithAlpha(1));
}

void SeedInstance::BindRuntime(SeedHandle handle) {
    runtimeHandle_ = handle;
    DisableCollisionProxies();
}

void SeedInstance::Play(const SeedAnimationState& animation) {
    animation_ = animation;
    breathesAfterwards_ = false;
    breathingSince_.reset();
    transformingSince_.reset();
}

// Takes the range in either order. With random rotation off it still sets the angle, to 0, and the
// result serves callers as the angle to rest at.
float SeedInstance::TurnAtRandom() {
    const auto [least, most] = std::minmax(randomRotationRange.x, randomRotationRange.y);
    const float degrees = enableRandomRotation ? Random::Shared().Range(least, most) : 0;
    Transform().SetLocalAngle(degrees);
    return degrees;
}

void SeedInstance::InitializeAsSeed(bool isEnhanced, std::int32_t baseDamage, const SeedSource& source) {
    Play({});
    MakeOpaque();
    DisableCollisionProxies();
    data = {};
    data.IsEnhanced = isEnhanced;
    data.SeedBaseDamage = std::max(0, baseDamage);
    data.SetSource(source.Completed());
}

void SeedInstance::BecomeFruit(Sprite* fruitSprite, std::int32_t damage, const SeedSource& source,
                               bool isEnhanced, std::int32_t splitFruitDamage, bool playTransformAnimation) {
    // Comes before SetSource, which then writes the fruit's source and leaves the seed's in place.
    data.IsFruit = true;
    data.IsEnhanced = isEnhanced;
    data.Damage() = {damage, splitFruitDamage, damage, splitFruitDamage};
    data.SetSource(source.Completed());
    SetSprite(fruitSprite);
    Transform().SetLocalScale(Vector3::One());
    MakeOpaque();
    DisableCollisionProxies();
    restingRotationZ_ = TurnAtRandom();
    // Play clears transformingSince_, so the transformation can only be started after it.
    Play({});
    if (playTransformAnimation) transformingSince_ = Clock().Time();
}

// Slower than in the seed world: it stays small until it has turned half round, and only then pops up.
void SeedInstance::PoseTransformation(float seconds) {
    // A duration of 0 goes straight to the end pose, size 1 and no turn, and the bounce starts at
    // once.
    const float t = transformDuration > 0 ? seconds / transformDuration : kTransformEnd;
    const auto phase = [t](Ease ease, float begin, float end) {
        return Evaluate(ease, Clamp01((t - begin) / (end - begin)));
    };
    // The size falls from 1 to 0.3 at t = 0.25, holds until 0.5, has reached 1.4 at 0.95 and
    // settles at 1 at 1.25.
    const float size = 1 - 0.7f * phase(Ease::InQuad, 0, 0.25f) + 1.1f * phase(Ease::OutBack, 0.5f, 0.95f) -
                       0.4f * phase(Ease::InOutSine, 0.95f, kTransformEnd);
    // Reaches half a turn at t = 0.5 and takes it back between 0.95 and 1.25, so the fruit ends at
    // its resting rotation.
    const float turn = phase(Ease::OutQuad, 0, 0.5f) - phase(Ease::OutQuad, 0.95f, kTransformEnd);
    // Negative until the transformation is over. With a duration of 0.35 the bounce runs from
    // 0.4375 to 0.6375 seconds.
    const float punch = (seconds - kTransformEnd * transformDuration) / kPunchSeconds;
    const Vector2 scale =
        punch < 0 ? Vector2::One() * size : Vector2::One() + SeedAnimationState::ResolvePunchScale(punch);
    Transform().SetLocalScale({scale, 1});
    Transform().SetLocalAngle(restingRotationZ_ + 180 * turn);
    if (punch >= 1) transformingSince_.reset();
}

void SeedInstance::LaunchFrom(Vector3 origin, std::optional<Vector3> landPos, bool startBreathingOnLand) {
    Transform().SetPosition(origin);
    Transform().SetLocalScale({});
    const Vector2 target =
        landPos ? landPos->XY() : SeedAnimationState::ResolveRandomLaunchTarget(origin.XY(), launchDistance);
    Play(SeedAnimationState::CreateLaunchAnimation(Clock().Time(), origin.XY(), target, TurnAtRandom()));
    // Set after Play, which replaces animation_ and clears breathesAfterwards_.
    animation_.Duration = launchDuration;
    animation_.ArcHeight = launchHeight;
    breathesAfterwards_ = startBreathingOnLand;
}

void SeedInstance::StartBreathing() {
    breathingSince_ = Clock().Time();
}

void SeedInstance::SetSprite(Sprite* sprite) {
    if (!sprite) return;
    if (auto* picture = Object().TryGetBelow<SpriteRenderer>(true))
        picture->SetSprite(sprite);
    else
        GameLog::LogWarningFormat("[SeedInstance] {0} has no SpriteRenderer.", Name());
}

void SeedInstance::ClearForCombatEnd() {
    DisableCollisionProxies();
    // Once unbound, the shrinking object no longer moves an entity of the seed world.
    UnbindRuntime();
    Play(SeedAnimationState::CreateDisappearAnimation(Clock().Time(), Transform().LocalScale().XY()));
}

void SeedInstance::NotifyWorldConsumed() {
    DisableCollisionProxies();
    UnbindRuntime();
    World().Destroy(Object());
}

void SeedInstance::OnUpdate() {
    engine::Transform& place = Transform();
    // The kind is kept from before Advance, which sets it to None at the end: without the copy a
    // landing could not be told from a finished disappearance.
    if (const SeedAnimationKind kind = animation_.Kind; kind != SeedAnimationKind::None) {
        SeedRenderState pose{.Position = place.Position().XY(), .Rotation = place.LocalAngle()};
        animation_.Advance(Clock().Time(), pose);
        place.SetPosition({pose.Position, place.Position().z});
        place.SetLocalAngle(pose.Rotation);
        place.SetLocalScale({pose.Scale, 1});
        if (animation_.Kind == SeedAnimationKind::None) {
            if (kind == SeedAnimationKind::Disappear) World().Destroy(Object());
            if (breathesAfterwards_) StartBreathing();
        }
    } else if (transformingSince_) {
        PoseTransformation(static_cast<float>(Clock().Time() - *transformingSince_));
    } else if (breathingSince_) {
        place.SetLocalScale(Vector3::One() *
                            SeedAnimationState::ResolveBreathScale(Clock().Time() - *breathingSince_,
                                                                   breathScale, breathDuration));
    }
    // Comes after the posing, so the world gets the position of this update, also when something
    // else has moved the object.
    if (runtimeHandle_.IsValid()) SeedWorldDriver::TryUpdatePosition(runtimeHandle_, place.Position().XY());
}

}  // namespace game
