#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"

namespace engine {
class CanvasGroup;
class Image;
class LayoutGroup;
class LineLayout;
class LocalizedText;
class TrailRenderer;
}  // namespace engine

namespace game {

// The card that announces a trait of the enemies. It unrolls like a scroll and, once acknowledged, flies into
// the flag of its round. All of this takes real time.
class EnemyEnhanceSelection : public Component {
public:
    // Active only while the card shows or hides.
    Ref<SceneObject> MainRect;
    Ref<Image> BgRect;
    // What scales, moves, turns and fades.
    Ref<CanvasGroup> container;
    Ref<Image> icon;
    Ref<LocalizedText> enhanceName, enhanceDescription, waveNumber;
    Ref<SceneObject> TitleRect;
    // The first holds the title and the body, the second is the body's own.
    Ref<LineLayout> HangingScrollLayoutGroup;
    Ref<LayoutGroup> ScrollBodyLayoutGroup;

    // `round` counts from 0.
    void SetEnemyEnhanceData(std::string_view enemyTagID, std::int32_t round);
    void Show();
    // The scene binds the card's button to this; the run goes on only through it.
    void Hide();
    void SimpleHide();
    bool IsShown() const { return isShown_; }

    static Vector3 QuadraticBezier(Vector3 p0, Vector3 p1, Vector3 p2, float t);

    void OnCreate() override;
    void OnDestroy() override;

private:
    Vector2 PrepareShowLayoutState();
    void RestoreShowLayoutState();
    Tween CreateCurveMoveTween(Vector3 start, Vector3 end, float seconds);
    void PlayHide(Sequence sequence);
    void FinishHide();
    void StartHideTail(Vector3 position);
    void UpdateHideTail(Vector3 position);
    void StopHideTail();

    Tween currentSequence_;
    Ref<TrailRenderer> hideTail_;
    float titleWidth_ = 0;
    bool layoutStateOverridden_ = false;
    bool isShown_ = false;
};

}  // namespace game
