/*
 * Moves the title's column of buttons between hidden and shown, at once or animated, and keeps its
 * first entries in step with the save. State changes go through Begin, which stops the running
 * sequence and settles whether the group takes input; only the end of a hide sets its state
 * directly. Rest then places the entries at once, while the two animations build a sequence of
 * tweens, and the one that shows ends in the same resting place. Beside this, UpdateContinueEntry
 * asks the save manager what can be continued, and OnUpdate repeats the question while a save file
 * is out of reach.
 */
#include "ui/front_end/start/main_menu_panel.h"

#include "core/language/localization_kit.h"
#include "engine/language/localized_text.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "save/save_manager.h"
#include "save/save_troubles.h"
#include "ui/front_end/title/logo_sequence_controller.h"

namespace game {

using Settings = ButtonAnimationSettings;

// shownPosition is left out, since EnsureShownPositions fills it from the layout at run time.
REGISTER_TYPE(MenuButtonEntry)
    .Field("buttonTransform", &MenuButtonEntry::buttonTransform)
    .Field("canvasGroup", &MenuButtonEntry::canvasGroup)
    .Field("delay", &MenuButtonEntry::delay);
REGISTER_TYPE(ButtonAnimationSettings)
    .Field("positionDuration", &Settings::positionDuration)
    .Field("initialOffset", &Settings::initialOffset)
    .Field("usePositionCurve", &Settings::usePositionCurve)
    .Field("positionCurve", &Settings::positionCurve)
    .Field("positionEase", &Settings::positionEase)
    .Field("fadeDuration", &Settings::fadeDuration)
    .Field("fadeEase", &Settings::fadeEase)
    .Field("scaleDuration", &Settings::scaleDuration)
    .Field("scaleMax", &Settings::scaleMax)
    .Field("useScaleCurve", &Settings::useScaleCurve)
    .Field("scaleCurve", &Settings::scaleCurve);
REGISTER_TYPE(MainMenuPanel)
    .Field("animSettings", &MainMenuPanel::animSettings)
    .Field("durationMultiplier", &MainMenuPanel::durationMultiplier)
    .Field("buttonInterval", &MainMenuPanel::buttonInterval)
    .Field("menuButtons", &MainMenuPanel::menuButtons)
    .Field("buttonGroupCanvasGroup", &MainMenuPanel::buttonGroupCanvasGroup)
    .Field("startHidden", &MainMenuPanel::startHidden)
    .Field("startButtonText", &MainMenuPanel::startButtonText)
    .Field("mainMenuStartButtonCanvasGroup", &MainMenuPanel::mainMenuStartButtonCanvasGroup)
    .Field("startButtonEnabledSprite", &MainMenuPanel::startButtonEnabledSprite)
    .Field("firstButtonLook", &MainMenuPanel::firstButtonLook)
    .Operation("PlayShowAnimation", &MainMenuPanel::PlayShowAnimation);

namespace {

// A button that stretches gets this much thinner.
constexpr float kSquash = 0.3f;
// The shortest wait before another look, and the start of the doubling in LookAgainLater.
constexpr double kFirstLookSeconds = 2;

// By its own switch: the whole group is inactive until the login has passed.
bool IsUsable(const MenuButtonEntry& entry) {
    // An entry switched off by UpdateContinueEntry is passed over both when the column is placed
    // and when it is animated.
    return entry.buttonTransform && entry.buttonTransform->IsActiveSelf();
}

}  // namespace

void MainMenuPanel::OnCreate() {
    // The layout's places must be read before anything shifts the entries. The branch that starts
    // shown doesn't pass through Begin, so nothing else would read them here.
    EnsureShownPositions();
    if (startHidden)
        HideImmediate();
    else
        currentState_ = PanelState::Shown;
}

void MainMenuPanel::OnEnable() {
    if (Preferences::Shared().TakeSetAside())
        SaveTroubles::Occurred.RaiseLogged(SaveTrouble::SettingsAreUnreadable);
    // Zero makes the next failed look count as the first one again: it is reported anew and the
    // waits start from the shortest.
    secondsToNextLook_ = 0;
    UpdateContinueEntry();
    // OnDisable leaves the panel hidden, so a panel that is switched on again springs in anew.
    if (currentState_ == PanelState::Hidden) PlayShowAnimation();
}

void MainMenuPanel::UpdateContinueEntry() {
    // Without a manager there is nothing to continue and no file to wait for, so the menu offers a
    // plain start and plans no further look.
    SaveManager* saves = SaveManager::TryGetExisting();
    const bool hasSave = saves && saves->CheckCanContinue();
    // The file is asked for only if no run can be continued. An empty name ends the looking.
    LookAgainLater(saves && !hasSave ? saves->FindFileOutOfReach() : "");
    if (!menuButtons.empty() && menuButtons.front().buttonTransform)
        menuButtons.front().buttonTransform->SetActive(hasSave);
    // The same button begins a game in both cases; its words tell whether there is already a run
    // beside it.
    if (startButtonText)
        LocalizationKit::SetLocalization(startButtonText.Get(), "MainMenu", hasSave ? "StartNew" : "Start");
    if (!mainMenuStartButtonCanvasGroup) return;
    mainMenuStartButtonCanvasGroup->SetInteractable(true);
    if (mainMenuStartButtonCanvasGroup->TryGet<Button>()) DressStartButton(!hasSave);
}

MainMenuPanel::ButtonLook MainMenuPanel::LookOf(const SceneObject& button) {
    const Label* text = button.TryGetBelow<Label>(true);
    return {button.Get<Image>().Sprite(), button.Get<Button>().Sprites(),
            button.Transform().TryRect()->Size().y, text ? text->Size() : 0};
}

// A run may turn up while the title is shown, so it must find back to its own look.
void MainMenuPanel::DressStartButton(bool isFirst) {
    SceneObject& button = mainMenuStartButtonCanvasGroup->Object();
    // Taken once, before the button is first dressed. Taken later, it could hold the borrowed look
    // instead of the button's own.
    if (!plainStartLook_) {
        plainStartLook_ = LookOf(button);
        // It doesn't turn grey while the column moves.
        plainStartLook_->sprites.disabled = startButtonEnabledSprite;
    }
    const ButtonLook look = isFirst && firstButtonLook ? LookOf(*firstButtonLook) : *plainStartLook_;
    button.Get<Image>().SetSprite(look.picture);
    button.Get<Button>().SetSprites(look.sprites);
    button.Transform().TryRect()->SetHeight(look.height);
    if (Label* text = button.TryGetBelow<Label>(true)) {
        // The lower bound stays the label's own; only the upper one follows the look.
        text->SetAutoSizeRange(text->Style().minSize, look.letterSize);
        text->SetSize(look.letterSize);
    }
}

// The trouble may pass. Each look comes after twice as long as the one before: a bad sector keeps the game
// waiting for seconds.
void MainMenuPanel::LookAgainLater(std::string_view fileOutOfReach) {
    if (fileOutOfReach.empty()) {
        secondsToNextLook_ = 0;
        return;
    }
    // Zero means that no look has failed just before, so the trouble is raised once and not with
    // each repeat.
    if (secondsToNextLook_ == 0)
        SaveTroubles::Occurred.RaiseLogged(fileOutOfReach == kAutoSave ? SaveTrouble::RunIsOutOfReach
                                                                       : SaveTrouble::ProfileIsOutOfReach);
    // From 0 this gives 2 seconds, then 4, 8, 16 and so on, without an upper limit.
    secondsToNextLook_ = std::max(kFirstLookSeconds, secondsToNextLook_ * 2);
    nextLook_ = Clock().UnscaledTime() + secondsToNextLook_;
}

void MainMenuPanel::OnUpdate() {
    // Refresh ends in LookAgainLater, which either sets the next time or puts the wait back to
    // zero and so stops this.
    if (secondsToNextLook_ > 0 && Clock().UnscaledTime() >= nextLook_) Refresh();
}

void MainMenuPanel::Refresh() {
    UpdateContinueEntry();
    // An entry that has just been switched on was skipped by earlier placing and may still stand
    // at its hidden offset. While the column springs in, the end of the animation places it; while
    // it is hidden or leaving, it must not appear.
    if (currentState_ == PanelState::Shown) ShowImmediate();
}

void MainMenuPanel::EnsureShownPositions() {
    // Only the first call reads the layout. Later the entries may be shifted, and an offset place
    // would be taken for the shown one.
    if (std::exchange(positionsCached_, true)) return;
    for (MenuButtonEntry& entry : menuButtons)
        if (entry.buttonTransform)
            entry.shownPosition = entry.buttonTransform->Transform().MakeRect().AnchoredPosition();
}

void MainMenuPanel::Begin(PanelState state) {
    EnsureShownPositions();
    // Otherwise the old tweens would go on moving entries that the new state is about to place.
    currentSequence_.Kill();
    currentState_ = state;
    // Input is taken only at rest in Shown, so a press during either animation does nothing.
    if (buttonGroupCanvasGroup) buttonGroupCanvasGroup->SetInteractable(state == PanelState::Shown);
}

void MainMenuPanel::Rest(PanelState state) {
    Begin(state);
    for (const MenuButtonEntry& entry : menuButtons)
        if (IsUsable(entry)) Place(entry, state == PanelState::Shown);
}

void MainMenuPanel::Place(const MenuButtonEntry& entry, bool isShown) const {
    engine::Transform& button = entry.buttonTransform->Transform();
    // With the default offset of 450, an entry shown at x = 100 waits at x = 550 while hidden.
    button.MakeRect().SetAnchoredPosition(entry.shownPosition +
                                          (isShown ? Vector2{} : animSettings.initialOffset));
    // Clears what is left of a squash that was broken off halfway.
    button.SetLocalScale(Vector3::One());
    if (entry.canvasGroup) entry.canvasGroup->SetAlpha(isShown ? 1 : 0);
}

void MainMenuPanel::PlayShowAnimation() {
    if (currentState_ == PanelState::Showing || currentState_ == PanelState::Shown) return;
    // Whichever of the logo and the login comes last asks again.
    const auto* logo = World().FindFirst<LogoSequenceController>();
    // A scene without a logo or without a group isn't held up by it. Refusing also puts the column
    // into its hidden place, which ends a hide that is still running.
    if ((logo && !logo->HasShownMenu()) ||
        (buttonGroupCanvasGroup && !buttonGroupCanvasGroup->Object().IsActive()))
        return HideImmediate();

    Begin(PanelState::Showing);
    const Settings& a = animSettings;
    const float m = durationMultiplier;
    Sequence sequence;
    for (const MenuButtonEntry& entry : menuButtons) {
        if (!IsUsable(entry)) continue;
        // The slide begins where the entry stands, so an entry caught in the middle of leaving is
        // first put back to the full offset.
        Place(entry, false);
        engine::Transform& button = entry.buttonTransform->Transform();
        // The multiplier stretches delays as well as durations: at 1.3, a delay of 0.1 starts the
        // entry after 0.13 seconds. Slide, fade and squash share this start and run side by side.
        const float start = entry.delay * m;
        Tween slide = AnchoredMoveTo(button, entry.shownPosition, a.positionDuration * m);
        sequence.Insert(start,
                        a.usePositionCurve ? slide.SetEase(a.positionCurve) : slide.SetEase(a.positionEase));
        if (entry.canvasGroup)
            sequence.Insert(start, FadeTo(*entry.canvasGroup, 1, a.fadeDuration * m).SetEase(a.fadeEase));
        sequence.Insert(start, SquashAndStretch(button));
    }
    // ShowImmediate comes first, so listeners find the state Shown and the group open to input.
    currentSequence_ = sequence.LinkTo(Object()).OnComplete([this] {
        ShowImmediate();
        OnShowComplete.Raise();
    });
}

Tween MainMenuPanel::SquashAndStretch(engine::Transform& button) const {
    const float seconds = animSettings.scaleDuration * durationMultiplier;
    const float stretch = animSettings.scaleMax - 1;
    // Without a curve the punch swings by the same amounts: for a scaleMax of 1.2 that is -0.06 in
    // width and 0.2 in height.
    if (!animSettings.useScaleCurve)
        return PunchScale(button, {-kSquash * stretch, stretch, 0}, seconds, 1, 0.5f);
    const auto shape = [this, &button, stretch](float t) {
        // For a scaleMax of 1.2 the stretch is 0.2. A curve value of 1 then gives a width of 0.94
        // and a height of 1.2; a value of -0.5 gives 1.03 and 0.9. A curve that ends at 0 brings
        // the button back to its own size.
        const float v = animSettings.scaleCurve.Evaluate(t) * stretch;
        button.SetLocalScale({1 - kSquash * v, 1 + v, 1});
    };
    // Linear, because the curve already shapes the motion over time.
    return Progress(seconds, shape).SetEase(Ease::Linear).SetTarget(button);
}

void MainMenuPanel::PlayHideAnimation(std::function<void()> onComplete) {
    if (currentState_ == PanelState::Hidden) {
        // There is nothing to animate, yet the caller still gets its answer, at once and without
        // OnHideComplete.
        if (onComplete) onComplete();
        return;
    }
    Begin(PanelState::Hiding);
    const Settings& a = animSettings;
    const float m = durationMultiplier;
    Sequence sequence;
    float start = 0;
    // The last entry leaves first. The start also moves on for entries that are skipped, so with
    // the defaults each place in the list is worth 0.065 seconds, whether its button is there or
    // not.
    for (auto entry = menuButtons.rbegin(); entry != menuButtons.rend();
         ++entry, start += buttonInterval * m) {
        if (!IsUsable(*entry)) continue;
        const Vector2 away = entry->shownPosition + a.initialOffset;
        engine::Transform& button = entry->buttonTransform->Transform();
        sequence.Insert(start, AnchoredMoveTo(button, away, a.positionDuration * m).SetEase(Ease::InBack));
        if (entry->canvasGroup)
            sequence.Insert(start, FadeTo(*entry->canvasGroup, 0, a.fadeDuration * m).SetEase(Ease::InQuad));
    }
    currentSequence_ = sequence.LinkTo(Object()).OnComplete([this, onComplete] {
        // Set before the callbacks, so that either of them may show the menu again.
        currentState_ = PanelState::Hidden;
        if (onComplete) onComplete();
        OnHideComplete.Raise();
    });
}

}  // namespace game
