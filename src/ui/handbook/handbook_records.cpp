/*
 * Loads the records behind each handbook tab and keeps them. A table ties each folder to its tab,
 * its list, the warning for an empty folder and the place of its load time in the sample, and the
 * three methods only walk that table. One tab's records can be loaded at once, or all missing ones
 * over several frames; either way a list with a live record isn't loaded again.
 */
#include "ui/handbook/handbook_records.h"

#include "catalog/records/enemy_data.h"
#include "catalog/records/enemy_tag.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/tower_data.h"
#include "engine/content/assets.h"

namespace game {
namespace {

using Records = HandbookRecords;
using Sample = HandbookRefreshPerformanceSample;
using Tab = HandbookTabType;

// One live reference is enough. An empty list, or one whose records are all gone, counts as
// missing and is loaded again.
template <auto cache>
bool HasResourceCache(const Records& records) {
    return std::ranges::any_of(records.*cache, [](const auto& record) { return static_cast<bool>(record); });
}

template <class Record>
void Fill(std::vector<Ref<Record>>& cache, std::string_view path) {
    cache = LoadAll<Record>(path);
    // Right after a load, each entry is a live record with an ID.
    std::erase_if(cache, [](const Ref<Record>& record) { return !record || record->ID.empty(); });
}

template <auto cache>
bool TryLoadResourceCache(Records& records, std::string_view path) {
    if (!HasResourceCache<cache>(records)) Fill(records.*cache, path);
    return !(records.*cache).empty();
}

// The lists hold different types, so a folder reaches its own through plain functions made for
// that list.
struct Folder {
    Tab tab;
    std::string_view path;
    const char* warning;
    bool (*has)(const Records&);
    bool (*tryLoad)(Records&, std::string_view);
    double Sample::*milliseconds;
};

template <auto cache>
constexpr Folder FolderOf(Tab tab, std::string_view path, const char* warning, double Sample::*milliseconds) {
    return {tab, path, warning, HasResourceCache<cache>, TryLoadResourceCache<cache>, milliseconds};
}

constexpr Folder kFolders[] = {
    FolderOf<&Records::cachedTowerData>(Tab::Item, "SO/Towers",
                                        "未在 Resources/SO/Towers 读取到 TowerDataSO。",
                                        &Sample::TowerCacheLoadMilliseconds),
    FolderOf<&Records::cachedGeneData>(Tab::Item, "SO/Genes", "未在 Resources/SO/Genes 读取到 GeneDataSO。",
                                       &Sample::GeneCacheLoadMilliseconds),
    FolderOf<&Records::cachedSkillData>(Tab::Loot, "SO/Skill", "未在 Resources/SO/Skill 读取到 SkillDataSO。",
                                        &Sample::SkillCacheLoadMilliseconds),
    FolderOf<&Records::cachedEnemyData>(Tab::Enemy, "SO/Enemys",
                                        "No EnemyDataSO assets found under Resources/SO/Enemys.",
                                        &Sample::EnemyCacheLoadMilliseconds),
    FolderOf<&Records::cachedEnemyTagData>(Tab::EnemyTag, "SO/Enemys/EnemyTags",
                                           "No EnemyTagSO assets found under Resources/SO/Enemys/EnemyTags.",
                                           &Sample::EnemyTagCacheLoadMilliseconds),
    FolderOf<&Records::cachedObstacleData>(Tab::Obstacle, "SO/Obstacles",
                                           "No ObstacleDataSO assets found under Resources/SO/Obstacles.",
                                           &Sample::ObstacleCacheLoadMilliseconds),
};

}  // namespace

bool Records::HasResourceCacheForTab(Tab tab) const {
    // Folders of other tabs pass, so this holds when each folder of the tab has a live record. The
    // items need two, towers and genes.
    return std::ranges::all_of(kFolders,
                               [&](const Folder& folder) { return folder.tab != tab || folder.has(*this); });
}

void Records::TryLoadResourceCacheForTab(Tab tab) {
    for (const Folder& folder : kFolders)
        if (folder.tab == tab && !folder.tryLoad(*this, folder.path)) GameLog::LogWarning(folder.warning);
}

// Waits a frame after each load, and none for a list that is there. An empty folder gives no
// warning here. The records and the sample are used again after each wait, so both must outlive
// the routine.
Routine Records::EnsureResourceCachesAsync(Sample& sample) {
    for (const Folder& folder : kFolders) {
        if (folder.has(*this)) continue;
        const double start = GetTimestamp();
        folder.tryLoad(*this, folder.path);
        sample.*folder.milliseconds = GetElapsedMilliseconds(start);
        co_await NextFrame();
    }
}

}  // namespace game
