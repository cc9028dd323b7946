/*
 * Runs a question panel whose background and content fade while the content also scales. Ask fills
 * in the texts and calls Show, which stores the action for the confirm button and plays the
 * opening. Confirming hands that action to Close, which runs it after the closing animation, while
 * Hide drops it first. One stored sequence serves both directions, so each new animation or
 * immediate change kills the one before.
 */
#include "ui/front_end/start/main_menu_new_game_confirm_panel.h"

#include "core/language/localization_kit.h"
#include "engine/language/localized_text.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/button.h"

namespace game {

using Panel = MainMenuNewGameConfirmPanel;

REGISTER_TYPE(MainMenuNewGameConfirmPanel)
    .Field("returnButton", &Panel::returnButton)
    .Field("confirmButton", &Panel::confirmButton)
    .Field("backgroundObject", &Panel::backgroundObject)
    .Field("contentObject", &Panel::contentObject)
    .Field("animationDuration", &Panel::animationDuration)
    .Field("backgroundFadeDuration", &Panel::backgroundFadeDuration)
    .Field("openEase", &Panel::openEase)
    .Field("closeEase", &Panel::closeEase);
// These two may be left unset because OnCreate looks them up by node name.
MAY_STAY_EMPTY(MainMenuNewGameConfirmPanel, "backgroundObject", "contentObject");

namespace {

// The body has faded before it has its size.
constexpr float kFadeShare = 0.75f;

}  // namespace

void Panel::OnCreate() {
    if (!backgroundObject) backgroundObject = Object().FindChild(BackgroundNodeName);
    if (!contentObject) contentObject = Object().FindChild(ContentNodeName);
    if (!contentObject) contentObject = Object().FindChild(FallbackContentNodeName);
    // Both objects must exist by now, set or found by name, as they are used without a test from
    // here on.
    backgroundCanvasGroup_ = backgroundObject->GetOrAdd<CanvasGroup>();
    contentCanvasGroup_ = contentObject->GetOrAdd<CanvasGroup>();
    const Vector3 scale = contentObject->Transform().LocalScale();
    // A scale near zero isn't kept, or the panel would open to an invisible size. The limit
    // applies to the squared length, so 1e-10 means a length of 0.00001.
    if (scale.SquaredLength() >= 1e-10f) contentShownScale_ = scale;
    if (returnButton) returnButton->clicked.listeners.Add(this, &Panel::Hide);
    // The exchange empties onConfirm_ as it hands the action over, so the same action can't be
    // taken twice.
    if (confirmButton)
        confirmButton->clicked.listeners.Add(this, [this] { Close(std::exchange(onConfirm_, {})); });
    SetVisibleImmediate(false);
}

void Panel::SetUsable(bool isUsable) {
    backgroundCanvasGroup_->SetInteractable(isUsable);
    contentCanvasGroup_->SetInteractable(isUsable);
}

void Panel::SetVisibleImmediate(bool isVisible) {
    animationSequence_.Kill();
    isVisible ? place_.Enter() : place_.Leave();
    for (const Ref<CanvasGroup>& group : {backgroundCanvasGroup_, contentCanvasGroup_}) {
        group->Object().SetActive(isVisible);
        group->SetAlpha(isVisible ? 1 : 0);
    }
    contentObject->Transform().SetLocalScale(isVisible ? contentShownScale_ : Vector3{});
    SetUsable(isVisible);
}

void Panel::Show(std::function<void()> confirmAction) {
    // Starts from the fully hidden state, even when the panel was still closing or already open.
    // The animations below then begin at alpha 0 and scale 0.
    SetVisibleImmediate(false);
    // It may have answered the question before this one.
    if (confirmButton) confirmButton->TakeNoPressFor();
    // An earlier action that wasn't confirmed is replaced without being run.
    onConfirm_ = std::move(confirmAction);
    place_.Enter();
    Object().MoveToEnd();
    backgroundObject->SetActive(true);
    contentObject->SetActive(true);
    Sequence open;
    open.Insert(0, FadeTo(*backgroundCanvasGroup_, 1, backgroundFadeDuration).SetEase(Ease::OutQuad));
    // With an animationDuration of 0.4 the fade ends at 0.3 and the scaling at 0.4.
    open.Insert(0, FadeTo(*contentCanvasGroup_, 1, animationDuration * kFadeShare).SetEase(Ease::OutQuad));
    open.Insert(0,
                ScaleTo(contentObject->Transform(), contentShownScale_, animationDuration).SetEase(openEase));
    // The buttons stay unusable until the opening is complete. Unscaled time lets it run while
    // game time stands still.
    animationSequence_ = open.SetUnscaled().OnComplete([this] { SetUsable(true); });
}

void Panel::Ask(const Question& question, std::function<void()> confirmAction) {
    const auto say = [](SceneObject* part, const char* key) {
        LocalizationKit::SetLocalization(part ? part->TryGetBelow<LocalizedText>(true) : nullptr, "MainMenu",
                                         key);
    };
    say(contentObject->FindChild("Title"), question.title);
    say(contentObject->FindChild("Text"), question.text);
    say(&confirmButton->Object(), question.confirm);
    // The texts are set first, so the panel doesn't open with those of the previous question.
    Show(std::move(confirmAction));
}

// Hides the first shown panel it finds. The result tells the caller whether there was one to hide.
bool Panel::TryHideActivePanel() {
    const std::vector<Panel*> panels = World::Current().FindAll<Panel>();
    const auto shown = std::ranges::find_if(panels, &Panel::IsShown);
    if (shown == panels.end()) return false;
    (*shown)->Hide();
    return true;
}

void Panel::Hide() {
    onConfirm_ = nullptr;
    Close({});
}

void Panel::Close(std::function<void()> onHidden) {
    animationSequence_.Kill();
    place_.Leave();
    // Blocks further presses while the panel fades, although its objects stay active until the
    // end.
    SetUsable(false);
    Sequence close;
    close.Insert(0, FadeTo(*backgroundCanvasGroup_, 0, backgroundFadeDuration).SetEase(Ease::InQuad));
    close.Insert(0, FadeTo(*contentCanvasGroup_, 0, animationDuration * kFadeShare).SetEase(Ease::InQuad));
    close.Insert(0, ScaleTo(contentObject->Transform(), Vector3{}, animationDuration).SetEase(closeEase));
    animationSequence_ = close.SetUnscaled().OnComplete([this, onHidden] {
        // Cleared first, because SetVisibleImmediate kills the stored sequence, and that is the
        // one running this callback.
        animationSequence_ = {};
        SetVisibleImmediate(false);
        // Runs last, when the panel is fully hidden, so the action may show it again without being
        // undone here.
        if (onHidden) onHidden();
    });
}

}  // namespace game
