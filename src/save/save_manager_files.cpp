// The two progress files on disk. A file that isn't understood is never overwritten by accident: every write
// first reads what it would replace.

#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "engine/base/guid.h"
#include "engine/base/text.h"
#include "engine/content/content_faults.h"
#include "engine/registry/register.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/skin_selection_catalog.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/loop/level_manager.h"
#include "save/achievement_save_manager.h"
#include "save/earned_progress.h"
#include "save/format/save_file_reading.h"
#include "save/format/save_file_store.h"
#include "save/save_content_sanitizer.h"
#include "save/save_manager.h"
#include "save/save_troubles.h"

namespace game {

REGISTER_TYPE(SaveManager).Field("dontDestroyOnLoad", &SaveManager::dontDestroyOnLoad);

namespace {

using Result = SaveReadResult;

bool IsMainSave(std::string_view name) {
    return EqualsIgnoringCase(FilePath(name).stem().string(), kMainSave);
}

const auto kWarn = [](const std::string& text) { GameLog::LogWarning(text); };

Result ResultOfCheckFailure(const Error& failure) {
    if (failure.Is(ErrorKind::IO) || failure.Is(ErrorKind::Access)) return Result::ReadFailed;
    return SaveManager::IsContentReady() ? Result::Corrupt : Result::ContentNotReady;
}

MainProgressData ParseMainSaveSnapshot(const SaveFileWrapper& envelope) {
    SaveFieldBuffer buffer = SaveFormat::ParseMainSaveEntries(envelope, true);
    SaveManager::SanitizeMainProgress(buffer);
    return SaveManager::DecodeMainFields(buffer);
}

bool IsGoodMainSave(const FilePath& path) {
    try {
        const SaveFileReading reading = ReadSaveText(ReadTextFile(path), true);
        if (reading.result != Result::Success) return false;
        ParseMainSaveSnapshot(reading.envelope);
        return true;
    } catch (const Error&) {
        return false;
    }
}

std::optional<FilePath> TrySetAsideOutOfReach(const FilePath& path) {
    try {
        const FilePath aside = SaveFileStore::SetDamagedAside(path);
        GameLog::LogWarning("存档暂时无法访问，文件保留为 " + aside.filename().string() + "。");
        return aside;
    } catch (const Error& failure) {
        GameLog::LogError("无法访问的存档不能移开：" + failure.Message());
        return std::nullopt;
    }
}

// For a record that holds all that the file did: on a bad sector it would refuse every later one. Where
// nothing takes its place, as on a full disk, it comes back, or the game would go on from an older backup.
bool WriteDespiteBadSector(std::string_view name, FunctionRef<bool()> write) {
    const FilePath path = SaveFilePolicy::GetPath(name);
    const auto aside = SaveFileStore::IsOutOfReach(path) ? TrySetAsideOutOfReach(path) : std::nullopt;
    if (write()) return true;
    try {
        // What has failed may have come after the file was written.
        if (aside && !FileExists(path)) RenameFileOver(*aside, path);
    } catch (const Error& failure) {
        GameLog::LogError("无法访问的存档不能移回：" + failure.Message());
    }
    return false;
}

}  // namespace

MainProgressData* SaveManager::ActiveMainProgress() {
    SaveManager* saves = TryGetExisting();
    return saves ? &saves->mainProgress_ : nullptr;
}

RunCheckpointData* SaveManager::ActiveRunCheckpoint() {
    SaveManager* saves = TryGetExisting();
    return saves ? saves->CurrentRun() : nullptr;
}

RunProgressInputs* SaveManager::ActiveProgressInputs() {
    SaveManager* saves = TryGetExisting();
    return saves ? &saves->ProgressInputs() : nullptr;
}

bool SaveManager::IsContentReady() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board && board->IsPersistenceContentReady && IsContentWhole() && SkinSelectionCatalog::Load() &&
           DifficultyProfile::LoadRuntimeProfile();
}

MainProgressData SaveManager::CreateFreshMainSave() {
    MainProgressData fresh;
    fresh.ProfileId = NewGuid();
    fresh.SetCurrencyBalance(0);
    fresh.SetHighestClearedEndlessWave(0);
    fresh.SetSeenModes({});
    const std::string gun(CharacterWeaponUnlockState::DefaultWeaponId);
    fresh.SetSelectedWeaponId(gun);
    fresh.Inputs.SetUnlockedWeapons({gun, std::string(CharacterWeaponUnlockState::StarterSwordWeaponId)});
    fresh.Inputs.SetUnlockedTokens({});
    fresh.SetGuideTutorialCompleted(false);
    return fresh;
}

MainProgressData SaveManager::DecodeMainFields(const SaveFieldBuffer& buffer) {
    MainProgressData record;
    record.ApplyAll(buffer);
    return record;
}

RunCheckpointData SaveManager::DecodeRunFields(const SaveFieldBuffer& buffer) {
    RunCheckpointData record;
    record.ApplyAll(buffer);
    return record;
}

std::optional<SaveFileWrapper> SaveManager::TryReadEnvelope(std::string_view name) {
    SaveFileReading reading = ReadSaveFile(SaveFilePolicy::GetPath(name), IsMainSave(name));
    lastReadResult_ = reading.result;
    return reading.IsReadable() ? std::optional(std::move(reading.envelope)) : std::nullopt;
}

// ---- the main save

std::shared_ptr<const MainProgressData> SaveManager::TryReadMainSaveSnapshot() {
    auto snapshot = ReadMainSave();
    // A profile whose file alone has vanished isn't a new one.
    const bool isLost = snapshot ? mainSaveWasMissing_ : lastReadResult_ == Result::Corrupt;
    const std::optional<FilePath> backup = isLost ? FindGoodBackup() : std::nullopt;
    if (!backup) return snapshot;
    if (TryFallBackTo(*backup)) return ReadMainSave();
    // As on a full disk. A new profile is small enough to fit there, and would end the backups.
    mainSaveWasMissing_ = false;
    lastReadResult_ = Result::ReadFailed;
    return nullptr;
}

std::shared_ptr<const MainProgressData> SaveManager::ReadMainSave() {
    mainSaveWasMissing_ = false;
    try {
        FileStamp stamp{SaveFilePolicy::GetPath(kMainSave)};
        if (FileExists(stamp.path)) {
            stamp.writeTime = LastWriteTime(stamp.path);
            stamp.length = FileLength(stamp.path);
            if (cachedMainSnapshot_ && stamp == cachedMainStamp_) {
                lastReadResult_ = Result::Success;
                return cachedMainSnapshot_;
            }
        }
        cachedMainSnapshot_ = nullptr;
        if (const auto envelope = TryReadEnvelope(kMainSave)) {
            cachedMainSnapshot_ = std::make_shared<const MainProgressData>(ParseMainSaveSnapshot(*envelope));
            cachedMainStamp_ = stamp;
            lastMainSnapshotError_.clear();
            return cachedMainSnapshot_;
        }
        mainSaveWasMissing_ = lastReadResult_ == Result::Missing;
        return mainSaveWasMissing_ ? std::make_shared<const MainProgressData>(CreateFreshMainSave())
                                   : nullptr;
    } catch (const Error& failure) {
        cachedMainSnapshot_ = nullptr;
        lastReadResult_ = ResultOfCheckFailure(failure);
        if (std::exchange(lastMainSnapshotError_, failure.Message()) != failure.Message())
            GameLog::LogError("主进度读取失败：" + failure.Message());
        return nullptr;
    }
}

std::optional<FilePath> SaveManager::FindGoodBackup() {
    const auto backups = SaveFileStore::ListBackups(SaveFilePolicy::GetPath(kMainSave));
    const auto found = std::ranges::find_if(backups, IsGoodMainSave);
    return found == backups.end() ? std::nullopt : std::optional(*found);
}

bool SaveManager::TryFallBackTo(const FilePath& backup) {
    const FilePath path = SaveFilePolicy::GetPath(kMainSave);
    // The damaged file is copied aside and then replaced, so that no moment is without a main save.
    FilePath aside;
    try {
        if (FileExists(path)) aside = SaveFileStore::CopyDamagedAside(path);
        SaveFileStore::Write(path, ReadTextFile(backup), kWarn);
        GameLog::LogWarning(
            "主存档损坏或丢失，已从备份恢复：" + backup.filename().string() +
            (aside.empty() ? "。" : "，损坏的文件保留为 " + aside.filename().string() + "。"));
        SaveTroubles::Occurred.RaiseLogged(SaveTrouble::BackupWasUsed);
        return true;
    } catch (const Error& failure) {
        GameLog::LogError("主存档备份恢复失败：" + failure.Message());
        // Or each try would leave another copy on a disk that is full already.
        std::error_code ignored;
        std::filesystem::remove(aside, ignored);
        return false;
    }
}

bool SaveManager::LoadMainProgress() {
    const auto snapshot = TryReadMainSaveSnapshot();
    if (snapshot) mainProgress_ = *snapshot;
    return snapshot != nullptr;
}

bool SaveManager::HasMainSave() {
    return TryReadMainSaveSnapshot() && !mainSaveWasMissing_;
}

bool SaveManager::IsMainSaveLost() {
    return !TryReadMainSaveSnapshot() && lastReadResult_ == Result::Corrupt;
}

std::string_view SaveManager::FindFileOutOfReach() {
    if (!TryReadMainSaveSnapshot()) return lastReadResult_ == Result::ReadFailed ? kMainSave : "";
    TryReadEnvelope(kAutoSave);
    return lastReadResult_ == Result::ReadFailed ? kAutoSave : "";
}

bool SaveManager::HasGoodBackup() {
    return FindGoodBackup().has_value();
}

bool SaveManager::TryGoOnWithout(std::string_view name) {
    return TrySetAsideOutOfReach(SaveFilePolicy::GetPath(name)).has_value();
}

void SaveManager::BackupMainSaveBeforeRun() {
    SaveFileStore::Backup(SaveFilePolicy::GetPath(kMainSave), kWarn);
    AchievementSaveManager::BackupBeforeRun();
}

void SaveManager::DeleteSaveFamily(std::string_view name) {
    SaveFileStore::DeleteFamily(SaveFilePolicy::GetPath(name));
}

// ---- the run file

std::optional<RunCheckpointData> SaveManager::TryReadRunCheckpoint() {
    try {
        const auto envelope = TryReadEnvelope(kAutoSave);
        if (!envelope) {
            if (lastReadResult_ == Result::Corrupt) SaveTroubles::SetRunAside(SaveTrouble::RunIsUnreadable);
            return std::nullopt;
        }
        if (lastReadResult_ == Result::SettlementRequired) {
            TrySettleAutoSave(*envelope);
            return std::nullopt;
        }
        SaveFieldBuffer buffer = ParseRunEntries(*envelope, true);
        const auto main = TryReadMainSaveSnapshot();
        if (!main || mainSaveWasMissing_) return std::nullopt;
        if (buffer.ProfileId != main->ProfileId) {
            lastReadResult_ = Result::ProfileMismatch;
            SaveTroubles::SetRunAside(SaveTrouble::RunIsOfAnotherProfile);
            return std::nullopt;
        }
        SanitizeRunFields(buffer);
        RunCheckpointData checkpoint = DecodeRunFields(buffer);
        ValidateRunUnitSnapshots(checkpoint);
        SaveContentSanitizer::RequireCatalog();
        return checkpoint;
    } catch (const Error& failure) {
        lastReadResult_ = ResultOfCheckFailure(failure);
        GameLog::LogError("对局读取失败，保留当前运行状态：" + failure.Message());
        if (lastReadResult_ == Result::Corrupt)
            SaveTroubles::Occurred.RaiseLogged(SaveTrouble::RunIsUnreadable);
        return std::nullopt;
    }
}

bool SaveManager::TrySettleAutoSave(const SaveFileWrapper& envelope) {
    const auto setAside = [&](Result result, SaveTrouble reason) {
        SaveTroubles::SetRunAside(reason);
        lastReadResult_ = result;
        return true;
    };
    RunSettlementData run;
    try {
        run = ParseRunSettlementEntries(envelope);
    } catch (const Error& failure) {
        if (ResultOfFailure(failure) != Result::Corrupt) throw;
        GameLog::LogWarning("旧局结算字段损坏，放弃自动存档：" + failure.Message());
        return setAside(Result::Corrupt, SaveTrouble::RunIsUnreadable);
    }
    EarnedProgress::SaveOwed(*this);
    const auto main = TryReadMainSaveSnapshot();
    if (!main) return false;
    if (mainSaveWasMissing_ || main->ProfileId != run.ProfileId)
        return setAside(Result::ProfileMismatch, SaveTrouble::RunIsOfAnotherProfile);
    if (!WriteMainSnapshot(BuildCurrencySettlement(*main, run, run.EarnedCurrency))) return false;
    DeleteSaveFamily(kAutoSave);
    lastReadResult_ = Result::Missing;
    return true;
}

void SaveManager::DeleteAutoSave() {
    // Nobody goes on with it from memory either.
    isRunFileBehind_ = false;
    TryReadEnvelope(kAutoSave);
    if (lastReadResult_ == Result::TagMismatch || lastReadResult_ == Result::FutureVersion)
        ThrowInvalidOperation("不能删除其他标记或未来版本的对局。");
    if (lastReadResult_ == Result::ReadFailed)
        throw Error(ErrorKind::IO, "自动存档暂时无法读取，保留文件，稍后重试删除。");
    DeleteSaveFamily(kAutoSave);
}

// ---- writing

bool SaveManager::SaveAutoSave(bool prettyPrint) {
    // A lost run is gone for good. Until its settlement stands, the fight goes on, and phantoms and revivals
    // in it are still saved.
    const LevelManager* level = LevelManager::TryGetExisting();
    if (level && level->IsInSettlementPhase() && !level->IsVictorySettlementPhase()) return false;
    if (!currentRun_) return false;
    isRunFileBehind_ = !WriteDespiteBadSector(kAutoSave, [&] {
        return WriteSnapshotToFile(kAutoSave, currentRun_->ToFields(), prettyPrint, false);
    });
    if (isRunFileBehind_) return false;
    EarnedProgress::SaveOwed(*this);
    SettleRunEntries(currentRun_->RunId());
    return true;
}

void SaveManager::OnApplicationQuit() {
    EarnedProgress::SaveOwed(*this);
    AchievementSaveManager::SaveUnsaved();
    EnemyHandbookProgress::SaveFinds();
    // There may be room again, or for the profile alone. A run that was never saved has its fee back instead.
    if (!isRunFileBehind_ || SaveAutoSave()) return;
    if (currentRun_ && FileExists(SaveFilePolicy::GetPath(kAutoSave)))
        TrySettleRunCurrency(currentRun_->EarnedCurrency(), false);
}

bool SaveManager::WriteMainSnapshot(const MainProgressData& record, bool prettyPrint,
                                    bool allowProfileReset) {
    const auto write = [&] {
        return WriteSnapshotToFile(kMainSave, record.ToFields(), prettyPrint, allowProfileReset);
    };
    return allowProfileReset ? write() : WriteDespiteBadSector(kMainSave, write);
}

void SaveManager::RequireReplaceable(std::string_view name, bool allowProfileReset) {
    if (!FileExists(SaveFilePolicy::GetPath(name))) return;
    const bool isRead = TryReadEnvelope(name).has_value();
    if (lastReadResult_ == Result::SettlementRequired && !allowProfileReset)
        ThrowInvalidOperation("旧版本对局必须先结算，不能直接覆盖。");
    if (!isRead && !(allowProfileReset && lastReadResult_ == Result::Corrupt))
        ThrowInvalidOperation("禁止覆盖不可读取的存档：" + EnumName(lastReadResult_) + "。");
}

bool SaveManager::WriteSnapshotToFile(std::string_view name, const SaveFieldBuffer& buffer, bool prettyPrint,
                                      bool allowProfileReset) {
    if ((isResettingProfile_ && !allowProfileReset) || IsBlank(name)) return false;
    try {
        SaveFieldBuffer copy = buffer.Clone();
        RequireReplaceable(name, allowProfileReset);
        if (copy.ProfileId.empty()) ThrowInvalidOperation("存档缺少所属档案身份。");
        if (IsMainSave(name)) {
            SanitizeMainProgress(copy);
            SaveFileStore::Write(SaveFilePolicy::GetPath(name), SerializeFileFields(copy, prettyPrint),
                                 kWarn);
            // What the game still knows outlives a bad sector.
            cachedMainSnapshot_ = nullptr;
            ReadMainSave();
            return true;
        }
        const auto main = TryReadMainSaveSnapshot();
        if (!main || mainSaveWasMissing_ || main->ProfileId != copy.ProfileId)
            ThrowInvalidOperation("对局不属于当前主档，禁止保存。");
        SanitizeRunFields(copy);
        RunCheckpointData written = DecodeRunFields(copy);
        if (!copy.IsRunCheckpoint ||
            written.AttributeSourceFormatVersion() != CurrentRunAttributeSourceFormatVersion)
            ThrowInvalidOperation("没有当前版本的已提交局内检查点。");
        ValidateRunUnitSnapshots(written);
        SaveContentSanitizer::RequireCatalog();
        SaveFileStore::Write(SaveFilePolicy::GetPath(name), SerializeFileFields(copy, prettyPrint), kWarn);
        GameTelemetry::CheckpointPersisted(
            written.HasTelemetryCheckpoint() ? std::optional(written.TelemetryCheckpoint()) : std::nullopt,
            written.CheckpointRevision());
        return true;
    } catch (const Error& failure) {
        GameLog::LogError("SaveManager.WriteSnapshotToFile: 写入失败 -> " + failure.Message());
        SaveTroubles::Occurred.RaiseLogged(SaveTrouble::NotWritten);
        return false;
    }
}

}  // namespace game
