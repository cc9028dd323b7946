#pragma once

#include "engine/scene/component.h"
#include "seeds/seed_animation.h"

namespace engine {
class Sprite;
}

namespace game {

// Something in the scene that stands for an entity of the seed world.
class ISeedRuntimeProxy {
public:
    virtual ~ISeedRuntimeProxy() = default;
    virtual void BindRuntime(SeedHandle handle) = 0;
    virtual void UnbindRuntime() = 0;
};

// One seed or fruit as an object of its own, for scenes that place one. While it is bound, the seed world's
// entity follows it. It never collides: contact is the seed world's business.
class SeedInstance : public Component, public ISeedRuntimeProxy {
public:
    float launchDistance = SeedAnimationState::LaunchDistance;
    float launchHeight = SeedAnimationState::LaunchHeight;
    float launchDuration = SeedAnimationState::LaunchDuration;
    float breathScale = SeedAnimationState::BreathScale;
    float breathDuration = SeedAnimationState::BreathDuration;
    bool enableRandomRotation = true;
    Vector2 randomRotationRange{0, 360};
    float fruitColliderRadius = 0.4f;
    float transformDuration = SeedAnimationState::TransformDuration;

    // Its kind, damages and sources.
    SeedEventPayload data;

    float RuntimeFruitRadius() const { return fruitColliderRadius; }
    void BindRuntime(SeedHandle handle) override;
    void UnbindRuntime() override { runtimeHandle_ = {}; }
    void InitializeAsSeed(bool isEnhanced = false, std::int32_t baseDamage = 0,
                          const SeedSource& source = {});
    void BecomeFruit(Sprite* fruitSprite, std::int32_t damage = 0, const SeedSource& source = {},
                     bool isEnhanced = false, std::int32_t splitFruitDamage = 0,
                     bool playTransformAnimation = true);
    // Without a landing point it takes one nearby.
    void LaunchFrom(Vector3 origin, std::optional<Vector3> landPos = {}, bool startBreathingOnLand = true);
    void StartBreathing();
    void SetSprite(Sprite* sprite);
    // Shrinks away, and then destroys its object.
    void ClearForCombatEnd();
    void NotifyWorldConsumed();

    void OnCreate() override;
    void OnUpdate() override;

private:
    void Play(const SeedAnimationState& animation);
    float TurnAtRandom();
    void DisableCollisionProxies();
    void MakeOpaque();
    void PoseTransformation(float seconds);

    SeedHandle runtimeHandle_;
    float restingRotationZ_ = 0;
    std::optional<double> transformingSince_;
    SeedAnimationState animation_;
    bool breathesAfterwards_ = false;
    std::optional<double> breathingSince_;
};

}  // namespace game
