#include "run/loop/level_manager.h"

namespace game {

// UNBUILT: everything in this file must do what its header says.

Event<LevelState> LevelManager::OnSwitchLevelState;
Event<std::int32_t, std::int32_t> LevelManager::OnSwitchRound;
Event<> LevelManager::OnVictory, LevelManager::OnDefeat;
void LevelManager::Launch() {}
LevelManager::LevelManager() = default;
LevelManager::~LevelManager() = default;
std::optional<LevelState> LevelManager::CurrentState() {
    return {};
}
CombatSession* LevelManager::CurrentSession() {
    return {};
}
bool LevelManager::IsEndlessMode() const {
    return {};
}
std::shared_ptr<const RoundRuntimeData> LevelManager::CurrentRoundData() const {
    return {};
}
void LevelManager::BindGameplaySession(CombatSession*) {}
void LevelManager::UnbindGameplaySession(const CombatSession*) {}
void LevelManager::SwitchState(LevelState) {}
void LevelManager::NextState() {}
void LevelManager::NextRound() {}
void LevelManager::ContinueAfterInRunEvent() {}
void LevelManager::NextRound_TutorialSystem() {}
void LevelManager::RequestWaveClear(bool) {}
void LevelManager::CompleteWaveClear() {}
void LevelManager::RefreshCurrentRoundRuntimeDataAfterDifficultyChanged() {}
void LevelManager::PrewarmUpcomingCombatEnemies() {}
void LevelManager::SkipRound(std::int32_t) {}
void LevelManager::DebugVictory() {}
bool LevelManager::RequestSettlement(SettlementResult) {
    return {};
}
bool LevelManager::IsInSettlementPhase() const {
    return {};
}
bool LevelManager::IsVictorySettlementPhase() const {
    return {};
}
bool LevelManager::IsCurrentSettlement(SettlementResult, std::int32_t) const {
    return {};
}
bool LevelManager::CanFinishEndlessRun() const {
    return {};
}
bool LevelManager::ShouldDeferPostCombatChoiceUntilEndlessContinuation() const {
    return {};
}
bool LevelManager::TrySettleRunResult() {
    return {};
}
bool LevelManager::CanContinueToEndlessMode() const {
    return {};
}
void LevelManager::ContinueToEndlessMode() {}
void LevelManager::ResetSettlementPhase() {}
void LevelManager::OnCreate() {}
void LevelManager::OnEnable() {}
void LevelManager::OnLateUpdate() {}
void LevelManager::OnDisable() {}
void LevelManager::OnDestroy() {}

}  // namespace game
