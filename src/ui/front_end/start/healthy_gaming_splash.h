#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

namespace engine {
class CanvasGroup;
class Label;
}  // namespace engine

namespace game {

// The advice on healthy play that fills the screen before the title.
class HealthyGamingSplash : public Component {
public:
    static constexpr std::string_view PrefabPath = "Prefabs/UI/HealthyGamingSplash";

    Ref<CanvasGroup> textGroup;
    Ref<SceneObject> safeArea;
    Ref<Label> message;
    // Real seconds.
    float fadeInDuration = 0.5f, readingDuration = 4, fadeOutDuration = 0.5f;

    // Ends at once when it has been shown to its end in this process.
    static Routine PlayOnce();
    static void ResetSession();
    Routine FadeText(float from, float to, float duration);

    void OnCreate() override;
    void OnLateUpdate() override { FitSafeArea(); }

private:
    void FitSafeArea();
};

// The same advice as a line at the bottom of the title.
class MainMenuHealthAdvice : public Component {
public:
    // Centred on the viewport, within all three rectangles.
    static Rect CalculateFooterRect(const Rect& parent, const Rect& viewport, const Rect& safe);

    void OnCreate() override;
    void OnLateUpdate() override;
};

}  // namespace game
