/*
 * Opens and closes a window that takes hold of input, sound and, if its manner says so, the game.
 * Open enters place_, locks input, pauses and lets the content grow. Close gives these back at
 * once through ReleaseGame, while the content is still shrinking, and OnDisable does the same
 * without a tween. place_ alone tells whether the window is open. Open, Close and OnLateUpdate
 * share scaleTween_, so that one of them at a time sets the scale.
 */
#include "meta/modal_window.h"

#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/time_manager.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {
namespace {

constexpr const char* kMuffledMix = "snapshot:/UI_Open_Filter";
constexpr float kScreenMargin = 40, kLeastContentScale = 0.1f;

}  // namespace

REGISTER_TYPE(ModalWindow)
    .Field("content", &ModalWindow::content)
    .Field("dimBackground", &ModalWindow::dimBackground)
    .Field("closeButton", &ModalWindow::closeButton)
    .Field("animationDuration", &ModalWindow::animationDuration)
    .Field("openEase", &ModalWindow::openEase)
    .Field("closeEase", &ModalWindow::closeEase);

SceneObject* ModalWindow::Create(std::string_view templatePath, const char* missingTemplateError) {
    const Ref<SceneObject> original = Load<SceneObject>(templatePath);
    if (!original) {
        GameLog::LogError(missingTemplateError);
        return nullptr;
    }
    SceneObject& window = Instantiate(*original);
    window.SetName(original->Name());
    window.Get<Canvas>().SetCamera(engine::World::Current().Module<Cameras>().Main());
    return &window;
}

void ModalWindow::OnCreate() {
    Show(false);
    subscriptions_ += closeButton->clicked.listeners.Subscribe(this, &ModalWindow::Close);
    subscriptions_ += dimBackground->clicked.listeners.Subscribe([this] {
        // While it grows, a click on the window itself still meets what lies behind it.
        if (!scaleTween_.IsActive()) Close();
    });
    subscriptions_ += Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) {
        if (IsOpen()) RefreshTexts();
    });
}

void ModalWindow::Show(bool isShown) {
    if (content) content->SetActive(isShown);
    if (dimBackground) dimBackground->Object().SetActive(isShown);
}

// Takes the tighter of the two sides. A body of 1000 x 500 on a screen of 840 x 640 has 800 x 600
// of room, so 0.8 and 1.2 give 0.8. A small body isn't enlarged, and a screen narrower than the
// margin ends at 0.1 and not below zero.
float ModalWindow::ContentScale() const {
    const RectTransform *body = content->Transform().TryRect(), *screen = Transform().TryRect();
    if (!body || !screen || body->Size().x <= 0 || body->Size().y <= 0) return 1;
    const Vector2 room = screen->Size() - Vector2{kScreenMargin, kScreenMargin};
    return Clamp(std::min(room.x / body->Size().x, room.y / body->Size().y), kLeastContentScale, 1.0f);
}

void ModalWindow::Open() {
    if (!IsActiveAndEnabled() || !place_.Enter()) return;
    GameplayInputGate::LockAll(this);
    TimeManager* time = TimeManager::TryGetExisting();
    // Remembered, so that closing doesn't resume a game that something else had paused before.
    pausedByThisPanel_ = manner_.pausesGame && time && !time->IsPaused();
    if (pausedByThisPanel_) time->PauseGame();

    // A closing tween that ran on would hide the reopened window when it completes.
    scaleTween_.Kill();
    Show(true);
    OnOpened();
    VerticalListKeyboardNavigation::DisableAutomaticButtonNavigation(Object());
    content->Transform().SetLocalScale({});
    // On unscaled time, since the window may just have stopped the game's own.
    scaleTween_ =
        ScaleTo(content->Transform(), ContentScale(), animationDuration).SetEase(openEase).SetUnscaled();
    Audio::AudioManager::Instance().PlayOneShotSFX(manner_.openSound);
    if (manner_.mufflesSound) Audio::AudioManager::Instance().StartSnapshot(kMuffledMix, 1);
}

void ModalWindow::Close() {
    if (!IsOpen()) return;
    // Comes before ReleaseGame, so the derived window hears of it while the place is still held.
    OnClosing();
    ReleaseGame();
    scaleTween_.Kill();
    scaleTween_ = ScaleTo(content->Transform(), 0, animationDuration)
                      .SetEase(closeEase)
                      .SetUnscaled()
                      .OnComplete([this] { Show(false); });
    Audio::AudioManager::Instance().PlayOneShotSFX(manner_.closeSound);
}

// The screen can change its size while the window is open.
void ModalWindow::OnLateUpdate() {
    // While a tween runs the scale belongs to it, and setting it here would cut the movement
    // short.
    if (!IsOpen() || scaleTween_.IsActive()) return;
    const Vector3 scale = Vector3::One() * ContentScale();
    if (content->Transform().LocalScale() != scale) content->Transform().SetLocalScale(scale);
}

void ModalWindow::OnDisable() {
    // After Close this is skipped although the content may still be shrinking, so OnClosing isn't
    // called a second time.
    if (IsOpen()) OnClosing();
    ReleaseGame();
    scaleTween_.Kill();
    Show(false);
}

void ModalWindow::ReleaseGame() {
    // Both Close and OnDisable come here. Leave lets the rest run only when there was a place to
    // give up, so one opening is undone once.
    if (!place_.Leave()) return;
    GameplayInputGate::UnlockAll(this);
    TimeManager* time = TimeManager::TryGetExisting();
    if (time && pausedByThisPanel_) time->ResumeGame();
    if (manner_.mufflesSound) Audio::AudioManager::Instance().StopSnapshot(kMuffledMix, true);
}

}  // namespace game
