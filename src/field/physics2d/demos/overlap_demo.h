#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace game {

// A box and a circle that turn red while they touch. Put both into a scene and move one.
class LightPhysicsDemoBoxSpawner final : public Component {
public:
    bool autoCreateWorld = true;
    Vector2 worldSize{12, 8};
    float gridCellSize = 1;
    Vector2 boxLocalPosition{-0.35f, 0};
    Vector2 boxSize{1.2f, 1.2f};
    Color boxColor{0.35f, 0.75f, 1, 1};
    Color collidingColor{1, 0, 0, 1};
    int sortingOrder = 0;

    void OnCreate() override;
};

class LightPhysicsDemoCircleSpawner final : public Component {
public:
    bool autoCreateWorld = true;
    Vector2 worldSize{12, 8};
    float gridCellSize = 1;
    Vector2 circleLocalPosition{0.35f, 0};
    float circleRadius = 0.55f;
    Color circleColor{1, 0.8f, 0.35f, 1};
    Color collidingColor{1, 0, 0, 1};
    int sortingOrder = 0;

    void OnCreate() override;
};

// Carries its object to and fro, so that the two part and meet.
class LightPhysicsDemoSway final : public Component {
public:
    Vector2 way{3, 0};
    float seconds = 4;

    void OnStart() override;
    void OnUpdate() override;

private:
    Vector3 start_;
};

}  // namespace game
