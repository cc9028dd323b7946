/*
 * Turns the guide off once the guided combats are over and keeps that in the main save. Combat
 * starts and wave clears both pass through CompleteWhen, which hands the present state to a rule
 * and, if it agrees, calls MarkTutorialCompletedAndSave. The board's guide flag closes the circle:
 * it goes off after a successful write, and the rules agree only while it is on.
 */
#include "tutorials/guide_system_toggle_resolver.h"

#include "catalog/black_board/game_black_board.h"
#include "meta/achievements/game_achievement_rules.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"

namespace game {
namespace {

// Starts are compared by a zero-based index and clears by a count: index 3 is the fourth combat,
// and clearing it brings the count to 4, so both rules first agree in the same combat.
constexpr std::int32_t kGuidedCombats = 3;

void SetGuide(bool isEnabled) {
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting()) board->SetGuideSystemEnabled(isEnabled);
}

void CompleteWhen(bool (*rule)(std::int32_t, bool, bool, bool), std::int32_t count) {
    const SaveManager* saves = SaveManager::TryGetExisting();
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (saves && board &&
        rule(count, board->GuideSystemEnabled, saves->IsReloadingScene(),
             SurvivorWeaponSlot::IsSurvivorMode()))
        GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
}

}  // namespace

bool GuideSystemToggleResolver::IsGuideTutorialCompleted() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // With no manager or no stored save the tutorial counts as not completed, so
    // ApplySavedCompletion turns the guide on.
    const auto stored = saves ? saves->TryReadMainSaveSnapshot() : nullptr;
    return stored && stored->GuideTutorialCompleted();
}

void GuideSystemToggleResolver::ApplySavedCompletion() {
    SetGuide(!IsGuideTutorialCompleted());
}

bool GuideSystemToggleResolver::ShouldCompleteOnCombatStarted(std::int32_t roundIndex, bool guideEnabled,
                                                              bool isReloading, bool survivorMode) {
    return roundIndex >= kGuidedCombats && guideEnabled && !isReloading && !survivorMode;
}

bool GuideSystemToggleResolver::ShouldCompleteAfterWaveClear(std::int32_t completedWaves, bool guideEnabled,
                                                             bool isReloading, bool survivorMode) {
    return completedWaves > kGuidedCombats && guideEnabled && !isReloading && !survivorMode;
}

void GuideSystemToggleResolver::OnCombatStarted(std::int32_t roundIndex) {
    CompleteWhen(ShouldCompleteOnCombatStarted, roundIndex);
}

void GuideSystemToggleResolver::OnCombatWaveCleared(std::int32_t completedWaves) {
    CompleteWhen(ShouldCompleteAfterWaveClear, completedWaves);
}

bool GuideSystemToggleResolver::MarkTutorialCompletedAndSave() {
    SaveManager* saves = SaveManager::TryGetExisting();
    // A failed write returns before the guide goes off, so a later start or clear can try again,
    // and the achievement event is not raised for progress that was not stored.
    if (!saves || !saves->TrySetTutorialCompleted(true)) {
        GameLog::LogError("[Tutorial] 教程完成进度未能写入主存档，将在后续开战或清波时重试。");
        return false;
    }
    SetGuide(false);
    GameAchievementRules::OnGameEvent.Raise(GameAchievementRules::kTutorialCompleteEvent);
    return true;
}

void GuideSystemToggleResolver::ResetTutorialCompletionAndSave() {
    if (SaveManager* saves = SaveManager::TryGetExisting()) saves->TrySetTutorialCompleted(false);
    // The guide comes on whether or not the write succeeded.
    SetGuide(true);
}

}  // namespace game
