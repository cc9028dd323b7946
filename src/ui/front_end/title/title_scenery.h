#pragma once

#include "core/scene/singleton.h"
#include "engine/registry/operations.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

// Whether it is day where the player sits. It looks at the clock once.
class DayNightManager : public Singleton<DayNightManager> {
public:
    std::int32_t dayStartHour = 6, nightStartHour = 18;
    bool debugMode = false;
    std::int32_t debugHour = 12;

    bool IsDaytime() const { return IsHourInDaytime(currentHour_); }
    std::int32_t CurrentHour() const { return currentHour_; }
    bool IsHourInDaytime(std::int32_t hour) const;
    void UpdateTimeState();

    void OnCreate() override;

private:
    std::int32_t currentHour_ = 0;
};

// Runs one of its two lists as it starts.
class DayNightLight : public Component {
public:
    OperationList onDaytime, onNighttime;

    void OnStart() override;
};

// Scatters its children in depth.
class RandomOffsetZ : public Component {
public:
    float minOffset = -1, maxOffset = 1;

    void OnCreate() override;
};

// Turns its children at random; their own children stay upright.
class RandomRotateWithCounter : public Component {
public:
    float minAngle = 0, maxAngle = 360;
    bool rotateOnAwake = true;

    void ApplyRandomRotation();
    void OnCreate() override;
};

// Draws what stands further back behind what stands in front.
class ZSorting : public Component {
public:
    float sortPrecision = 100;
    std::int32_t sortingOrderOffset = 0;
    Ref<SpriteRenderer> spriteRenderer;

    void OnUpdate() override;
};

// Gives a canvas in the world the main camera.
class FindCameraForCanvas : public Component {
public:
    void OnCreate() override;
};

// A background that is as wide as a text, and a little more.
class MatchRectWidthWithOffset : public Component {
public:
    Ref<SceneObject> targetRect;
    float widthOffset = 0;

    void ApplyWidth();
    void OnEnable() override;
    void OnUpdate() override { ApplyWidth(); }
    void OnDisable() override;
};

// Draws the shot on its object back on narrow screens, so that the logo stays whole.
class StageFraming : public Component {
public:
    // What must be seen, from the middle.
    Vector2 halfSize{9.6f, 5.4f};

    void OnUpdate() override;
};

}  // namespace game
