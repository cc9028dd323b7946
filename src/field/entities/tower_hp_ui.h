#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/event.h"
#include "engine/scene/routine.h"

namespace engine {
class CanvasGroup;
class Image;
}  // namespace engine

namespace game {

class TowerBase;

// A health bar inside a tower's template. It appears when the tower is hit and fades a while later.
class TowerHPUI final : public Component {
public:
    Ref<Image> hpBar;
    Ref<CanvasGroup> canvasGroup;
    // The fade takes one second divided by this.
    float fadeSpeed = 1;
    // Seconds from the last hit until the fade begins.
    float hideDelay = 2;
    Color fullHpColor{0, 1, 0, 1};
    Color lowHpColor{1, 0, 0, 1};

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override { subscriptions_.Clear(); }

private:
    void UpdateHPBar();
    void OnDamaged();
    void SetAlpha(float alpha);
    Routine FadeOut();

    Ref<TowerBase> tower_;
    RoutineHandle hideRoutine_;
    double fadeStartTime_ = 0;
    float fadeProgress_ = 0;
    SubscriptionBag subscriptions_;
};

}  // namespace game
