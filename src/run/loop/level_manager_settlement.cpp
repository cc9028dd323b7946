// The end of a run: victory and defeat, what they unlock and pay, and the way on into endless play.

#include "camp/in_run_event_manager.h"
#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "economy/currency_manager.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "player/weapon_manager.h"
#include "presentation/effects/blackhole_controller.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/difficulty/run_difficulty_state.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "ui/widgets/windows/open_window.h"

namespace game {
namespace {

constexpr float kSlowMotionScale = 0.1f;
constexpr double kSlowMotionRealSeconds = 3;

void SetTemporaryTimeScale(float scale) {
    if (auto* time = TimeManager::TryGetExisting()) time->SetTemporaryTimeScaleTo(scale);
}

// A won run may still go on, and is settled when the player leaves it. Its crystals are safe before that from
// a program that is closed: the profile is only ever paid what it hasn't had from this run.
void CreditVictory() {
    SaveManager* saves = SaveManager::TryGetExisting();
    CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    if (!saves || !saves->CurrentRun() || !wallet) return;
    wallet->CreditPickupsInFlight();
    saves->TrySettleRunCurrency(wallet->Currency(), false);
}

// Opens the next tier, or the custom mode after the last one. What can't be saved is taken back.
void UnlockNextDifficultyAfterClear(SaveManager& saves) {
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const DifficultyManager* difficulty = DifficultyManager::TryGetExisting();
    const RunDifficultySnapshot* run = difficulty ? difficulty->CurrentSnapshot() : nullptr;
    if (!board || !run || run->Mode != DifficultyMode::Linear) return;
    const std::int32_t played = std::max(0, run->SelectedLinearTierIndex);
    const std::int32_t unlocked = board->GetMaxUnlockedLinearTierIndex();
    if (unlocked < played) return;

    const auto profile = difficulty->Profile();
    const std::int32_t top = profile ? std::max(0, profile->GetMaxLinearTierIndex()) : 0;
    const bool hadCustomMode = board->GetCustomModeUnlocked();
    if (played < top)
        board->SetMaxUnlockedLinearTierIndex(std::max(unlocked, played + 1));
    else if (played < 1 || top > 0)
        board->SetCustomModeUnlocked(true);

    const bool hasChanged =
        board->GetMaxUnlockedLinearTierIndex() != unlocked || board->GetCustomModeUnlocked() != hadCustomMode;
    if (!hasChanged || saves.SaveDifficultyProgressToMainSave()) return;
    board->SetMaxUnlockedLinearTierIndex(unlocked);
    board->SetCustomModeUnlocked(hadCustomMode);
}

// On a bad sector the file can't be deleted. It would hold the player in the settlement, and bring the lost
// run back with the sector, so it is set aside.
bool TryDeleteSettledAutoSave(SaveManager& saves) {
    try {
        saves.DeleteAutoSave();
        return true;
    } catch (const Error& error) {
        if (error.Is(ErrorKind::IO))
            GameLog::LogError("结算已入账但自动存档删除失败，可安全重试：" + error.Message());
        else if (error.Is(ErrorKind::Access))
            GameLog::LogError("结算已入账但自动存档无法删除，可安全重试：" + error.Message());
        else
            throw;
        return saves.TryGoOnWithout(kAutoSave);
    }
}

}  // namespace

bool LevelManager::IsRunBeingSettled() {
    const LevelManager* level = TryGetExisting();
    return level && level->IsInSettlementPhase();
}

bool LevelManager::IsInSettlementPhase() const {
    return pendingSettlement_ != SettlementResult::None || settlementResult_ != SettlementResult::None;
}

bool LevelManager::IsVictorySettlementPhase() const {
    const bool isCommitted = settlementResult_ != SettlementResult::None;
    return (isCommitted ? settlementResult_ : pendingSettlement_) == SettlementResult::Victory;
}

bool LevelManager::IsCurrentSettlement(SettlementResult result, std::int32_t version) const {
    return IsActiveAndEnabled() && settlementVersion_ == version && settlementResult_ == result;
}

bool LevelManager::CanFinishEndlessRun() const {
    return IsEndlessMode() && round_ >= EndlessVictoryMinimumCompletedWaves && state_ == LevelState::Shop &&
           !IsInSettlementPhase();
}

bool LevelManager::ShouldDeferPostCombatChoiceUntilEndlessContinuation() const {
    return IsVictorySettlementPhase() && !IsEndlessMode() && maxRound_ == round_ + 1;
}

bool LevelManager::RequestSettlement(SettlementResult result) {
    if (!IsActiveAndEnabled() || settlementResult_ != SettlementResult::None) return false;
    if (pendingSettlement_ == SettlementResult::Defeat) return false;
    if (result == SettlementResult::Victory && pendingSettlement_ != SettlementResult::None) return false;
    pendingSettlement_ = result;
    return true;
}

void LevelManager::DebugVictory() {
    if (RequestSettlement(SettlementResult::Victory)) pendingDebugVictory_ = true;
}

void LevelManager::RecordFiniteClear(std::int32_t waves) {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (!saves) return;
    const GameplayMapThemeController* themes = GameplayMapThemeController::TryGetExisting();
    saves->RecordForestClear(themes ? themes->CurrentMapId() : GameplayMapThemeController::OriginalMapId,
                             waves);
    if (waves >= EndlessVictoryMinimumCompletedWaves) UnlockNextDifficultyAfterClear(*saves);
}

void LevelManager::CommitSettlement() {
    if (pendingSettlement_ == SettlementResult::None) return;
    const SettlementResult result = settlementResult_ =
        std::exchange(pendingSettlement_, SettlementResult::None);
    const std::int32_t version = ++settlementVersion_;
    const bool isDebugVictory = std::exchange(pendingDebugVictory_, false);

    // The result is committed and blocks every other way on: the settlement must come, whatever fails here.
    try {
        if (waveManager_) waveManager_->StopWave();
        if (result == SettlementResult::Defeat) {
            GameTelemetry::EndRun("defeat");
            GameLog::LogInfo("失败");
            SettleRunResultOnce();
            if (auto* holes = BlackholeController::TryGetExisting()) holes->ClearBlackhole();
        } else {
            if (isDebugVictory) RecordDebugVictory();
            GameLog::LogInfo("胜利");
            CreditVictory();
        }
    } catch (...) {
        GameLog::LogException(std::current_exception(), this);
    }
    if (IsCurrentSettlement(result, version)) BeginSettlementTransition(result, version);
}

void LevelManager::RecordDebugVictory() {
    GameTelemetry::Record("run_integrity_changed", [] { return ParseJson(R"({"reason":"debug_victory"})"); });
    if (auto* events = InRunEventManager::TryGetExisting())
        events->OnCombatWaveCleared(EndlessVictoryMinimumCompletedWaves);
    RecordFiniteClear(EndlessVictoryMinimumCompletedWaves);
}

void LevelManager::BeginSettlementTransition(SettlementResult result, std::int32_t version) {
    CancelSettlementTransition();
    // One that was still open would lie over the settlement, and let time run on behind it when it is closed.
    OpenWindow::CloseAll();
    SetTemporaryTimeScale(kSlowMotionScale);
    settlementTransition_ = DelayedCall(*this, "Settlement", kSlowMotionRealSeconds, [this, result, version] {
                                EnterSettlement(result, version);
                            }).SetUnscaled();
}

void LevelManager::EnterSettlement(SettlementResult result, std::int32_t version) {
    settlementTransition_ = {};
    if (!IsCurrentSettlement(result, version)) return;
    ChangeState(LevelState::Settlement);
    if (!IsCurrentSettlement(result, version)) return;
    SetTemporaryTimeScale(0);
    if (result == SettlementResult::Defeat || IsEndlessMode())
        SettleRunResultOnce();
    else
        CreditVictory();
    if (!IsCurrentSettlement(result, version)) return;
    (result == SettlementResult::Victory ? OnVictory : OnDefeat).RaiseLogged();
    // Or whoever closes the program now would have to win the last fight again.
    SaveManager* saves = SaveManager::TryGetExisting();
    if (CanContinueToEndlessMode() && saves && saves->SaveLevel()) saves->SaveAutoSave();
}

// Whoever closes the program has seen how the run ends, although its window is still to come. And the disk
// may have room again for what it has refused.
void LevelManager::OnApplicationQuit() {
    if (settlementTransition_.IsActive())
        settlementTransition_.Complete();
    else if (settlementResult_ == SettlementResult::Defeat || (IsInSettlementPhase() && IsEndlessMode()))
        SettleRunResultOnce();
}

void LevelManager::CancelSettlementTransition() {
    std::exchange(settlementTransition_, {}).Kill();
}

void LevelManager::CancelPendingSteps() {
    CancelSettlementTransition();
    pendingSettlement_ = SettlementResult::None;
    pendingDebugVictory_ = waveClearPending_ = forcedWaveClearPending_ = false;
    ++settlementVersion_;
}

void LevelManager::ResetSettlementPhase() {
    CancelPendingSteps();
    settlementResult_ = SettlementResult::None;
    if (waveManager_) waveManager_->StopWave();
    hasSavedRunResult_ = false;
}

bool LevelManager::TrySettleRunResult() {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (settlementResult_ == SettlementResult::None || !saves) return false;
    if (!hasSavedRunResult_) {
        CurrencyManager* wallet = CurrencyManager::TryGetExisting();
        if (wallet) wallet->CreditPickupsInFlight();
        if (!saves->TrySettleRunCurrency(wallet ? wallet->Currency() : 0, true)) return false;
        hasSavedRunResult_ = true;
    }
    return TryDeleteSettledAutoSave(*saves);
}

void LevelManager::SettleRunResultOnce() {
    // Whatever goes wrong with the files, the settlement's window must still open.
    try {
        if (TrySettleRunResult()) return;
    } catch (...) {
        GameLog::LogException(std::current_exception(), this);
    }
    GameLog::LogError("本局结算未保存，已保留自动存档；返回营地或继续无尽前将重试。");
}

bool LevelManager::CanContinueToEndlessMode() const {
    return !IsEndlessMode() && maxRound_ == round_ + 1 && state_ == LevelState::Settlement &&
           settlementResult_ == SettlementResult::Victory && !hasSavedRunResult_;
}

void LevelManager::ContinueToEndlessMode() {
    if (!CanContinueToEndlessMode()) return;
    ContinueWonRun();
    OnEndlessContinuationStarted.Raise();
}

void LevelManager::ContinueWonRun() {
    endlessLevelManager_->EnableEndlessMode();
    if (auto* flags = EnemyEnhanceProgressSystem::TryGetExisting()) flags->RebuildFlagsForCurrentRound();
    ResetSettlementPhase();
    if (auto* time = TimeManager::TryGetExisting()) {
        time->ResetIsPaused();
        time->RestoreGameSpeed();
    }
    waveManager_->SetWaveData(CurrentRoundData());
    if (auto* weapons = WeaponManager::TryGetExisting()) weapons->EquipWeaponSkills();
    SwitchState(LevelState::Loot);
    GameTelemetry::Milestone("entered_endless");
}

}  // namespace game
