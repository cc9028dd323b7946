#include "seeds/seed_instance.h"

#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/physics2d/light_collider.h"
#include "seeds/seed_world_driver.h"

namespace game {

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
    if (auto* collider = TryGet<LightCircleCollider2D>()) collider->SetEnabled(false);
}

void SeedInstance::Play(const SeedAnimationState& animation) {
    animation_ = animation;
    breathesAfterwards_ = false;
    breathingSince_.reset();
}

float SeedInstance::TurnAtRandom() {
    const auto [least, most] = std::minmax(randomRotationRange.x, randomRotationRange.y);
    const float degrees = enableRandomRotation ? Random::Shared().Range(least, most) : 0;
    Transform().SetLocalAngle(degrees);
    return degrees;
}

void SeedInstance::InitializeAsSeed(bool isEnhanced, std::int32_t baseDamage, const SeedSource& source) {
    Play({});
    const SeedHandle handle = std::exchange(data, {}).Handle;
    data.Handle = handle;
    data.IsEnhanced = isEnhanced;
    data.SeedBaseDamage = std::max(0, baseDamage);
    data.SetSource(source.Completed());
}

void SeedInstance::BecomeFruit(Sprite* fruitSprite, std::int32_t damage, const SeedSource& source,
                               bool isEnhanced, std::int32_t splitFruitDamage, bool playTransformAnimation) {
    data.IsFruit = true;
    data.IsEnhanced = isEnhanced;
    data.Damage() = {damage, splitFruitDamage, damage, splitFruitDamage};
    data.SetSource(source.Completed());
    SetSprite(fruitSprite);
    Transform().SetLocalScale(Vector3::One());
    const float rotation = TurnAtRandom();
    Play(playTransformAnimation ? SeedAnimationState::CreateTransformAnimation(Clock().Time(), rotation)
                                : SeedAnimationState());
    animation_.Duration = transformDuration;
}

void SeedInstance::LaunchFrom(Vector3 origin, std::optional<Vector3> landPos, bool startBreathingOnLand) {
    Transform().SetPosition(origin);
    Transform().SetLocalScale({});
    const Vector2 target =
        landPos ? landPos->XY() : SeedAnimationState::ResolveRandomLaunchTarget(origin.XY(), launchDistance);
    Play(SeedAnimationState::CreateLaunchAnimation(Clock().Time(), origin.XY(), target, TurnAtRandom()));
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
    UnbindRuntime();
    Play(SeedAnimationState::CreateDisappearAnimation(Clock().Time(), Transform().LocalScale().XY()));
}

void SeedInstance::NotifyWorldConsumed() {
    UnbindRuntime();
    World().Destroy(Object());
}

void SeedInstance::OnUpdate() {
    engine::Transform& place = Transform();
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
    } else if (breathingSince_) {
        place.SetLocalScale(Vector3::One() *
                            SeedAnimationState::ResolveBreathScale(Clock().Time() - *breathingSince_,
                                                                   breathScale, breathDuration));
    }
    if (data.Handle.IsValid()) SeedWorldDriver::TryUpdatePosition(data.Handle, place.Position().XY());
}

}  // namespace game
