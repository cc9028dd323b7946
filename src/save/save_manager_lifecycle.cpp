// When a profile and a run begin and end, and how a run's crystals reach the profile exactly once.

#include "camp/food/camp_food_run_state.h"
#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "economy/currency_manager.h"
#include "engine/base/guid.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "field/entities/field_item.h"
#include "field/entities/unit_persistence_binding.h"
#include "meta/enemy_handbook_progress.h"
#include "player/weapon_manager.h"
#include "run/loop/transition_manager.h"
#include "save/earned_progress.h"
#include "save/format/save_fields.h"
#include "save/format/save_file_store.h"
#include "save/save_manager.h"
#include "save/save_troubles.h"
#include "ui/hud/item_status_bar_damage_display_settings.h"

namespace game {
namespace {

using Result = SaveReadResult;

std::int32_t DrawRunSeed() {
    return Random::Shared().Range(1, std::numeric_limits<std::int32_t>::max());
}

// A file of another build, or one that is only out of reach, is nobody's to replace.
bool MustBeKept(Result result) {
    return result == Result::TagMismatch || result == Result::FutureVersion || result == Result::ReadFailed;
}

void ResetWeaponSelection(World& world, const MainProgressData& main) {
    if (WeaponManager* weapons = world.FindFirst<WeaponManager>(true))
        weapons->ResetSelectionFromMainSave(&main);
}

}  // namespace

// ---- profiles

bool SaveManager::TryPrepareNewGame() {
    if (isResettingProfile_ || !TryReadMainSaveSnapshot()) return false;
    if (mainSaveWasMissing_) {
        if (!TryCreateFreshProfile()) return false;
    } else {
        if (!TrySettleAndDeleteAutoSave()) return false;
        SettleRunEntries({});
        if (!LoadMainProgress()) return false;
        ClearRunContext();
        RestoreDifficultyContext();
    }
    ResetWeaponSelection(World(), mainProgress_);
    return true;
}

bool SaveManager::TrySettleAndDeleteAutoSave() {
    // Its file lacks what it has earned since the disk was full, which may still have room for the profile
    // alone.
    if (isRunFileBehind_ && currentRun_ && !TrySettleRunCurrency(currentRun_->EarnedCurrency(), false))
        return false;
    try {
        // A run that can't go on is paid for all the same, but somebody may yet be able to mend its file.
        const FilePath path = SaveFilePolicy::GetPath(kAutoSave);
        if (!TryReadRunCheckpoint() && lastReadResult_ == Result::Corrupt && FileExists(path))
            SaveFileStore::CopyDamagedAside(path);
        if (const auto envelope = TryReadEnvelope(kAutoSave)) return TrySettleAutoSave(*envelope);
        return lastReadResult_ == Result::Missing;
    } catch (const Error& failure) {
        GameLog::LogError("SaveManager: 旧局能源水晶结算失败，保留自动存档 -> " + failure.Message());
        return false;
    }
}

bool SaveManager::TryCreateFreshProfile() {
    const MainProgressData fresh = CreateFreshMainSave();
    try {
        for (const std::string_view name : {kMainSave, kAutoSave})
            if (!TryReadEnvelope(name) && MustBeKept(lastReadResult_)) return false;
        // Somebody may yet be able to mend what the game can't read.
        if (!ReadMainSave() && lastReadResult_ == Result::Corrupt)
            SaveFileStore::SetDamagedAside(SaveFilePolicy::GetPath(kMainSave));
        if (!WriteMainSnapshot(fresh, false, true)) return false;
    } catch (const Error& failure) {
        GameLog::LogError("重置存档失败，已取消开始新游戏：" + failure.Message());
        return false;
    }
    mainSaveWasMissing_ = false;
    mainProgress_ = fresh;
    ClearRunContext();
    try {
        // Only who asks for a reset gives the old profile's run up.
        if (isResettingProfile_ || !FileExists(SaveFilePolicy::GetPath(kAutoSave)))
            DeleteAutoSave();
        else
            SaveTroubles::SetRunAside(SaveTrouble::RunIsOfAnotherProfile);
    } catch (const Error& failure) {
        GameLog::LogWarning("主档已重置，旧对局清理失败；档案身份已隔离：" + failure.Message());
    }
    try {
        // None of them was any good, but they may be all that is left of the old profile: one comes within
        // reach again, or somebody can mend it.
        const FilePath main = SaveFilePolicy::GetPath(kMainSave);
        isResettingProfile_ ? SaveFileStore::DeleteBackups(main) : SaveFileStore::SetBackupsAside(main);
    } catch (const Error& failure) {
        GameLog::LogWarning("主档已重置，旧备份清理失败：" + failure.Message());
    }
    ItemStatusBarDamageDisplaySettings::ShowRoundDamageToNewPlayer();
    ResetProfileRuntime();
    return true;
}

void SaveManager::ResetMainSave() {
    if (std::exchange(isResettingProfile_, true)) return;
    if (!TryCreateFreshProfile()) {
        isResettingProfile_ = false;
        return;
    }
    StopRoutines();
    StartRoutine(ReturnToMenuAfterProfileReset());
}

// Where this ends early the reset stays marked, so that what is still alive of the old profile can't be
// saved.
Routine SaveManager::ReturnToMenuAfterProfileReset() {
    const Ref<TransitionManager> scenes = World().FindFirst<TransitionManager>(true);
    if (!scenes) {
        GameLog::LogError("存档已重置，但场景管理器缺失，请重新启动游戏。");
        co_return;
    }
    while (scenes->IsTransition() || !scenes->IsSceneRevealComplete()) co_await NextFrame();
    scenes->TransByIndex(scenes->menuIndex);
    while (scenes->IsTransition()) co_await NextFrame();
    if (!LoadMainProgress()) co_return;
    ClearRunContext();
    ResetProfileRuntime();
    isResettingProfile_ = false;
}

void SaveManager::ResetProfileRuntime() {
    RestoreDifficultyContext();
    EnemyHandbookProgress::Reset();
    CampFoodRunState::BeginCampOfferSession();
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting()) {
        board->SetGameMode(EGameMode::Standard);
        board->SetGameplayMapId("Forest");
        board->ClearPureModeSelectedItemIds();
        board->SetGuideSystemEnabled(true);
    }
    ResetWeaponSelection(World(), mainProgress_);
    if (CurrencyManager* wallet = World().FindFirst<CurrencyManager>(true)) wallet->SetCurrency(0);
}

// ---- runs

void SaveManager::PrepareRun() {
    if (currentRun_) return;
    // A developer's start goes straight into a run, past the menu that loads or makes the profile.
    if (mainProgress_.ProfileId.empty() && LoadMainProgress() && mainSaveWasMissing_)
        WriteMainSnapshot(mainProgress_);
    currentRun_.emplace();
    currentRun_->ProfileId = mainProgress_.ProfileId;
    currentRun_->Inputs = mainProgress_.Inputs;
    currentRun_->SetWeaponId(mainProgress_.SelectedWeaponId());
}

void SaveManager::GenerateNewSingleRunRandomSeed() {
    PrepareRun();
    UnitPersistenceBinding::ClearEntityContentIds();
    // The dragon and the princess's weapon are there before the run begins, and their damage needs a name
    // too.
    for (FieldItem* unit : World().FindAll<FieldItem>())
        if (const UnitPersistenceBinding* binding = unit->GetPersistenceBinding();
            binding && unit->UnitState())
            UnitPersistenceBinding::RegisterEntityContentId(binding->EntityID(), unit->ContentId());
    checkpointRestoreFailed_ = false;
    singleRunRandomSeed_ = DrawRunSeed();
    currentRun_->SetRandomSeed(singleRunRandomSeed_);
    currentRun_->SetRunId(paidRunId_.empty() ? NewGuid() : std::exchange(paidRunId_, {}));
    currentRun_->SetTutorialConnectorGranted(false);
    GameTelemetry::BeginRun(currentRun_->RunId());
}

std::int32_t SaveManager::EnsureSingleRunRandomSeed() {
    if (singleRunRandomSeed_ == 0) singleRunRandomSeed_ = DrawRunSeed();
    return singleRunRandomSeed_;
}

void SaveManager::ClearRunContext() {
    currentRun_.reset();
    checkpointHistory_.clear();
    pendingLootCheckpoint_.reset();
    singleRunRandomSeed_ = 0;
    paidRunId_.clear();
    isReloadingScene_ = restoreRunning_ = checkpointRestoreFailed_ = isRunFileBehind_ = false;
}

// ---- crystals

bool SaveManager::TryPayRunEntry(std::int32_t fee) {
    const auto stored = TryReadMainSaveSnapshot();
    if (!stored) return false;
    SettlementLedger fees = stored->RunEntryFees() ? *stored->RunEntryFees() : SettlementLedger();
    std::string runId = NewGuid();
    fees.InsertOrAssign(runId, fee);
    MainProgressData receipt;
    receipt.SetRunEntryFees(std::move(fees));
    if (!TrySpendMainSaveCurrency(fee, true, std::move(receipt))) return false;
    paidRunId_ = std::move(runId);
    return true;
}

// A run that has been saved or settled is under way and was worth its fee; any other never began.
void SaveManager::SettleRunEntries(std::string_view savedRunId) {
    const auto stored = TryReadMainSaveSnapshot();
    const SettlementLedger* fees = stored ? stored->RunEntryFees() : nullptr;
    if (!fees || fees->empty()) return;
    const SettlementLedger* settled = stored->RunCurrencySettlements();
    std::int32_t balance = stored->CurrencyBalance();
    for (const auto& [runId, fee] : *fees)
        if (runId != savedRunId && !(settled && settled->Contains(runId)))
            balance = AddSaturating(balance, std::max(0, fee));
    MainProgressData patch;
    patch.SetCurrencyBalance(balance);
    patch.SetRunEntryFees({});
    CommitMainProgress(patch, {ProgressFieldKey(MainProgressField::CurrencyBalance), "RunEntryFees"}, false);
}

RunSettlementData RunSettlementData::From(const RunCheckpointData& run) {
    return {run.ProfileId, run.RunId(), run.EarnedCurrency()};
}

bool SaveManager::TrySettleRunCurrency(std::int32_t total, bool saveDifficultyProgress) {
    if (isResettingProfile_) return false;
    EarnedProgress::SaveOwed(*this);
    try {
        if (!currentRun_) ThrowInvalidOperation("当前不是局内存档，不能结算战斗收益。");
        const auto stored = TryReadMainSaveSnapshot();
        if (!stored) return false;
        MainProgressData settled =
            BuildCurrencySettlement(*stored, RunSettlementData::From(*currentRun_), total);
        if (saveDifficultyProgress) {
            MainProgressData reached;
            CaptureDifficultyProgress(reached);
            settled = BuildMainProgressPatchFields(
                settled, reached, {ProgressFieldKey(MainProgressField::DifficultyProgress)}, false);
        }
        return WriteMainSnapshot(settled);
    } catch (const Error& failure) {
        GameLog::LogError("[SaveManager] 能源水晶结算失败，保留本局存档：" + failure.Message());
        return false;
    }
}

MainProgressData SaveManager::BuildCurrencySettlement(const MainProgressData& stored,
                                                      const RunSettlementData& run, std::int32_t total) {
    if (run.RunId.empty()) ThrowInvalidOperation("局内存档缺少稳定身份，不能结算。");
    if (stored.ProfileId != run.ProfileId) ThrowInvalidOperation("对局不属于当前主档。");
    if (stored.CurrencyBalance() < 0) ThrowInvalidOperation("主存档能源水晶余额无效。");

    SettlementLedger ledger =
        stored.RunCurrencySettlements() ? *stored.RunCurrencySettlements() : SettlementLedger();
    const std::int32_t* entry = ledger.Find(run.RunId);
    const std::int32_t credited = entry ? *entry : 0, owed = std::max({credited, 0, total});
    ledger.InsertOrAssign(run.RunId, owed);

    MainProgressData settled = stored;
    // A full purse takes no more. A refusal here would keep the player from ever beginning another run.
    settled.SetCurrencyBalance(AddSaturating(stored.CurrencyBalance(), owed - credited));
    settled.SetRunCurrencySettlements(std::move(ledger));
    return settled;
}

RunSettlementData SaveManager::ParseRunSettlementEntries(const SaveFileWrapper& envelope) {
    RunCheckpointData run;
    run.ProfileId = envelope.header ? envelope.header->profileId : "";
    std::set<std::string> seen;
    if (envelope.entries)
        for (const std::optional<SaveEntry>& entry : *envelope.entries) {
            if (!entry || IsBlank(entry->key) || !seen.insert(entry->key).second)
                ThrowInvalidOperation("旧对局包含缺失或重复字段。");
            // The rest may be of a form that this build can't read any more.
            if (entry->key != "SingleRunId" && entry->key != "Currency") continue;
            if (auto value = DeserializeFileEntry(*entry, IsInKeySet(entry->key, MainProgressKeys), false))
                run.Apply(entry->key, *std::move(value));
        }
    if (IsBlank(run.RunId()) || !run.HasEarnedCurrency() || run.EarnedCurrency() < 0)
        ThrowInvalidOperation("旧对局缺少有效结算身份或收益。");
    return RunSettlementData::From(run);
}

// ---- difficulty

void SaveManager::CaptureDifficultyProgress(MainProgressData& destination) {
    if (const GameBlackBoard* board = GameBlackBoard::TryGetExisting())
        destination.SetDifficultyProgress(
            {{}, board->GetMaxUnlockedLinearTierIndex(), board->GetCustomModeUnlocked()});
}

bool SaveManager::SaveDifficultyProgressToMainSave() {
    MainProgressData patch;
    CaptureDifficultyProgress(patch);
    return EarnedProgress::Save(*this, patch, {MainProgressField::DifficultyProgress});
}

void SaveManager::CaptureRunDifficultySelection(RunCheckpointData& destination) {
    if (const GameBlackBoard* board = GameBlackBoard::TryGetExisting())
        destination.SetDifficultyConfiguration({board->GetDifficultySelectionState(),
                                                board->GetMaxUnlockedLinearTierIndex(),
                                                board->GetCustomModeUnlocked()});
}

void SaveManager::RestoreDifficultyContext() {
    GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    if (!board) return;
    const DifficultyFileData* progress = mainProgress_.DifficultyProgress();
    board->SetMaxUnlockedLinearTierIndex(progress ? progress->MaxUnlockedLinearTierIndex : 0);
    board->SetCustomModeUnlocked(progress && progress->CustomModeUnlocked);
    const DifficultyFileData* ofRun = currentRun_ ? currentRun_->DifficultyConfiguration() : nullptr;
    const DifficultySelectionState selection =
        ofRun ? ofRun->SelectionState.value_or(DifficultySelectionState()) : DifficultySelectionState();
    board->SetDifficultySelectionState(&selection);
}

void SaveManager::UnbindEnemyTraitPersistence(const EnemyTraitService* service) {
    if (enemyTraits_ == service) enemyTraits_ = nullptr;
}

void SaveManager::UnbindCursedVaultCurses(const CursedVaultCurseService* service) {
    if (cursedVaultCurses_ == service) cursedVaultCurses_ = nullptr;
}

}  // namespace game
