#include "meta/enemy_handbook_progress.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/obstacle_data.h"
#include "engine/base/text.h"
#include "engine/registry/records.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/storage/persistent_directory.h"
#include "run/loop/level_manager.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(EnemyHandbookProgress::EnemyKillEntry)
    .Field("enemyId", &EnemyKillEntry::enemyId)
    .Field("killCount", &EnemyKillEntry::killCount);
REGISTER_TYPE(EnemyHandbookProgress::ObstacleDestroyEntry)
    .Field("obstacleId", &ObstacleDestroyEntry::obstacleId)
    .Field("destroyCount", &ObstacleDestroyEntry::destroyCount);
REGISTER_TYPE(EnemyHandbookProgress::EnemyHandbookSaveData)
    .Field("enemies", &EnemyHandbookSaveData::enemies)
    .Field("enemyTags", &EnemyHandbookSaveData::enemyTags)
    .Field("obstacles", &EnemyHandbookSaveData::obstacles)
    .Field("handbookFeatureSeen", &EnemyHandbookSaveData::handbookFeatureSeen)
    .Field("enemyTabSeen", &EnemyHandbookSaveData::enemyTabSeen)
    .Field("enemyTagTabSeen", &EnemyHandbookSaveData::enemyTagTabSeen)
    .Field("obstacleTabSeen", &EnemyHandbookSaveData::obstacleTabSeen);
REGISTER_SAVE_FIELDS({SaveField::Of<EnemyHandbookSaveData>(EnemyHandbookProgress::SaveKey, {.main = 23},
                                                           MainProgressKeys)});

Event<> EnemyHandbookProgress::DiscoveryStateChanged;

namespace {

struct State {
    std::optional<EnemyHandbookSaveData> progress;
    // Until the main save is merged, writing to it would wipe what it holds.
    bool hasMergedMainSave = false;
    // A file that couldn't be read is neither deleted nor overwritten.
    bool mustKeepLegacyFile = false;
    bool isUnsaved = false;
};
State state;
REGISTER_HOOK(ProcessStage::Reset, "EnemyHandbookProgress", [] { state = {}; });

bool HasId(const ObstacleDataSO* obstacle) {
    return obstacle && !obstacle->ID.empty();
}

std::int32_t& KillsOf(EnemyHandbookSaveData& progress, const std::string& id) {
    const auto found = std::ranges::find(progress.enemies, id, &EnemyKillEntry::enemyId);
    return (found != progress.enemies.end() ? *found : progress.enemies.emplace_back(EnemyKillEntry{id}))
        .killCount;
}

std::int32_t& DestructionsOf(EnemyHandbookSaveData& progress, const std::string& id) {
    const auto found = std::ranges::find(progress.obstacles, id, &ObstacleDestroyEntry::obstacleId);
    return (found != progress.obstacles.end() ? *found
                                              : progress.obstacles.emplace_back(ObstacleDestroyEntry{id}))
        .destroyCount;
}

// True when it is new.
bool AddTag(EnemyHandbookSaveData& progress, std::string_view id) {
    const auto at = std::lower_bound(progress.enemyTags.begin(), progress.enemyTags.end(), id);
    if (IsBlank(id) || (at != progress.enemyTags.end() && *at == id)) return false;
    progress.enemyTags.emplace(at, id);
    return true;
}

void MergeSaveData(EnemyHandbookSaveData& progress, const EnemyHandbookSaveData* other) {
    if (!other) return;
    progress.handbookFeatureSeen |= other->handbookFeatureSeen;
    progress.enemyTabSeen |= other->enemyTabSeen;
    progress.enemyTagTabSeen |= other->enemyTagTabSeen;
    progress.obstacleTabSeen |= other->obstacleTabSeen;
    const auto raise = [](std::int32_t& count, std::int32_t to) { count = std::max(count, to); };
    for (const EnemyKillEntry& entry : other->enemies)
        if (!entry.enemyId.empty()) raise(KillsOf(progress, entry.enemyId), entry.killCount);
    for (const std::string& tag : other->enemyTags) AddTag(progress, tag);
    for (const ObstacleDestroyEntry& entry : other->obstacles)
        if (!entry.obstacleId.empty()) raise(DestructionsOf(progress, entry.obstacleId), entry.destroyCount);
}

void TryMergeMainSave() {
    SaveManager* saves = SaveManager::TryGetExisting();
    if (state.hasMergedMainSave || !saves) return;
    MergeSaveData(*state.progress, saves->MainProgress().EnemyHandbook());
    const auto stored = saves->TryReadMainSaveSnapshot();
    if (stored) MergeSaveData(*state.progress, stored->EnemyHandbook());
    state.hasMergedMainSave = stored != nullptr;
}

FilePath GetLegacySavePath() {
    return PersistentDirectory() / EnemyHandbookProgress::LegacySaveFileName;
}

bool TryMergeLegacySave() {
    try {
        if (!FileExists(GetLegacySavePath())) return false;
        const auto legacy = RecordFromJson<EnemyHandbookSaveData>(ReadTextFile(GetLegacySavePath()));
        MergeSaveData(*state.progress, legacy ? &*legacy : nullptr);
        return true;
    } catch (const Error& failure) {
        GameLog::LogWarning("[EnemyHandbookProgress] Failed to migrate legacy save: " + failure.Message());
        state.mustKeepLegacyFile = true;
        return false;
    }
}

void DeleteLegacySave() {
    try {
        if (!state.mustKeepLegacyFile) DeleteFile(GetLegacySavePath());
    } catch (const Error& failure) {
        GameLog::LogWarning("[EnemyHandbookProgress] Failed to delete legacy save: " + failure.Message());
    }
}

void SaveLegacyFallback() {
    if (state.mustKeepLegacyFile) return;
    try {
        WriteFileAtomically(GetLegacySavePath(), RecordToJson(*state.progress));
        state.isUnsaved = false;
    } catch (const Error& failure) {
        GameLog::LogWarning("[EnemyHandbookProgress] Failed to save progress: " + failure.Message());
    }
}

// A hard disk takes a tenth of a second for each save, which would make a fight stutter with every kill.
void SaveOnceCalm() {
    state.isUnsaved = true;
    if (!LevelManager::IsInCombat()) EnemyHandbookProgress::SaveFinds();
}

}  // namespace

EnemyHandbookSaveData& EnemyHandbookProgress::EnsureLoaded() {
    const bool isFirst = !state.progress;
    if (isFirst) state.progress.emplace();
    TryMergeMainSave();
    if (isFirst && TryMergeLegacySave()) Save();
    return *state.progress;
}

void EnemyHandbookProgress::SaveFinds() {
    if (state.isUnsaved) Save();
}

void EnemyHandbookProgress::Save() {
    const EnemyHandbookSaveData& progress = EnsureLoaded();
    // What a full disk refuses is tried again with the next step of the run, and when the game is closed.
    state.isUnsaved = true;
    if (SaveManager* saves = SaveManager::TryGetExisting(); saves && state.hasMergedMainSave) {
        saves->MainProgress().SetEnemyHandbook(progress);
        if (saves->SaveMainProgress({MainProgressField::EnemyHandbook})) {
            state.isUnsaved = false;
            return DeleteLegacySave();
        }
    }
    SaveLegacyFallback();
}

void EnemyHandbookProgress::Reset() {
    state = {.progress = EnemyHandbookSaveData(), .hasMergedMainSave = true};
    if (MainProgressData* main = SaveManager::ActiveMainProgress()) main->SetEnemyHandbook({});
    DeleteLegacySave();
    DiscoveryStateChanged.Raise();
}

// ---- enemies, obstacles and traits

bool EnemyHandbookProgress::IsTrackable(const EnemyDataSO* enemy) {
    return enemy && !enemy->ID.empty() && enemy->ID != "EnemyBase" && enemy->ID != "EnemyBody" &&
           enemy->ID != "TestEnemy";
}

std::int32_t EnemyHandbookProgress::GetRequiredKillCount(const EnemyDataSO* enemy) {
    return enemy && enemy->IsBoss ? BossKillRequirement : NormalEnemyKillRequirement;
}

std::int32_t EnemyHandbookProgress::GetKillCount(const EnemyDataSO* enemy) {
    if (!IsTrackable(enemy)) return 0;
    for (const EnemyKillEntry& entry : EnsureLoaded().enemies)
        if (entry.enemyId == enemy->ID) return std::min(entry.killCount, GetRequiredKillCount(enemy));
    return 0;
}

void EnemyHandbookProgress::RecordKill(const EnemyDataSO* enemy) {
    if (!IsTrackable(enemy) || IsUnlocked(enemy)) return;
    ++KillsOf(EnsureLoaded(), enemy->ID);
    SaveOnceCalm();
}

std::int32_t EnemyHandbookProgress::GetObstacleDestroyCount(const ObstacleDataSO* obstacle) {
    if (!HasId(obstacle)) return 0;
    for (const ObstacleDestroyEntry& entry : EnsureLoaded().obstacles)
        if (entry.obstacleId == obstacle->ID) return std::min(entry.destroyCount, ObstacleDestroyRequirement);
    return 0;
}

void EnemyHandbookProgress::RecordObstacleDestroyed(const ObstacleDataSO* obstacle) {
    if (!HasId(obstacle) || IsObstacleUnlocked(obstacle)) return;
    ++DestructionsOf(EnsureLoaded(), obstacle->ID);
    SaveOnceCalm();
}

void EnemyHandbookProgress::RecordEnemyTagEncounter(std::string_view tagId) {
    if (!IsBlank(tagId) && AddTag(EnsureLoaded(), tagId)) SaveOnceCalm();
}

bool EnemyHandbookProgress::IsEnemyTagUnlocked(std::string_view tagId) {
    return !IsBlank(tagId) && ListHolds(&EnsureLoaded().enemyTags, tagId);
}

bool EnemyHandbookProgress::IsEnemyTagUnlocked(const EnemyTagSO* tag) {
    return tag && IsEnemyTagUnlocked(tag->ID);
}

// ---- what has been looked at

void EnemyHandbookProgress::Mark(bool& flag) {
    if (std::exchange(flag, true)) return;
    Save();
    DiscoveryStateChanged.Raise();
}

void EnemyHandbookProgress::ResetDiscoveryState() {
    EnemyHandbookSaveData& progress = EnsureLoaded();
    progress.handbookFeatureSeen = progress.enemyTabSeen = progress.enemyTagTabSeen =
        progress.obstacleTabSeen = false;
    Save();
    DiscoveryStateChanged.Raise();
}

// ---- for the developer's tools

void EnemyHandbookProgress::UnlockAll(std::span<const EnemyDataSO* const> enemies,
                                      std::span<const EnemyTagSO* const> tags) {
    EnemyHandbookSaveData& progress = EnsureLoaded();
    for (const EnemyDataSO* enemy : enemies)
        if (IsTrackable(enemy)) KillsOf(progress, enemy->ID) = GetRequiredKillCount(enemy);
    for (const EnemyTagSO* tag : tags)
        if (tag) AddTag(progress, tag->ID);
    Save();
}

void EnemyHandbookProgress::LockAll() {
    EnsureLoaded().enemies.clear();
    state.progress->enemyTags.clear();
    Save();
}

void EnemyHandbookProgress::UnlockAllObstacles(std::span<const ObstacleDataSO* const> obstacles) {
    EnemyHandbookSaveData& progress = EnsureLoaded();
    for (const ObstacleDataSO* obstacle : obstacles)
        if (HasId(obstacle)) DestructionsOf(progress, obstacle->ID) = ObstacleDestroyRequirement;
    Save();
}

void EnemyHandbookProgress::LockAllObstacles() {
    EnsureLoaded().obstacles.clear();
    Save();
}

}  // namespace game
