#pragma once

#include "core/scene/singleton.h"
#include "engine/base/date_time.h"
#include "engine/scene/routine.h"
#include "save/main_progress_data.h"
#include "save/run_checkpoint_data.h"

namespace game {

class CursedVaultCurseService;
class EnemyTraitService;
class EntityWithData;
class GeneBase;
class GridUnit;
class StorageBoxItem;
class TowerBase;
class UnitAttributeInspection;
class UnitPersistenceBinding;
class UnitState;
class UnitStateService;
struct StoredUnitPersistenceSaveData;
struct UnitPersistentSnapshot;

// What is needed to credit a run's crystals.
struct RunSettlementData {
    std::string ProfileId, RunId;
    std::int32_t EarnedCurrency = 0;

    static RunSettlementData From(const RunCheckpointData& run);
};

// The one owner of the permanent progress and of the run's checkpoint, and the game's door to their files. It
// lives in the persistent scene and reads nothing until it is asked.
class SaveManager : public Singleton<SaveManager>, public SaveFormat {
public:
    using MainProgressData = game::MainProgressData;
    using MainProgressField = game::MainProgressField;
    using RunCheckpointData = game::RunCheckpointData;
    using RunProgressInputs = game::RunProgressInputs;
    using RunSettlementData = game::RunSettlementData;
    using DifficultyFileData = game::DifficultyFileData;
    using DifficultyProgressData = game::DifficultyFileData;
    using RunDifficultyConfiguration = game::DifficultyFileData;
    using OpaqueSaveValue = game::OpaqueSaveValue;
    using SaveEntry = game::SaveEntry;
    using SaveFieldBuffer = game::SaveFieldBuffer;
    using SaveFileWrapper = game::SaveFileWrapper;
    using StringIntPair = game::StringIntPair;
    using BasementSaveData = game::BasementSaveData;
    using GeneSaveData = game::GeneSaveData;
    using StorageItemSaveData = game::StorageItemSaveData;
    using StoredUnitPersistenceSaveData = game::StoredUnitPersistenceSaveData;
    using TowerSaveData = game::TowerSaveData;
    using WaveTagListWrapper = game::WaveTagListWrapper;
    using Fields = std::vector<MainProgressField>;
    using Keys = std::vector<std::string_view>;

    static constexpr std::int32_t CurrentRunAttributeSourceFormatVersion = 16;

    // ---- what is in force
    MainProgressData& MainProgress() { return mainProgress_; }
    // Null outside a run.
    RunCheckpointData* CurrentRun() { return currentRun_ ? &*currentRun_ : nullptr; }
    void SetCurrentRun(RunCheckpointData run) { currentRun_ = std::move(run); }
    // The run's own copy while there is a run.
    RunProgressInputs& ProgressInputs() { return currentRun_ ? currentRun_->Inputs : mainProgress_.Inputs; }
    const std::vector<RunCheckpointData>& CheckpointHistory() const { return checkpointHistory_; }
    // The same, or null without a manager.
    static MainProgressData* ActiveMainProgress();
    static RunCheckpointData* ActiveRunCheckpoint();
    static RunProgressInputs* ActiveProgressInputs();

    bool IsResettingProfile() const { return isResettingProfile_; }
    bool IsReloadingScene() const { return isReloadingScene_; }
    // The same for those who may live without a manager: false then.
    static bool IsRunBeingRestored() { return TryGetExisting() && TryGetExisting()->isReloadingScene_; }
    // While it holds, nothing of a run may tick.
    bool IsGameplayRestoreBlocked() const {
        return isResettingProfile_ || isReloadingScene_ || checkpointRestoreFailed_;
    }

    // ---- reading and writing the two files (save_manager_files.cpp)
    SaveReadResult LastReadResult() const { return lastReadResult_; }
    std::optional<SaveFileWrapper> TryReadEnvelope(std::string_view name);
    // Null when the file can't be read; a missing one reads as a fresh profile. A damaged one is set aside
    // for its newest good backup, and counts as out of reach while that can't be put in its place.
    std::shared_ptr<const MainProgressData> TryReadMainSaveSnapshot();
    bool LoadMainProgress();
    bool HasMainSave();
    // The file is damaged and so are all its backups: only TryCreateFreshProfile goes on, if the player
    // agrees.
    bool IsMainSaveLost();
    // The file that is there and can't be read now, as on a bad sector: kMainSave, kAutoSave or none. The
    // trouble may pass.
    std::string_view FindFileOutOfReach();
    bool HasGoodBackup();
    // When the player no longer waits for it. The file is kept aside; the main save's newest good backup then
    // takes its place.
    static bool TryGoOnWithout(std::string_view name);
    // Also settles the run of an older build, and sets a damaged one or that of another profile aside.
    std::optional<RunCheckpointData> TryReadRunCheckpoint();
    bool TrySettleAutoSave(const SaveFileWrapper& envelope);
    // Throws rather than delete what belongs to another build, or can't be read at the moment.
    void DeleteAutoSave();
    bool SaveAutoSave(bool prettyPrint = false);
    bool WriteMainSnapshot(const MainProgressData& record, bool prettyPrint = false,
                           bool allowProfileReset = false);
    bool WriteSnapshotToFile(std::string_view name, const SaveFieldBuffer& buffer, bool prettyPrint,
                             bool allowProfileReset);
    static MainProgressData CreateFreshMainSave();
    static MainProgressData DecodeMainFields(const SaveFieldBuffer& buffer);
    static RunCheckpointData DecodeRunFields(const SaveFieldBuffer& buffer);
    // All that the checks of a save ask is loaded, and nothing of it is missing or damaged.
    static bool IsContentReady();
    // Just before a run starts, the achievements too. A failure is only a warning.
    static void BackupMainSaveBeforeRun();
    // The file and its backups.
    static void DeleteSaveFamily(std::string_view name);

    // ---- committing permanent progress (save_manager_commits.cpp)
    // These fields of MainProgress, merged with the file so that no unlock is lost. The balance is refused
    // during a run.
    bool SaveMainProgress(const Fields& fields);
    // The same without merging, to take something away.
    bool ReplaceMainProgress(const Fields& fields);
    // From another record, which then holds what was committed. After a refusal nothing has changed.
    bool SaveMainProgressFrom(MainProgressData& source, const Fields& fields);
    bool CanSubmitMainFields(const Fields& fields) const;
    bool CommitMainProgress(MainProgressData& source, const Keys& keys, bool replace);
    bool ReloadMainProgress(const Fields& fields);
    void SyncRunProgressInputs(const MainProgressData& committed, const Keys& keys);
    static MainProgressData BuildMainProgressPatchFields(const MainProgressData& stored,
                                                         const MainProgressData& source, const Keys& keys,
                                                         bool replace);
    static bool CopyMainProgressFields(MainProgressData& destination, const MainProgressData& committed,
                                       const Keys& keys);
    static bool IsPermanentUnlockList(std::string_view key);
    // What is bought is committed in the same write.
    bool TrySpendMainSaveCurrency(std::int32_t amount, bool useCurrentBalance, MainProgressData bought = {});
    std::optional<IdList> GetPureModeItemPreferences();
    bool SavePureModeItemPreferences(std::span<const std::string> itemIds);
    bool HasClearedForest();
    void RecordForestClear(std::string_view mapId, std::int32_t completedWaves);
    bool TrySetTutorialCompleted(bool isCompleted);
    bool ReplaceMainSaveForDebug(MainProgressData record);
    bool SetDifficultyUnlockForDebug(std::int32_t tierIndex, bool unlock);
    bool SetTeleportUnlocksForDebug(std::optional<std::int32_t> modes, std::optional<std::int32_t> scenes);
    static MainProgressData BuildTeleportUnlockDebugUpdate(std::optional<std::int32_t> modes,
                                                           std::optional<std::int32_t> scenes);

    // ---- beginning and end of profiles and runs (save_manager_lifecycle.cpp)
    // Keeps the permanent progress, and credits a run that was left over.
    bool TryPrepareNewGame();
    bool TryCreateFreshProfile();
    bool TrySettleAndDeleteAutoSave();
    void ResetMainSave();
    void ResetProfileRuntime();
    void PrepareRun();
    void GenerateNewSingleRunRandomSeed();
    std::int32_t EnsureSingleRunRandomSeed();
    // 0 while none is drawn.
    std::int32_t SingleRunRandomSeed() const { return singleRunRandomSeed_; }
    void SetSingleRunRandomSeed(std::int32_t seed) { singleRunRandomSeed_ = seed; }
    void ClearRunContext();
    void EndRunContext() { ClearRunContext(); }
    // The fee for the next run. It comes back if the program ends before that run is first saved.
    bool TryPayRunEntry(std::int32_t fee);
    // Credits what exceeds the total that this run has been credited before.
    bool TrySettleRunCurrency(std::int32_t total, bool saveDifficultyProgress);
    static MainProgressData BuildCurrencySettlement(const MainProgressData& stored,
                                                    const RunSettlementData& run, std::int32_t total);
    static RunSettlementData ParseRunSettlementEntries(const SaveFileWrapper& envelope);
    static void CaptureDifficultyProgress(MainProgressData& destination);
    static void CaptureRunDifficultySelection(RunCheckpointData& destination);
    bool SaveDifficultyProgressToMainSave();
    void RestoreDifficultyContext();

    // ---- checking against the content (save_content_sanitizer.cpp, save_manager_validation.cpp)
    static void SanitizeMainProgress(SaveFieldBuffer& buffer);
    static void SanitizeProgressInputs(SaveFieldBuffer& buffer);
    static void SanitizeSkinInputs(SaveFieldBuffer& buffer);
    static void SanitizeSavedDifficulty(SaveFieldBuffer& buffer, bool isCheckpoint);
    static bool WeaponExists(std::string_view id);
    static bool ItemExists(std::string_view id);
    static bool MetaProgressExists(std::string_view id);
    // Drops and clamps what it can, and throws for damage to the structure.
    static void SanitizeRunFields(SaveFieldBuffer& buffer);
    static void SanitizeRunCheckpoint(RunCheckpointData& checkpoint);
    // Strict: any broken rule throws.
    static void ValidateRunUnitSnapshots(RunCheckpointData& checkpoint);
    static void ValidateStorageSaveSources();
    // Adds the unit's cells to those that are taken; throws when one is taken already.
    static void ValidatePlacementInput(const std::string& id, Vector2Int position, std::int32_t rotation,
                                       std::set<std::pair<int, int>>& occupied);
    static bool IsTowerUnitId(std::string_view id) { return id.starts_with('T') || id.starts_with('1'); }
    static bool IsGeneUnitId(std::string_view id) { return id.starts_with('P') || id.starts_with('3'); }

    // ---- capturing and restoring a run (save_manager_capture.cpp, save_manager_restore.cpp)
    // Takes a checkpoint, and writes no file. A failed capture leaves the last one; in combat nothing is
    // captured.
    bool SaveLevel();
    // A whole checkpoint of the shop that isn't committed, and the way back to it after a failed import.
    RunCheckpointData CaptureBuildRecoveryCheckpoint();
    void RecoverFailedBuild(RunCheckpointData checkpoint);
    // A unit was moved half-way: nothing more is saved until the run is loaded again.
    void RejectIncompleteUnitTransition(const std::exception_ptr& failure);
    // It parses both files and may settle or delete the run's: ask once when a menu opens, never each frame.
    bool CheckCanContinue();
    void ContinueGame();
    bool LoadLevel();
    void RestoreCheckpointHistory(const RunCheckpointData& checkpoint);
    void TryRestoreLootChestsAfterStateEntered();
    // The session's services, from its start to its end.
    void BindUnitStates(UnitStateService* service) { unitStates_ = service; }
    void BindEnemyTraitPersistence(EnemyTraitService* service) { enemyTraits_ = service; }
    void BindCursedVaultCurses(CursedVaultCurseService* service) { cursedVaultCurses_ = service; }
    void UnbindEnemyTraitPersistence(const EnemyTraitService* service);
    void UnbindCursedVaultCurses(const CursedVaultCurseService* service);

    // ---- single units (save_manager_units.cpp)
    static std::string GetSnapshotCoatingId(const UnitPersistentSnapshot& snapshot);
    static Vector2Int GetGridUnitSaveGridPos(const GridUnit& unit);
    static BasementSaveData CaptureBasementState(TowerBase& base);
    static TowerSaveData CaptureTower(TowerBase& tower);
    static GeneSaveData CaptureGene(GeneBase& gene);
    static StorageItemSaveData CaptureStoredItem(const StorageBoxItem& item);
    static std::shared_ptr<UnitPersistenceBinding> RestoreStoredItemBinding(
        const StorageItemSaveData& record);
    // For a unit's initializer, which runs before its state is bound.
    static void RestorePersistentInputs(UnitPersistenceBinding* binding,
                                        const UnitPersistentSnapshot& snapshot, std::int32_t entityId);
    static void RestoreGridPlacement(GridUnit* unit, Vector2Int gridPos, std::int32_t rotateTimes);
    static void RestorePersistentWeight(SceneObject* unit, UnitState* state);
    // The unit keeps its health.
    static void RestoreCoating(EntityWithData* host, GridUnit* unit, const std::string& coatingId);
    static void RestoreUnitResources(EntityWithData& host, const UnitPersistentSnapshot& snapshot);
    static void RefreshTowerAttackRange(TowerBase& tower);
    // Tells the services that keep state for each unit.
    static void NotifyRuntimeUnitRestored(SceneObject* unit, bool notifyNewMechanics);
    // Its growth is written into the checkpoint at once, in the middle of a combat.
    void PersistPhantomRecyclerStateToAutoSave(GeneBase* gene, std::int32_t attackGrowthBonus);
    // These only read a checkpoint, for the developer's tools.
    static std::vector<UnitPersistentSnapshot> CaptureCheckpointUnitInputs(
        const RunCheckpointData& checkpoint);
    static std::string DescribeCheckpointInputs(const RunCheckpointData& checkpoint);
    static UnitAttributeInspection InspectCheckpointUnit(UnitPersistentSnapshot snapshot);

    void OnApplicationQuit() override;

private:
    struct FileStamp {
        FilePath path;
        WallTime writeTime;
        std::int64_t length = 0;
        bool operator==(const FileStamp&) const = default;
    };

    std::shared_ptr<const MainProgressData> ReadMainSave();
    // The newest one.
    static std::optional<FilePath> FindGoodBackup();
    bool TryFallBackTo(const FilePath& backup);
    void RequireReplaceable(std::string_view name, bool allowProfileReset);
    Routine ReturnToMenuAfterProfileReset();
    void SettleRunEntries(std::string_view savedRunId);
    bool HasPendingUnitTransitions() const;
    RunCheckpointData BuildDraft();
    Routine ReloadPersistAndGameplay(RunCheckpointData checkpoint);
    std::optional<RunCheckpointData> FindRunToContinue();
    void FinishRestore(const RunCheckpointData& checkpoint, const std::exception_ptr& failure);

    class CheckpointCaptureOperation;
    class CheckpointRestoreOperation;

    MainProgressData mainProgress_;
    std::optional<RunCheckpointData> currentRun_;
    std::vector<RunCheckpointData> checkpointHistory_;
    std::int32_t singleRunRandomSeed_ = 0;
    // The id that the next run must take; empty when no fee was paid.
    std::string paidRunId_;

    SaveReadResult lastReadResult_ = SaveReadResult::Missing;
    bool mainSaveWasMissing_ = false;
    std::shared_ptr<const MainProgressData> cachedMainSnapshot_;
    FileStamp cachedMainStamp_;
    std::string lastMainSnapshotError_;

    // A full disk has kept the last checkpoint from the run's file.
    bool isRunFileBehind_ = false;

    bool isResettingProfile_ = false;
    bool isReloadingScene_ = false;
    bool capturingCheckpoint_ = false;
    bool restoreRunning_ = false;
    // From the start of a restore until it has completed.
    bool checkpointRestoreFailed_ = false;
    // Its chests come back once the level has entered Loot.
    std::optional<RunCheckpointData> pendingLootCheckpoint_;

    UnitStateService* unitStates_ = nullptr;
    EnemyTraitService* enemyTraits_ = nullptr;
    CursedVaultCurseService* cursedVaultCurses_ = nullptr;
};

}  // namespace game
