/*
 * Moves the parts of the settlement window: the staged entrance, the exchange of the two toggles,
 * the continue button's pulse and the shaking of the content. PrepareEntrance sets the starting
 * poses and PlayEntrance chains the steps from there into mainSequence_, so they belong together
 * in that order. A step is either a tween within the chain or a call that starts one beside it,
 * followed by an interval that leaves it time. The resting positions must be recorded beforehand,
 * because the parts travel back to them.
 */
#include "core/logging/game_log.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/button.h"
#include "ui/settlement/settlement_panel.h"
#include "ui/settlement/settlement_rank_display.h"

namespace game {

namespace {

constexpr double BG_FADE_DURATION = 0.5;
constexpr double MAIN_PANEL_EXPAND_DURATION = 0.5;
constexpr double BANNER_DROP_DURATION = 0.8;
constexpr float BANNER_DROP_OFFSET = 200;
constexpr double TIME_PANEL_DURATION = 0.8;
constexpr double RANK_INTERVAL = 1.2;
constexpr double RANK_ENTRANCE_DURATION = 1, GOLD_ENTRANCE_DURATION = 1.2;
constexpr double WTS_RECT_EXPAND_DELAY = 1, WTS_RECT_EXPAND_DURATION = 0.5;
constexpr double BOTTOM_ITEM_DURATION = 0.25, BOTTOM_ITEM_INTERVAL = 0.08;
constexpr double WTS_PAGE_BUTTON_DURATION = 0.22;
constexpr double TOGGLE_BUTTON_DURATION = 0.25;
constexpr double RETURN_BTN_DURATION = 0.6;
// So long a button that fades in is hardly to be seen.
constexpr double UNSEEN_BTN_DURATION = 0.2;
constexpr float RETURN_BTN_OFFSET_Y = -150;
constexpr double CONTINUE_BTN_DURATION = 0.78, CONTINUE_BTN_SETTLE_DURATION = 0.18;
constexpr float CONTINUE_BTN_OFFSET_Y = -260, CONTINUE_BTN_START_SCALE = 0.22f;
constexpr float CONTINUE_BTN_PEAK_OFFSET_Y = 24, CONTINUE_BTN_OVERSHOOT_SCALE = 1.16f;
constexpr double CONTINUE_BTN_ATTENTION_INTERVAL = 1.15, CONTINUE_BTN_ATTENTION_DURATION = 0.4;
constexpr float CONTINUE_BTN_ATTENTION_SCALE = 1.05f, CONTINUE_BTN_ATTENTION_OFFSET_Y = 10;
constexpr double CONTENT_SHAKE_DURATION = 0.35;
constexpr float CONTENT_SHAKE_STRENGTH = 12;

CanvasGroup& GroupOf(const Button& button) {
    return button.Object().GetOrAdd<CanvasGroup>();
}

void SetUsable(const Button& button, bool isUsable) {
    GroupOf(button).SetInteractable(isUsable);
    GroupOf(button).SetBlocksPointer(isUsable);
}

// Nobody can press a button by chance before it is to be seen.
void Conceal(const Button& button) {
    KillTweens(GroupOf(button));
    GroupOf(button).SetAlpha(0);
    GroupOf(button).SetBlocksPointer(false);
}

// The pointer gets through from the first frame of the fade, not from its end; zero seconds shows
// the button at once.
void Reveal(const Button& button, double seconds, Ease ease) {
    GroupOf(button).SetBlocksPointer(true);
    FadeTo(GroupOf(button), 1, seconds).SetEase(ease).SetUnscaled();
}

// Running tweens go first, or they would overwrite the new pose on their next step.
void Pose(Transform& element, Vector2 position, float scale) {
    KillTweens(element);
    element.MakeRect().SetAnchoredPosition(position);
    element.SetLocalScale(Vector3::One() * scale);
}

// Starts from whatever scale the element has, so it has to be shrunk beforehand; OutBack carries
// it a little past 1 before it settles.
Tween Grow(Transform& element, double seconds) {
    return ScaleTo(element, 1, seconds).SetEase(Ease::OutBack).SetUnscaled();
}

// One step of a sequence, in which the element moves and scales at once.
void AppendPose(Sequence& sequence, Transform& element, Vector2 position, float scale, double seconds,
                Ease ease) {
    sequence.Append(AnchoredMoveTo(element, position, seconds).SetEase(ease))
        .Join(ScaleTo(element, scale, seconds).SetEase(ease));
}

bool IsShown(const Ref<Button>& button) {
    return button && button->Object().IsActiveSelf();
}

}  // namespace

// Dereferences the continue button, so callers make sure that there is one. A child without a rect
// can't be posed by anchored position, and then the button itself moves.
Transform& SettlementPanel::ContinueMotion() const {
    SceneObject* motion = continueEndlessButton->Object().FindChild("Motion");
    return motion && motion->Transform().TryRect() ? motion->Transform() : continueEndlessButton->Transform();
}

void SettlementPanel::PrepareEntrance() {
    // Stops what has this panel as its target: an earlier entrance, the emphasis and the attention
    // loop.
    KillTweens(*this);
    if (bgCanvasGroup) bgCanvasGroup->SetAlpha(0);
    if (timePanel) timePanel->Transform().SetLocalScale({});
    // Only the width is zero, so the panel opens sideways at full height.
    mainPanelRect->Transform().SetLocalScale({0, 1, 1});
    weaponTokenSkillRect->Transform().SetLocalScale({0, 1, 1});
    // Scale 0 keeps the banner out of sight above its place until PlayEntrance sets it to 1 just
    // before the drop.
    Pose(titleBanner->Transform(), bannerRestingPosition_ + Vector2{0, BANNER_DROP_OFFSET}, 0);
    // The same condition as in AppendPodium, so a card that is made invisible here also gets its
    // entrance.
    for (const auto& card : rankDisplays_)
        if (card && card->Object().IsActiveSelf()) card->PrepareForEntrance();
    if (!wtsPages_.empty())
        for (const auto& item : wtsPages_.front().items) item->Transform().SetLocalScale({});
    for (const auto& button : {wtsLeftPageButton, wtsRightPageButton})
        if (IsShown(button)) button->Transform().SetLocalScale({});
    for (const auto& toggle : {openButton, closeButton}) {
        Conceal(*toggle);
        toggle->Object().SetActive(false);
    }
    Conceal(*returnButton);
    Pose(returnButton->Transform(), returnRestingPosition_ + Vector2{0, RETURN_BTN_OFFSET_Y}, 0.5f);
    if (!continueEndlessButton) return;
    Conceal(*continueEndlessButton);
    Pose(ContinueMotion(), continueRestingPosition_ + Vector2{0, CONTINUE_BTN_OFFSET_Y},
         CONTINUE_BTN_START_SCALE);
}

void SettlementPanel::PlayEntrance() {
    Sequence entrance;
    if (bgCanvasGroup) entrance.Append(FadeTo(*bgCanvasGroup, 1, BG_FADE_DURATION));
    entrance.Append(Grow(mainPanelRect->Transform(), MAIN_PANEL_EXPAND_DURATION))
        .AppendCall([this] { titleBanner->Transform().SetLocalScale(Vector3::One()); })
        .Append(AnchoredMoveTo(titleBanner->Transform(), bannerRestingPosition_, BANNER_DROP_DURATION)
                    .SetEase(Ease::OutBack));
    if (timePanel) entrance.Join(Grow(timePanel->Transform(), TIME_PANEL_DURATION));
    entrance.AppendInterval(0.1);
    AppendPodium(entrance);
    AppendBuild(entrance);
    // Taken before the buttons are appended, so it marks the moment the first of them starts. With
    // background, three cards, six entries on the first page and both page buttons: 0.5 + 0.5 +
    // 0.8 + 0.1, then 3.8 for the podium and 1 + 0.5 + 0.48 + 0.22 for the build, 7.9 seconds
    // together.
    secondsUntilButtons_ = entrance.Duration();
    entrance.AppendCall([this] { ShowToggle(*openButton); })
        .AppendInterval(TOGGLE_BUTTON_DURATION + 0.2)
        .AppendCall([this] { PlayReturnButtonEntrance(); })
        .AppendInterval(RETURN_BTN_DURATION);
    // The emphasis runs as a sequence of its own; the interval keeps IsEntering true until the
    // button has settled, 0.96 seconds later.
    if (IsShown(continueEndlessButton))
        entrance.AppendCall([this] { PlayContinueButtonEmphasis(); })
            .AppendInterval(CONTINUE_BTN_DURATION + CONTINUE_BTN_SETTLE_DURATION);
    mainSequence_ = entrance.SetUnscaled().SetTarget(*this).OnComplete(
        [] { GameLog::LogInfo("[Settlement] 动画序列播放完成"); });
}

// All buttons come in together then, and wait until somebody who clicks on can have seen them.
void SettlementPanel::OnPointerClick(PointerEvent* event) {
    if (event && event->button != PointerButton::Left) return;
    // From the moment the first button starts, a click no longer cuts anything short.
    if (!IsEntering() || mainSequence_.Elapsed() >= secondsUntilButtons_) return;
    mainSequence_.Complete();
    for (const auto& button : {returnButton, continueEndlessButton})
        if (button) button->TakeNoPressFor(UNSEEN_BTN_DURATION + kSecondsToRead);
}

void SettlementPanel::AppendPodium(Sequence& entrance) {
    // From the back of the array: bronze, silver, gold last. A card that is off takes no time.
    for (auto card = rankDisplays_.rbegin(); card != rankDisplays_.rend(); ++card) {
        if (!*card || !(*card)->Object().IsActiveSelf()) continue;
        const bool isGold = (*card)->RankType == SettlementConfig::RankType::Gold;
        const double seconds = isGold ? GOLD_ENTRANCE_DURATION : RANK_ENTRANCE_DURATION;
        // The interval grows with the entrance, so 0.2 seconds remain after each card has arrived:
        // 1.2 for a 1 second entrance, 1.4 for gold's 1.2.
        entrance.AppendCall([shown = *card, seconds] { shown->PlayEntranceAnim(seconds); })
            .AppendInterval(RANK_INTERVAL + seconds - RANK_ENTRANCE_DURATION);
    }
}

void SettlementPanel::AppendBuild(Sequence& entrance) {
    entrance.AppendInterval(WTS_RECT_EXPAND_DELAY)
        .Append(Grow(weaponTokenSkillRect->Transform(), WTS_RECT_EXPAND_DURATION));
    // The entries start 0.08 seconds apart but grow for 0.25, so up to four are in motion at once.
    // Entries of later pages keep their scale, as PrepareEntrance shrinks the first page alone.
    if (!wtsPages_.empty())
        for (const auto& item : wtsPages_.front().items)
            entrance.AppendCall([item] { Grow(item->Transform(), BOTTOM_ITEM_DURATION); })
                .AppendInterval(BOTTOM_ITEM_INTERVAL);
    if (IsShown(wtsLeftPageButton) && IsShown(wtsRightPageButton))
        entrance.Append(Grow(wtsLeftPageButton->Transform(), WTS_PAGE_BUTTON_DURATION))
            .Join(Grow(wtsRightPageButton->Transform(), WTS_PAGE_BUTTON_DURATION));
}

// Also while the player has hidden the window: the button must be there when it comes back.
void SettlementPanel::PlayReturnButtonEntrance() {
    Reveal(*returnButton, RETURN_BTN_DURATION, Ease::OutQuad);
    AnchoredMoveYTo(returnButton->Transform(), returnRestingPosition_.y, RETURN_BTN_DURATION)
        .SetEase(Ease::OutBack, 1.2f)
        .SetUnscaled();
    Grow(returnButton->Transform(), RETURN_BTN_DURATION * 0.8);
}

void SettlementPanel::PlayContinueButtonEmphasis() {
    // Otherwise a loop still running would pull at the same transform as the emphasis.
    attentionLoop_.Kill();
    Reveal(*continueEndlessButton, CONTINUE_BTN_DURATION * 0.55, Ease::OutCubic);
    Sequence emphasis;
    AppendPose(emphasis, ContinueMotion(), continueRestingPosition_ + Vector2{0, CONTINUE_BTN_PEAK_OFFSET_Y},
               CONTINUE_BTN_OVERSHOOT_SCALE, CONTINUE_BTN_DURATION, Ease::OutCubic);
    AppendPose(emphasis, ContinueMotion(), continueRestingPosition_, 1, CONTINUE_BTN_SETTLE_DURATION,
               Ease::OutQuad);
    emphasis.SetUnscaled().SetTarget(*this).OnComplete([this] { StartAttentionLoop(); });
}

void SettlementPanel::StartAttentionLoop() {
    attentionLoop_.Kill();
    if (!IsShown(continueEndlessButton)) return;
    // Alpha and pose are set to their end values, so the loop starts from rest even if something
    // was cut short.
    Reveal(*continueEndlessButton, 0, Ease::Linear);
    Pose(ContinueMotion(), continueRestingPosition_, 1);
    Sequence loop;
    loop.AppendInterval(CONTINUE_BTN_ATTENTION_INTERVAL);
    AppendPose(loop, ContinueMotion(), continueRestingPosition_ + Vector2{0, CONTINUE_BTN_ATTENTION_OFFSET_Y},
               CONTINUE_BTN_ATTENTION_SCALE, CONTINUE_BTN_ATTENTION_DURATION, Ease::OutSine);
    // Ends where the round began, so the repeat shows no jump; one round takes 1.15 + 0.4 + 0.4 =
    // 1.95 seconds.
    AppendPose(loop, ContinueMotion(), continueRestingPosition_, 1, CONTINUE_BTN_ATTENTION_DURATION,
               Ease::InSine);
    attentionLoop_ = loop.SetLoops(-1).SetUnscaled().SetTarget(*this);
}

void SettlementPanel::ShakeContent() {
    // A shake still under way is ended and its displacement undone, so repeated shakes don't shift
    // the content.
    Pose(contentRect->Transform(), contentRestingPosition_, 1);
    ShakePosition(contentRect->Transform(), {CONTENT_SHAKE_STRENGTH, CONTENT_SHAKE_STRENGTH * 0.6f, 0},
                  CONTENT_SHAKE_DURATION, 12)
        .SetUnscaled();
}

void SettlementPanel::ShowToggle(Button& toggle) {
    toggle.Object().SetActive(true);
    toggle.Transform().SetLocalScale({});
    Conceal(toggle);
    Grow(toggle.Transform(), TOGGLE_BUTTON_DURATION);
    // Usable only when fully faded in, unlike the buttons shown by Reveal.
    FadeTo(GroupOf(toggle), 1, TOGGLE_BUTTON_DURATION)
        .SetEase(Ease::OutQuad)
        .SetUnscaled()
        .OnComplete([&toggle] { SetUsable(toggle, true); });
}

void SettlementPanel::SwapToggles(Button& hidden, Button& shown) {
    // Both are stopped and locked first. If a swap the other way is still fading, its completion
    // would otherwise switch off the very button that is now to appear.
    for (Button* toggle : {&hidden, &shown}) {
        KillTweens(toggle->Transform());
        KillTweens(GroupOf(*toggle));
        SetUsable(*toggle, false);
    }
    ScaleTo(hidden.Transform(), 0, TOGGLE_BUTTON_DURATION).SetEase(Ease::InBack).SetUnscaled();
    // One after the other: the second toggle starts when the first has gone, so the exchange takes
    // 0.5 seconds.
    FadeTo(GroupOf(hidden), 0, TOGGLE_BUTTON_DURATION)
        .SetEase(Ease::InQuad)
        .SetUnscaled()
        .OnComplete([&hidden, next = Ref(shown)] {
            hidden.Object().SetActive(false);
            if (next) ShowToggle(*next);
        });
}

}  // namespace game
