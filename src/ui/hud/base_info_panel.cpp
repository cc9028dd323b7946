/*
 * Lets the player switch the game speed and open the damage ranking during a run. A click on the
 * speed button flips isFast_, hands the resulting scale to TimeManager and notes the run's id in
 * the preferences, where IsRunFast looks it up later. Label and isFast_ are then set in
 * OnSwitchGameSpeed, which listens to TimeManager and so also follows changes made elsewhere. Both
 * buttons are locked while a run is being settled.
 */
#include "ui/hud/base_info_panel.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "save/save_manager.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/settlement/ranking_panel.h"

namespace game {

REGISTER_TYPE(BaseInfoPanel).Field("rankingPanel", &BaseInfoPanel::rankingPanel);
// A scene may leave the panel unset, so OnCreate asks before hiding it.
MAY_STAY_EMPTY(BaseInfoPanel, "rankingPanel");
REGISTER_TYPE(SwitchSpeedButton);
REGISTER_TYPE(RankingButton);

namespace {

// The id of the run that was last sped up. A checkpoint only knows how its phase began.
constexpr std::string_view kFastRun = "FastRun";

std::string CurrentRunId() {
    const RunCheckpointData* run = SaveManager::ActiveRunCheckpoint();
    return run ? run->RunId() : "";
}

}  // namespace

void BaseInfoPanel::OnCreate() {
    // A finger's tap presses the button at once. Hands may change at any time, so each hint asks for itself.
    for (auto* trigger : Object().GetAllBelow<HoverInfoBubbleTrigger>(true)) trigger->hideOnMobile = true;
    if (rankingPanel) rankingPanel->HideAll();
}

void SwitchSpeedButton::OnCreate() {
    Get<Button>().clicked.listeners.Add(this, &SwitchSpeedButton::OnClick);
}

void SwitchSpeedButton::OnEnable() {
    speedSubscription_ =
        TimeManager::OnSwitchGameSpeed.Subscribe(this, &SwitchSpeedButton::OnSwitchGameSpeed);
    // The speed may have changed while the button was disabled and unsubscribed, so it catches up
    // at once.
    if (const TimeManager* time = TimeManager::TryGetExisting()) OnSwitchGameSpeed(time->GameSpeed());
}

void SwitchSpeedButton::OnUpdate() {
    Get<Button>().SetInteractable(!LevelManager::IsRunBeingSettled());
}

void SwitchSpeedButton::OnClick() {
    // OnUpdate locks the button once a frame, so a click can still arrive between the start of
    // settling and the next update.
    if (LevelManager::IsRunBeingSettled()) return;
    // The toggle has to come before the preference is written, which reads the new isFast_.
    // Without a TimeManager nothing is toggled.
    if (TimeManager* time = TimeManager::Instance()) time->SetTimeScaleTo(ToggleToNextTimeScale());
    Preferences::Shared().SetText(kFastRun, isFast_ ? CurrentRunId() : "");
    Preferences::Shared().Flush();
}

bool SwitchSpeedButton::IsRunFast() {
    const std::string run = CurrentRunId();
    // Without a run the answer is no. The id of an earlier run doesn't match, so the choice ends
    // with its run.
    return !run.empty() && Preferences::Shared().GetText(kFastRun) == run;
}

float SwitchSpeedButton::ToggleToNextTimeScale() {
    isFast_ = !isFast_;
    Audio::AudioManager::Instance().PlayOneShotSFX(isFast_ ? AudioKey::_SFX_Interact_BaseInfo_Speed_Open
                                                           : AudioKey::_SFX_Interact_BaseInfo_Speed_Close);
    return isFast_ ? kFastSpeed : 1;
}

void SwitchSpeedButton::OnSwitchGameSpeed(float timeScale) {
    // At 1.5 the label reads "x1.5" and the next click leads to 1. Other speeds count as not fast,
    // so from 2 a click leads to 1.5.
    isFast_ = Approximately(timeScale, kFastSpeed);
    if (auto* label = Object().TryGetBelow<Label>()) label->SetText(Format("x{0:F1}", timeScale));
}

void RankingButton::OnCreate() {
    Get<Button>().clicked.listeners.Add(this, &RankingButton::OnClick);
}

void RankingButton::OnUpdate() {
    Get<Button>().SetInteractable(!LevelManager::IsRunBeingSettled());
}

void RankingButton::OnClick() {
    if (LevelManager::IsRunBeingSettled()) return;
    if (auto* ranking = World().FindFirst<RankingPanel>(true)) ranking->ShowRanking(true);
}

void RankingButton::OnPointerEnter(PointerEvent* /*event*/) {
    if (Get<Button>().IsInteractable())
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
}

}  // namespace game
