#pragma once

#include <string_view>

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/tween/tween.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "ui/widgets/windows/open_window.h"

namespace game {

// A window on a canvas of its own that holds the player's input while it is open, and mostly the game too. It
// gives both back also when it is switched off or its scene ends.
class ModalWindow : public Component {
public:
    Ref<SceneObject> content;
    // A click on it closes the window.
    Ref<Button> dimBackground;
    Ref<Button> closeButton;
    float animationDuration = 0.3f;
    Ease openEase = Ease::OutBack, closeEase = Ease::InBack;

    void OnCreate() override;
    void OnLateUpdate() override;
    void OnDisable() override;

    virtual void Open();
    void Close();
    bool IsOpen() const { return place_.IsOpen(); }

protected:
    struct Manner {
        AudioKey openSound = AudioKey::_SFX_Interact_ItemUnlocker_Open;
        AudioKey closeSound = AudioKey::_SFX_Interact_ItemUnlocker_Close;
        bool pausesGame = true;
        bool mufflesSound = false;
        OpenWindow::Manner window = OpenWindow::Manner::Stays;
    };

    explicit ModalWindow(const Manner& manner) : manner_(manner) {}

    template <class T>
    static T* FindOrCreateFrom(std::string_view templatePath, const char* missingTemplateError) {
        if (T* window = engine::World::Current().FindFirst<T>(true)) return window;
        SceneObject* made = Create(templatePath, missingTemplateError);
        return made ? made->TryGet<T>() : nullptr;
    }

    virtual void OnOpened() = 0;
    virtual void OnClosing() {}
    // Called while it is open, when the language changes.
    virtual void RefreshTexts() = 0;

    SubscriptionBag subscriptions_;

private:
    static SceneObject* Create(std::string_view templatePath, const char* missingTemplateError);
    // The scale at which the content fits the screen.
    float ContentScale() const;
    void Show(bool isShown);
    void ReleaseGame();

    Manner manner_;
    OpenWindow place_{[this] { Close(); }, manner_.window};
    Tween scaleTween_;
    bool pausedByThisPanel_ = false;
};

}  // namespace game
