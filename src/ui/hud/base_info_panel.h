#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

namespace game {

class RankingPanel;

// The row of buttons at the top of a run.
class BaseInfoPanel : public Component {
public:
    Ref<RankingPanel> rankingPanel;

    void OnCreate() override;
};

// Switches between normal speed and half as fast again. Its label follows the speed, whoever sets it.
class SwitchSpeedButton : public Component {
public:
    static constexpr float kFastSpeed = 1.5f;

    // Whether the player has chosen the higher speed for the current run. A scene begins without it.
    static bool IsRunFast();

    float ToggleToNextTimeScale();
    void OnSwitchGameSpeed(float timeScale);

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { speedSubscription_.Disconnect(); }

private:
    void OnClick();

    Subscription speedSubscription_;
    bool isFast_ = false;
};

// Opens the ranking of the towers' damage.
class RankingButton : public Component, public PointerEnterHandler {
public:
    void OnCreate() override;
    void OnUpdate() override;
    void OnPointerEnter(PointerEvent* event) override;

private:
    void OnClick();
};

}  // namespace game
