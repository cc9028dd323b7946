#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace engine {
class Label;
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class LightPhysicsShooterDemoBootstrap;

// Lets a figure's picture hop and lean while its object moves, and look where it goes or at its target.
class LightPhysicsShooterDemoGait final : public Component {
public:
    float hopHeight = 0.09f;
    float leanDegrees = 6;
    float stepsPerUnit = 1.6f;
    Ref<class Transform> target;

    void OnCreate() override;
    void OnStart() override;
    void OnLateUpdate() override;

private:
    // Full size. Figures appear within sight of the player, so they pop up.
    Vector3 scale_;
    float grown_ = 0;
    Vector2 lastPosition_, velocity_;
    float phase_ = 0;
    // 0 standing … 1 walking.
    float walking_ = 0;
};

// A cloud that swells, fades and is gone.
class LightPhysicsShooterDemoPuff final : public Component {
public:
    static void Show(SceneObject& near, const Ref<Sprite>& picture, int sortingOrder);
    void OnUpdate() override;

private:
    float age_ = 0;
};

// Shows on its label how many enemies were beaten.
class LightPhysicsShooterDemoScore final : public Component {
public:
    Ref<LightPhysicsShooterDemoBootstrap> game;
    void OnUpdate() override;

private:
    int shown_ = -1;
};

}  // namespace game
