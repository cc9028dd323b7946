#pragma once

#include <string_view>

#include "core/prelude.h"
#include "engine/scene/component.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"

namespace game {

// A window on a canvas of its own that pauses the game and holds the player's input while it is open, and
// gives both back also when its scene ends.
class ModalWindow : public Component {
public:
    Ref<SceneObject> content;
    // A click on it closes the window.
    Ref<Button> dimBackground;
    Ref<Button> closeButton;
    float animationDuration = 0.3f;

    void OnCreate() override;
    void OnDestroy() override { ReleaseGame(); }

    virtual void Open();
    void Close();
    bool IsOpen() const { return isOpen_; }

protected:
    ModalWindow(AudioKey openSound, AudioKey closeSound) : openSound_(openSound), closeSound_(closeSound) {}

    template <class T>
    static T* FindOrCreateFrom(std::string_view templatePath) {
        if (T* window = engine::World::Current().FindFirst<T>(true)) return window;
        SceneObject* made = Create(templatePath);
        return made ? made->TryGet<T>() : nullptr;
    }
    template <class T>
    static bool CloseIfOpen() {
        T* window = engine::World::Current().FindFirst<T>(true);
        if (!window || !window->IsOpen()) return false;
        window->Close();
        return true;
    }

    virtual void OnOpened() = 0;
    virtual void OnClosing() {}
    // Called while it is open, when the language changes.
    virtual void RefreshTexts() = 0;

    SubscriptionBag subscriptions_;

private:
    static SceneObject* Create(std::string_view templatePath);
    void Show(bool isShown);
    void ReleaseGame();

    AudioKey openSound_, closeSound_;
    bool isOpen_ = false;
    bool pausedByThisPanel_ = false;
};

}  // namespace game
