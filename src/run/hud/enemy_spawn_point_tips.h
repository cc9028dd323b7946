#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <vector>

namespace engine {
class CanvasGroup;
}

namespace game {

// One marker on the board's edge: enemies will come from there.
class EnemySpawnPointTipUI : public Component,
                             public PointerEnterHandler,
                             public PointerExitHandler,
                             public PointerClickHandler {
public:
    // After the camera and its canvas have moved.
    static constexpr int kOrder = kCanvasFitOrder + 10;

    Ref<CanvasGroup> body;
    // Its arrow is drawn pointing up.
    Ref<SceneObject> arrowAnchor;
    Ref<SceneObject> tipLabel;
    // Canvas units, and seconds there and back.
    float floatDistance = 5, floatDuration = 1;
    float arrowFloatDistance = 3, arrowFloatDuration = 1;

    // Where a ray from the level's centre leaves the board.
    static Vector2 EdgePoint(float degrees);
    void Initialize(float degrees, Vector3 worldCenter);
    Vector3 TargetWorldPosition() const { return targetWorldPosition_; }

    void OnPointerEnter(PointerEvent* event) override;
    void OnPointerExit(PointerEvent* event) override;
    void OnPointerClick(PointerEvent* event) override;
    void OnLateUpdate() override { Pin(); }

private:
    void HideHint();
    void Pin();
    void FadeBody(float alpha);

    Vector3 targetWorldPosition_;
    bool hasTargetWorldPosition_ = false;
};

// Shows a marker for each direction of the coming wave while the shop is open.
class EnemySpawnPointTipManager : public Component {
public:
    Ref<SceneObject> tipTemplate;
    // The markers' parent; none means the component's own object.
    Ref<SceneObject> uiPanel;

    const std::vector<Ref<EnemySpawnPointTipUI>>& ActiveTips() const { return activeTips_; }

    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    void CreateTipsForCurrentWave();
    void CreateTip(float degrees, Vector3 worldCenter);
    void ClearTips();

    std::vector<Ref<EnemySpawnPointTipUI>> activeTips_;
    // Of the shrines that will draw the wave, as the markers know them.
    std::vector<float> shrineDirections_;
};

}  // namespace game
