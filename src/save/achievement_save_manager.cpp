/*
 * Holds the completed achievements and counters in one process-wide cache and carries them to and
 * from a JSON file. The accessors reach the cache through EnsureLoaded, which loads at first use.
 * Load also decides canSave, without which Save writes nothing, so that a file that couldn't be
 * read is not written over. Completing, clearing and resetting save at once, while added counts
 * only mark the cache dirty and wait for the next Save.
 */
#include "save/achievement_save_manager.h"

#include "core/logging/game_log.h"
#include "engine/base/format.h"
#include "engine/base/guid.h"
#include "engine/registry/records.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "save/format/save_file_store.h"
#include "save/format/save_format.h"
#include "save/save_troubles.h"

namespace game {

using Data = AchievementSaveManager::AchievementSaveData;

REGISTER_TYPE(AchievementSaveManager::AchievementSaveData)
    .Field("header", &Data::header)
    .Field("completedAchievements", &Data::completedAchievements)
    .Field("totalKillCount", &Data::totalKillCount)
    .Field("totalGoldSpent", &Data::totalGoldSpent)
    .Field("totalCombineCount", &Data::totalCombineCount)
    .Field("sellLowDurabilityCount", &Data::sellLowDurabilityCount)
    .Field("wallAbsorbDamage", &Data::wallAbsorbDamage);

namespace {

constexpr const char* SAVE_FILE_NAME = "achievement_data.json";
constexpr double MIN_SAVE_INTERVAL = 5;
// Pointers to members, so that the table fits whichever Data the cache holds at the moment. An
// achievement without a row here has no progress to reset.
constexpr std::pair<AchievementKey, std::int32_t Data::*> kCounters[] = {
    {AchievementKey::Kill5000Enemies, &Data::totalKillCount},
    {AchievementKey::Spend1000Gold, &Data::totalGoldSpent},
    {AchievementKey::SellLowDurability, &Data::sellLowDurabilityCount},
    {AchievementKey::TotalCombine50, &Data::totalCombineCount},
    {AchievementKey::WallAbsorb5000, &Data::wallAbsorbDamage},
};

struct State {
    std::optional<Data> cache;
    bool isDirty = false;
    // Only after the file was read, or found not to exist.
    bool canSave = false;
    // The time of the last attempt, whether it succeeded or failed.
    double lastSaveTime = 0;
};
State state;
// The next access loads from the file again. Unsaved changes are dropped here, not written.
REGISTER_HOOK(ProcessStage::Reset, "AchievementSaveManager", [] { state = {}; });

// Seconds since the game began, whatever the time scale.
double Now() {
    const World* world = World::TryCurrent();
    // Without a world the time is 0, and so an unforced save doesn't come due.
    return world ? world->Clock().RealTime() : 0;
}

bool ResetValue(std::int32_t& counter) {
    // A counter that was 0 already reports no change, which spares ClearAchievement a write.
    return std::exchange(counter, 0) != 0;
}

// Throws instead of returning half a record. The kind of the error matters to SetAsideIfDamaged: a
// corrupt file may be moved away, one of another build stays.
Data ReadFile(const FilePath& path) {
    JsonValue root = ParseJson(ReadTextFile(path));
    const std::optional<SaveHeader> header = SaveFormat::ReadFileHeader(root);
    const SaveReadResult result = SaveFilePolicy::Check(header ? &*header : nullptr, true);
    if (result != SaveReadResult::Success) {
        // The file of another build is whole.
        const bool isDamaged = result == SaveReadResult::Corrupt;
        throw Error(isDamaged ? ErrorKind::InvalidOperation : ErrorKind::NotSupported,
                    Format("成就存档版本不可读取：{0}。", EnumName(result)));
    }
    Data data;
    const JsonValue* completed = root.Find("completedAchievements");
    // A file without the list is refused, rather than read as one in which nothing was completed.
    if (!completed || !completed->IsArray() || !ReadRecord(data, root))
        ThrowInvalidOperation("成就存档缺少完成列表。");
    data.header = *header;
    return data;
}

// Left where it is, a damaged file would keep all later achievements from being saved. True when there is
// room for a new one.
bool SetAsideIfDamaged(const Error& failure) {
    // With these kinds the contents may still be good. Any other failure counts as damage.
    for (const ErrorKind kind : {ErrorKind::NotSupported, ErrorKind::IO, ErrorKind::Access})
        if (failure.Is(kind)) return false;
    try {
        const FilePath aside = SaveFileStore::SetDamagedAside(AchievementSaveManager::GetSavePath());
        GameLog::LogWarning("成就存档损坏，损坏的文件保留为 " + aside.filename().string() + "。");
        return true;
    } catch (const Error& refusal) {
        GameLog::LogWarning("损坏的成就存档无法移开：" + refusal.Message());
        return false;
    }
}

// The newest good one. A file that alone has vanished comes back as well.
std::optional<Data> TryReadBackup() {
    for (const FilePath& backup : SaveFileStore::ListBackups(AchievementSaveManager::GetSavePath())) {
        try {
            // Held to the same checks as the main file, so a backup of another build is passed
            // over too.
            Data data = ReadFile(backup);
            GameLog::LogWarning("成就存档损坏或丢失，已从备份恢复：" + backup.filename().string() + "。");
            return data;
        } catch (const Error&) {
            // An older one may be whole.
        }
    }
    return std::nullopt;
}

}  // namespace

FilePath AchievementSaveManager::GetSavePath() {
    return SaveFilePolicy::GetPath(SAVE_FILE_NAME);
}

Data& AchievementSaveManager::EnsureLoaded() {
    if (!state.cache) Load();
    // Load fills the cache before it touches the disk, so there is a value here even after a
    // failed read. Load and Reset replace that value.
    return *state.cache;
}

void AchievementSaveManager::Load() {
    // Counts that were added but not yet written would otherwise be lost to the reload.
    SaveUnsaved();
    // The file is older then.
    if (state.isDirty && state.canSave) return;
    // Also reached with unsaved changes where saving was barred: they give way to another try at
    // the file.
    state.isDirty = state.canSave = false;
    state.cache.emplace();
    bool wasDamaged = false;
    try {
        if (FileExists(GetSavePath())) {
            // Assigned only once the whole file was read. If ReadFile throws, the empty data from
            // above stays.
            state.cache = ReadFile(GetSavePath());
            GameLog::LogInfo(Format("[AchievementSaveManager] 加载成功，已完成成就: {0}",
                                    state.cache->completedAchievements.size()));
            state.canSave = true;
            return;
        }
    } catch (const Error& failure) {
        GameLog::LogError("[AchievementSaveManager] 加载失败: " + failure.Message());
        wasDamaged = SetAsideIfDamaged(failure);
        if (!wasDamaged) return;
    }
    // Here the file is missing or was moved aside, so nothing is left to overwrite. This must come
    // before the Save below, which would return at once without it.
    state.canSave = true;
    if (std::optional<Data> backup = TryReadBackup()) {
        state.cache = std::move(backup);
        Save(true);
        SaveTroubles::Occurred.RaiseLogged(SaveTrouble::BackupWasUsed);
    } else if (wasDamaged) {
        SaveTroubles::Occurred.RaiseLogged(SaveTrouble::AchievementsAreUnreadable);
    } else {
        GameLog::LogInfo("[AchievementSaveManager] 无存档文件，创建新存档");
    }
}

void AchievementSaveManager::BackupBeforeRun() {
    if (FileExists(GetSavePath()))
        SaveFileStore::Backup(GetSavePath(), [](const std::string& text) { GameLog::LogWarning(text); });
}

void AchievementSaveManager::Save(bool force) {
    if (!state.cache || !state.canSave) return;
    // Last tried at 12.0, an unforced save at 15.0 waits and one at 17.0 writes. Force skips both
    // conditions, but not canSave.
    if (!force && (!state.isDirty || Now() - state.lastSaveTime < MIN_SAVE_INTERVAL)) return;
    try {
        SaveHeader& header = state.cache->header;
        // The profile keeps its id from save to save; a new one is made only where there was none.
        header = SaveHeader::Create(header.profileId.empty() ? NewGuid() : header.profileId);
        SaveFileStore::Write(GetSavePath(), RecordToJson(*state.cache),
                             [](const std::string& text) { GameLog::LogWarning(text); });
        // Not reached when the write throws, so the changes stay marked for a later try.
        state.isDirty = false;
        state.lastSaveTime = Now();
        GameLog::LogInfo("[AchievementSaveManager] 保存成功");
    } catch (const Error& failure) {
        GameLog::LogError("[AchievementSaveManager] 保存失败: " + failure.Message());
        SaveTroubles::Occurred.RaiseLogged(SaveTrouble::NotWritten);
        // A full disk isn't tried again in every frame.
        state.lastSaveTime = Now();
    }
}

void AchievementSaveManager::SaveUnsaved() {
    if (state.isDirty) Save(true);
}

bool AchievementSaveManager::IsAchievementCompleted(std::string_view key) {
    const auto& completed = EnsureLoaded().completedAchievements;
    return std::ranges::find(completed, key) != completed.end();
}

void AchievementSaveManager::MarkAchievementCompleted(const std::string& key) {
    // This call also loads the cache, which the next line relies on.
    if (IsAchievementCompleted(key)) return;
    state.cache->completedAchievements.push_back(key);
    state.isDirty = true;
    Save(true);
    GameLog::LogInfo("[AchievementSaveManager] 成就 [" + key + "] 已完成");
}

std::vector<std::string> AchievementSaveManager::GetAllAchievementKeys() {
    std::vector<std::string> names;
    // Stops at the first undefined value, so the keys must follow one another from 1: a gap would
    // hide all behind it.
    for (std::int32_t value = 1; IsDefinedEnum(static_cast<AchievementKey>(value)); ++value)
        names.push_back(EnumName(static_cast<AchievementKey>(value)));
    return names;
}

bool AchievementSaveManager::ClearAchievement(AchievementKey key, bool resetProgress) {
    if (key == AchievementKey::None) return false;
    bool isChanged = std::erase(EnsureLoaded().completedAchievements, EnumName(key)) > 0;
    // Unlike ||, this resets the counter even if the achievement was already erased above.
    if (resetProgress) isChanged |= ResetProgressForAchievement(key);
    if (!isChanged) return false;
    state.isDirty = true;
    Save(true);
    return true;
}

bool AchievementSaveManager::ResetProgressForAchievement(AchievementKey key) {
    for (const auto& [counted, counter] : kCounters)
        if (counted == key) return ResetValue(EnsureLoaded().*counter);
    return false;
}

void AchievementSaveManager::Reset() {
    // Before loading, canSave is still false, and the reset would do nothing.
    EnsureLoaded();
    if (!state.canSave) return;
    state.cache.emplace();
    state.isDirty = true;
    Save(true);
    // A backup left behind would bring the old achievements back as soon as the main file was
    // missing or damaged.
    SaveFileStore::DeleteBackups(GetSavePath());
    GameLog::LogInfo("[AchievementSaveManager] 已重置所有成就数据");
}

void AchievementSaveManager::Add(std::int32_t& counter, std::int32_t amount) {
    using Limits = std::numeric_limits<std::int32_t>;
    // Added in 64 bits, as overflow in 32 is undefined: 2147483600 + 100 gives 2147483700 and is
    // cut to 2147483647.
    counter = static_cast<std::int32_t>(
        std::clamp<std::int64_t>(std::int64_t{counter} + amount, Limits::min(), Limits::max()));
    state.isDirty = true;
}

}  // namespace game
