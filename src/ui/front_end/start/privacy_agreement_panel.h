#pragma once

#include "core/prelude.h"
#include "engine/base/rect.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/ui/pointer/pointer_handlers.h"
#include "ui/widgets/windows/open_window.h"

namespace engine {
class Button;
class CanvasGroup;
class Label;
class ScrollView;
class TextAsset;
}  // namespace engine

namespace game {

// Whether the player has accepted the privacy policy and the licence, and the window that asks where the
// platform has no screen of its own for it. The title and the login wait for the answer.
class PrivacyAgreementPanel : public Component, public PointerClickHandler {
public:
    static constexpr std::string_view PrefabPath = "Prefabs/UI/PrivacyAgreementPanel";
    static constexpr std::string_view ConsentKey = "PrivacyAgreement.AcceptedVersion";
    static constexpr std::int32_t CurrentVersion = 1;

    Ref<SceneObject> safeArea, panel;
    Ref<CanvasGroup> panelGroup;
    // May hold the links "eula" and "privacy".
    Ref<Label> body;
    Ref<TextAsset> agreement;
    // Shown instead to those who read Chinese.
    Ref<TextAsset> chineseAgreement;
    Ref<ScrollView> scroll;
    Ref<Button> disagreeButton, agreeButton;

    // The platform is asked once in a process.
    static bool HasAccepted();
    static bool RequiresConsent() { return !HasAccepted(); }
    static bool IsOpen();
    static void SaveAcceptance();
    // Ends once the player has accepted.
    static Routine EnsureAccepted();
    static void ResetSession();

    void Accept();
    // Quits the game.
    void Decline();

    void OnPointerClick(PointerEvent* event) override;
    void OnCreate() override;
    void OnStart() override { StartRoutine(FadeIn()); }
    void OnLateUpdate() override;
    void OnDestroy() override;

private:
    Routine FadeIn();
    void FitLayout();

    // Escape answers nothing.
    OpenWindow place_{[] {}};
    bool closing_ = false;
    Rect lastSafeArea_;
    Vector2 lastScreenSize_;
};

}  // namespace game
