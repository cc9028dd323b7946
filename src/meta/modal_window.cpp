#include "meta/modal_window.h"

#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/time_manager.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {
namespace {

constexpr const char* kMuffledMix = "snapshot:/UI_Open_Filter";

}  // namespace

REGISTER_TYPE(ModalWindow)
    .Field("content", &ModalWindow::content)
    .Field("dimBackground", &ModalWindow::dimBackground)
    .Field("closeButton", &ModalWindow::closeButton)
    .Field("animationDuration", &ModalWindow::animationDuration);

SceneObject* ModalWindow::Create(std::string_view templatePath) {
    const Ref<SceneObject> original = Load<SceneObject>(templatePath);
    if (!original) {
        GameLog::LogError(Format("The window '{0}' is missing.", templatePath));
        return nullptr;
    }
    SceneObject& window = Instantiate(*original);
    window.SetName(original->Name());
    window.Get<Canvas>().SetCamera(engine::World::Current().Module<Cameras>().Main());
    return &window;
}

void ModalWindow::OnCreate() {
    Show(false);
    for (const Ref<Button>& button : {dimBackground, closeButton})
        subscriptions_ += button->clicked.listeners.Subscribe(this, &ModalWindow::Close);
    subscriptions_ += Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) {
        if (isOpen_) RefreshTexts();
    });
}

void ModalWindow::Show(bool isShown) {
    content->SetActive(isShown);
    dimBackground->Object().SetActive(isShown);
}

void ModalWindow::Open() {
    if (std::exchange(isOpen_, true)) return;
    GameplayInputGate::LockAll(this);
    TimeManager* time = TimeManager::TryGetExisting();
    pausedByThisPanel_ = time && !time->IsPaused();
    if (pausedByThisPanel_) time->PauseGame();

    KillTweens(*this);
    Show(true);
    OnOpened();
    VerticalListKeyboardNavigation::DisableAutomaticButtonNavigation(Object());
    content->Transform().SetLocalScale({});
    ScaleTo(content->Transform(), 1, animationDuration).SetEase(Ease::OutBack).SetUnscaled().SetTarget(*this);
    Audio::AudioManager::Instance().PlayOneShotSFX(openSound_);
    Audio::AudioManager::Instance().StartSnapshot(kMuffledMix, 1);
}

void ModalWindow::Close() {
    if (!isOpen_) return;
    OnClosing();
    ReleaseGame();
    KillTweens(*this);
    ScaleTo(content->Transform(), 0, animationDuration)
        .SetEase(Ease::InBack)
        .SetUnscaled()
        .SetTarget(*this)
        .OnComplete([this] { Show(false); });
    Audio::AudioManager::Instance().PlayOneShotSFX(closeSound_);
}

void ModalWindow::ReleaseGame() {
    if (!std::exchange(isOpen_, false)) return;
    GameplayInputGate::UnlockAll(this);
    TimeManager* time = TimeManager::TryGetExisting();
    if (time && pausedByThisPanel_) time->ResumeGame();
    Audio::AudioManager::Instance().StopSnapshot(kMuffledMix, true);
}

}  // namespace game
