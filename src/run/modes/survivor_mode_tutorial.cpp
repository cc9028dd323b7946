#include "run/modes/survivor_mode_tutorial.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/registry/register.h"
#include "engine/storage/preferences.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_manager.h"
#include "tutorials/steps/tutorial_modules.h"
#include "tutorials/steps/tutorial_triggers.h"

namespace game {
namespace {

// The step that waits until she holds a gun; the others have a button.
constexpr std::string_view kEquipStep = "拖动枪械";
constexpr struct {
    std::string_view name, textKey;
} kSteps[] = {{"欢迎", "Welcome"},   {"初始武器", "Unarmed"},   {"持枪说明", "OneGun"},
              {kEquipStep, "Equip"}, {"替换与合成", "Replace"}, {"异次元口袋", "Pocket"}};
// Right of the dragon: she starts at his left, and the popups speak of her and of the square above her.
constexpr Vector2 kPopupPosition{246, 210};
constexpr float kPopupWidth = 520;

}  // namespace

REGISTER_TYPE(SurvivorModeTutorial);

void SurvivorModeTutorial::OnEnable() {
    const auto ended = [this](const TutorialConfig& config) {
        if (&config != config_.get()) return;
        hasCompletedTutorial_ = true;
        Preferences::Shared().SetInt(CompletedPreferenceKey, 1);
    };
    subscriptions_ += TutorialEventChannel::OnTutorialComplete.Subscribe(ended);
    subscriptions_ += TutorialEventChannel::OnTutorialSkip.Subscribe(ended);
}

void SurvivorModeTutorial::OnDisable() {
    subscriptions_.Clear();
    if (IsRunning()) TutorialManager::TryGetExisting()->StopTutorial();
}

bool SurvivorModeTutorial::IsRunning() const {
    const TutorialManager* manager = TutorialManager::TryGetExisting();
    return manager && config_ && manager->CurrentConfig() == config_.get();
}

void SurvivorModeTutorial::OnUpdate() {
    TutorialManager* manager = TutorialManager::TryGetExisting();
    if (!manager) return;
    if (!SurvivorWeaponSlot::IsSurvivorMode() || LevelManager::CurrentState() != LevelState::Shop) {
        if (IsRunning()) manager->StopTutorial();
        return;
    }
    if (SaveManager::TryGetExisting() && SaveManager::TryGetExisting()->IsReloadingScene()) return;
    if (IsRunning()) {
        const TutorialStep* step = manager->CurrentStep();
        const SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current();
        if (step && step->stepName == kEquipStep && slot && slot->HeldTower())
            dynamic_cast<ManualTrigger&>(*step->completeTrigger).TriggerManually();
    } else if (!manager->IsRunning() && IsWanted()) {
        Start();
    }
}

// The mode opens long after the guide has ended, so that a player's first run in it must count too.
bool SurvivorModeTutorial::IsWanted() const {
    return !hasCompletedTutorial_ && (GameBlackBoard::TryGetExisting()->GuideSystemEnabled ||
                                      Preferences::Shared().GetInt(CompletedPreferenceKey) == 0);
}

void SurvivorModeTutorial::Start() {
    config_ = std::make_shared<TutorialConfig>();
    config_->tutorialName = "SurvivorMode";
    config_->canSkip = true;
    TutorialPhase& phase = config_->phases.emplace_back();
    phase.phaseName = "公主持枪";
    for (const auto& [name, textKey] : kSteps) {
        const auto trigger = std::make_shared<ManualTrigger>();
        const auto popup = std::make_shared<PopupModule>();
        popup->ConfigurePopup({}, {}, name != kEquipStep, kPopupPosition, kPopupWidth);
        popup->SetContentKeys("Survivor_Title", "Survivor_" + std::string(textKey));
        popup->OnButtonClicked.Add(this, [trigger] { trigger->TriggerManually(); });
        phase.steps.push_back({std::string(name), trigger, {popup}, {}});
    }
    TutorialManager::TryGetExisting()->StartTutorial(config_);
}

}  // namespace game
