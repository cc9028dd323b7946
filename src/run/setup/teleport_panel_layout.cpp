// How the teleporter's window finds its parts, and how it moves. All of it runs on real time.

#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "run/setup/teleport_hints.h"
#include "run/setup/teleport_panel.h"
#include "run/setup/teleport_ui_localization.h"

namespace game {
namespace {

// Opening, the buttons start at 0.05 s and are done at 0.27 s, within the panel's 0.35 s; closing,
// they take 0.22 s of its 0.28 s. Keep them inside, since the callbacks that follow a movement are
// timed by the panel's durations.
constexpr float PANEL_OPEN_DURATION = 0.35f, PANEL_CLOSE_DURATION = 0.28f, EXTRA_BUTTON_DURATION = 0.22f;
constexpr float kButtonDelay = 0.05f, kSpringStartScale = 0.92f;

// Fills only an empty reference, so a part that is already set wins, and a second call with
// another path serves as a fallback for the first. A path that leads nowhere leaves the reference
// empty, which the code using the parts has to check.
template <class T>
void Bind(Ref<T>& part, const SceneObject& root, std::string_view path) {
    SceneObject* found = part ? nullptr : root.FindPath(path);
    if (!found) return;
    if constexpr (std::is_same_v<T, SceneObject>)
        part = found;
    else
        part = found->TryGet<T>();
}

Label* FirstLabelBelow(const Component* part) {
    return part ? part->Object().TryGetBelow<Label>(true) : nullptr;
}

}  // namespace

// The flag is set before the work, so repeated or nested calls return at once. The order counts:
// references first, then the background's own alpha, and the closed look last, because that writes
// the alpha back from bgVisibleAlpha_.
void TeleportPanel::EnsureInitialized() {
    if (std::exchange(isInitialized_, true)) return;
    BindReferences();
    if (bgImage_) bgVisibleAlpha_ = bgImage_->Color().a;
    if (sceneTitleText_) defaultSceneTitleSpacing_ = sceneTitleText_->CharacterSpacing();
    AttachHints();
    PrepareOptions();
    ApplyClosedLook();
}

void TeleportPanel::BindReferences() {
    const SceneObject& root = Object();
    Bind(bgImage_, root, "BG");
    Bind(mainPanelRect_, root, "MainPanel");
    Bind(mainPanelCanvasGroup_, root, "MainPanel");
    Bind(confirmButton_, root, "ConfirmButton");
    Bind(closeButton_, root, "CloseBtn");

    Bind(sceneRect_, root, "MainPanel/Left/Scene");
    Bind(sceneCardsRoot_, root, "MainPanel/Left/Scene/SceneCards");
    Bind(sceneDescriptionRect_, root, "MainPanel/Left/SceneDescFrame");
    Bind(scenePreviewRoot_, root, "MainPanel/Left/Scene/ScenePreviews");
    Bind(sceneLockedOverlay_, root, "MainPanel/Left/Scene/ScenePreviews/SceneLockedOverlay");
    // Two layouts are accepted, with the text inside a viewport or directly in the frame. The
    // first that is found stays.
    Bind(sceneDescText_, root, "MainPanel/Left/Scene/SceneDescFrame/SceneDescViewport/SceneDescText");
    Bind(sceneDescText_, root, "MainPanel/Left/Scene/SceneDescFrame/SceneDescText");
    Bind(sceneTitleText_, root, "MainPanel/Left/Scene/SceneDescFrame/SceneTitleText");
    Bind(unlockEffectText_, root, "MainPanel/Left/Scene/UnlockEffectText");
    Bind(scenePrevButton_, root, "MainPanel/Left/Scene/ScenePrevButton");
    Bind(sceneNextButton_, root, "MainPanel/Left/Scene/SceneNextButton");
    Bind(scenePageDotsRoot_, root, "MainPanel/Left/ScenePageDots");
    // Cards come from whatever children the root has, so their number isn't fixed here. The
    // object's name is the id handed to SelectSceneCard, copied when the card is bound, so
    // renaming it later doesn't change what a click selects.
    for (int index = 0; sceneCardsRoot_ && index < sceneCardsRoot_->ChildCount(); ++index) {
        SceneObject& card = sceneCardsRoot_->Child(index);
        card.GetOrAdd<TeleportSceneCardHover>().Bind(card.FindChild("HighlightFrame"));
        card.GetOrAdd<Button>().clicked.listeners.Add(this,
                                                      [this, id = card.Name()] { SelectSceneCard(id); });
    }

    Bind(difficultyRect_, root, "MainPanel/Left/Difficulty");
    Bind(difficultyBackground_, root, "MainPanel/Left/Difficulty");
    Bind(difficultyText_, root, "MainPanel/Left/Difficulty/DifficultyText");
    Bind(difficultyButton_, root, "MainPanel/Left/Difficulty/CustomDifficultyButton");
    Bind(difficultyLockImage_, root, "MainPanel/Left/Difficulty/DifficultyLock");
    Bind(difficultyPrevButton_, root, "MainPanel/Left/Difficulty/DifficultyPrevButton");
    Bind(difficultyNextButton_, root, "MainPanel/Left/Difficulty/DifficultyNextButton");
    // These two are assigned outright, unlike the parts that go through Bind, so an earlier value
    // is overwritten, with null if there is no label.
    difficultyButtonText_ = FirstLabelBelow(difficultyButton_.Get());
    difficultyRewardText_ = FirstLabelBelow(difficultyLockImage_.Get());

    Bind(modeDescText_, root, "MainPanel/Right/ModeDescFrame/ModeDescViewport/ModeDescText");
    Bind(modeDescText_, root, "MainPanel/Right/ModeDescFrame/ModeDescText");
    for (int number = 1; number <= 4; ++number) {
        // A fresh reference for each number, as Bind would skip one that is filled. A mode's index
        // is its place among the buttons found, which is the number less one when all four are
        // there: ModeButton3 gets index 2.
        Ref<Button> button;
        Bind(button, root, Format("MainPanel/Right/Mode/ModeButton{0}", number));
        if (button) modeButtons_.push_back({button, FirstLabelBelow(button.Get())});
    }
}

void TeleportPanel::AttachHints() {
    // The bubble gets a function rather than a text, so the hint follows the panel's state at the
    // time it is asked for. While ShowsHints says no, the text is empty.
    const auto attach = [this](Button* button, std::function<std::string()> hint, Vector2 offset = {},
                               bool alignsTail = false) {
        if (!button) return;
        button->Object().GetOrAdd<TeleportEntryCostBubble>().Initialize(
            [this, hint = std::move(hint)] { return ShowsHints() ? hint() : ""; }, offset.x, offset.y,
            alignsTail);
    };
    attach(confirmButton_.Get(), [this] { return entryCostHint_; });
    attach(
        difficultyNextButton_.Get(),
        [this] {
            // The button is used without a check because attach drops the hint when there is no
            // button. A locked next difficulty is explained first; the notice of a new one is
            // given only while the button can be pressed.
            if (!difficultyNextButton_->InteractableSelf())
                return TeleportUILocalization::Get("DifficultyUnlockNextHint", "通关该难度后解锁下一难度");
            return HasNewDifficulty() ? TeleportUILocalization::Get("DifficultyNewHint", "") : std::string();
        },
        // High enough to leave the name of the difficulty readable.
        {-10, 26}, true);
    newDifficultyMark_ = MakeNewMark(difficultyNextButton_.Get(), {0, 0});
    for (std::size_t index = 0; index < modeButtons_.size(); ++index) {
        ModeButton& mode = modeButtons_[index];
        // Captures the index and looks the mode up again on each call, since a reference into the
        // vector would dangle if it ever grew.
        attach(mode.button.Get(), [this, index] { return modeButtons_[index].unlockHint; });
        mode.unlockDot = MakeNewMark(mode.button.Get(), {-18, -4});
    }
}

// Makes the mark inactive, as a child of the button, for other code to switch on. Without a
// template or a button it gives null, so users of the mark must allow for that.
Ref<SceneObject> TeleportPanel::MakeNewMark(Button* button, Vector2 offset) const {
    if (!modeUnlockNoticeTemplate || !button) return nullptr;
    SceneObject& mark =
        Instantiate(*modeUnlockNoticeTemplate, {.parent = &button->Object(), .active = false});
    mark.SetName("NewMark");
    RectTransform& rect = mark.Transform().MakeRect();
    // Both anchors are at (1, 1), so the offset counts from that corner whatever the button's
    // size: {-18, -4} moves the mark 18 along x and 4 along y, both negative.
    rect.SetAnchors({1, 1}, {1, 1});
    rect.SetAnchoredPosition(offset);
    return &mark;
}

void TeleportPanel::BindButtonEvents() {
    // std::invoke takes member functions as well as lambdas that expect the window, so all buttons
    // share this one path. Missing buttons are skipped.
    const auto bind = [this](const Ref<Button>& button, auto handler) {
        if (button)
            subscriptions_.Add(
                button->clicked.listeners.Subscribe([this, handler] { std::invoke(handler, this); }));
    };
    bind(scenePrevButton_, &TeleportPanel::OnScenePrevClicked);
    bind(sceneNextButton_, &TeleportPanel::OnSceneNextClicked);
    bind(difficultyPrevButton_, &TeleportPanel::OnDifficultyPrevClicked);
    bind(difficultyNextButton_, &TeleportPanel::OnDifficultyNextClicked);
    bind(difficultyButton_, &TeleportPanel::OnCustomDifficultyClicked);
    bind(confirmButton_, &TeleportPanel::OnConfirmClicked);
    bind(closeButton_, &TeleportPanel::OnCloseClicked);
    // The capture takes the old value and then counts up, before bind looks at the button, so the
    // numbers match the positions in modeButtons_ even if one is empty.
    for (int index = 0; const ModeButton& mode : modeButtons_)
        bind(mode.button, [index = index++](TeleportPanel* window) { window->OnModeClicked(index); });
}

// Reaches only what lies under MainPanel. The confirm and close buttons sit beside it, which is
// why Animate switches them one by one.
void TeleportPanel::SetMainPanelInput(bool takesInput) {
    if (!mainPanelCanvasGroup_) return;
    mainPanelCanvasGroup_->SetInteractable(takesInput);
    mainPanelCanvasGroup_->SetBlocksPointer(takesInput);
}

// Those that grow are hidden at their full size, and shown at none.
void TeleportPanel::SetPartsActive(bool isActive) {
    // One number serves as scale, as group alpha and as factor on the background's alpha. With a
    // visible alpha of 0.6 the background starts at 0 when shown and is put back to 0.6 when
    // hidden.
    const float scale = isActive ? 0 : 1;
    for (SceneObject* part : {mainPanelRect_.Get(), confirmButton_ ? &confirmButton_->Object() : nullptr,
                              closeButton_ ? &closeButton_->Object() : nullptr}) {
        if (!part) continue;
        part->SetActive(isActive);
        part->Transform().SetLocalScale({scale, scale, scale});
    }
    if (mainPanelCanvasGroup_) mainPanelCanvasGroup_->SetAlpha(scale);
    if (!bgImage_) return;
    bgImage_->Object().SetActive(isActive);
    bgImage_->SetColor(bgImage_->Color().WithAlpha(bgVisibleAlpha_ * scale));
}

void TeleportPanel::ApplyClosedLook() {
    place_.Leave();
    SetPartsActive(false);
}

// Builds the movement for both directions, towards 1 or 0. Input is off from the start, and only
// PlayOpen gives it back at the end.
Tween TeleportPanel::Animate(bool isOpening) {
    const float seconds = isOpening ? PANEL_OPEN_DURATION : PANEL_CLOSE_DURATION, end = isOpening ? 1 : 0;
    const Ease ease = isOpening ? Ease::OutBack : Ease::InBack;
    SetMainPanelInput(false);
    Sequence all;
    // Gives the sequence its full length even when parts are missing, so what follows it still
    // waits that long.
    all.AppendInterval(seconds);
    if (bgImage_) all.Insert(0, FadeTo(*bgImage_, bgVisibleAlpha_ * end, seconds));
    if (mainPanelCanvasGroup_) all.Insert(0, FadeTo(*mainPanelCanvasGroup_, end, seconds));
    if (mainPanelRect_) all.Insert(0, ScaleTo(mainPanelRect_->Transform(), end, seconds).SetEase(ease));
    for (const Ref<Button>& button : {confirmButton_, closeButton_}) {
        if (!button) continue;
        button->SetInteractable(isOpening);
        // The delay is multiplied by the end value: 0.05 s when opening, none when closing.
        all.Insert(kButtonDelay * end,
                   ScaleTo(button->Transform(), end, EXTRA_BUTTON_DURATION).SetEase(ease));
    }
    Audio::AudioManager::Instance().PlayOneShotSFX(isOpening
                                                       ? AudioKey::_SFX_Interact_BaseInfo_Setting_Open
                                                       : AudioKey::_SFX_Interact_BaseInfo_Setting_Close);
    // Unscaled, so the window also moves while game time stands still.
    return all.SetUnscaled().LinkTo(Object());
}

void TeleportPanel::PlayOpen() {
    // A close still running has to stop first, or its end would hide the window that was just
    // opened.
    StopAnimations();
    // A window left at scale 0 would keep its parts invisible however far they grow, so it is set
    // back to full size.
    if (const Vector3 scale = Transform().LocalScale();
        Object().Parent() && Approximately(scale.x * scale.y, 0.0f))
        Transform().SetLocalScale({1, 1, 1});
    SetPartsActive(true);
    openSequence_ = Animate(true).OnComplete([this] { SetMainPanelInput(true); });
    // Comes after Animate, which switches the confirm button on without asking whether a
    // confirmation is possible.
    RefreshConfirmState();
}

void TeleportPanel::PlayClose(std::function<void()> onClosed) {
    StopAnimations();
    // The closed look is applied before the callback, so the callback finds the window already put
    // away.
    closeSequence_ = Animate(false).OnComplete([this, onClosed = std::move(onClosed)] {
        ApplyClosedLook();
        if (onClosed) onClosed();
    });
}

void TeleportPanel::StopAnimations() {
    scenePageDotTween_.Complete();
    // Killed rather than completed, because completing them would run what follows: input switched
    // on, or the closed look and the caller's callback.
    openSequence_.Kill();
    closeSequence_.Kill();
    // These are completed instead, so that a part caught in a Spring ends at its target scale and
    // not somewhere between.
    for (const Ref<SceneObject>& part : {sceneRect_, sceneDescriptionRect_, difficultyRect_})
        if (part) CompleteTweens(part->Transform());
    for (const ModeButton& mode : modeButtons_)
        if (mode.button) CompleteTweens(mode.button->Transform());
}

void TeleportPanel::Spring(SceneObject* part, float toScale, float seconds) {
    if (!part) return;
    // The older tween goes and the scale starts from 0.92 again, so quick clicks neither fight
    // over the part nor add up.
    KillTweens(part->Transform());
    part->Transform().SetLocalScale({kSpringStartScale, kSpringStartScale, kSpringStartScale});
    ScaleTo(part->Transform(), toScale, seconds).SetEase(Ease::OutBack).SetUnscaled();
}

}  // namespace game
