#pragma once

#include "core/prelude.h"
#include "core/vocabulary/game_mode.h"
#include "core/vocabulary/item_tag.h"
#include "debug_console/console/option_list.h"
#include "engine/base/ref.h"

#include <array>
#include <optional>

namespace game {
class ObstacleBase;
class ObstacleSpawner;
enum class CampFoodType : std::int32_t;
}  // namespace game

namespace game::console {

inline constexpr int DummyCount = 3;

inline const std::vector<std::string> TowerInspectorPropertyOptions{"攻击力", "攻速", "范围", "爆率", "爆伤"},
    TowerInspectorBonusOptions{"基础值", "加法加成", "百分比加成"},
    CampTutorialResetLabels{"武器台教学", "飞船教学（完整四段）", "传送教学"},
    CampTutorialResetKeys{"weapon", "item", "teleport"}, DifficultyUnlockActions{"解锁难度", "锁定难度"},
    WeaponSkillSpawnLevels{"Lv.1", "Lv.2", "Lv.3"};

std::string GetCampFoodDisplayName(CampFoodType food);

// A list that shows only what has a tag and matches a text.
struct FilteredList : OptionList {
    // Into the list of item tags, whose first entry lets everything pass.
    int tagIndex = 0;
    std::string search;
};

// All that the tools let the developer choose from. Each list is built from the loaded content, and keeps its
// selection inside itself.
class ConsoleOptions {
public:
    ConsoleOptions();

    OptionList itemTags, enemies, enemyTags, obstacles, spawnedObstacles;
    FilteredList towers, playerTowerWeapons, genes, skills, tokens, weaponSkills;
    OptionList dragonSkills, inRunEvents, campNpcs, campFoods, achievements;
    OptionList gameModes, difficulties, checkpoints;
    // More selections in `enemies`, `enemyTags` and `skills`.
    std::array<int, DummyCount> dummyEnemyTypeIndices{};
    int commandEnemyTagIndex = 0;
    std::array<int, 3> chestSkillIndices{};

    // Builds most lists, once. While the content isn't there it tries again twice a second.
    void EnsureDataInitialized();
    void RefreshAllData();
    bool IsDataInitialized() const { return dataInitialized_; }

    void RefreshFilteredTowerOptions() { RefreshTowers(towers); }
    void RefreshFilteredPlayerTowerWeaponOptions() { RefreshTowers(playerTowerWeapons); }
    void RefreshFilteredGeneOptions();
    void RefreshObstacleOptions();
    void RefreshInRunEventOptions();
    void LoadEnemyTagOptions();

    // ---- built by whoever first needs them
    void RefreshSkillOptions();
    void RefreshTokenOptions();
    void RefreshWeaponSkillSpawnOptions();
    // False while there are none at all, whatever the filter.
    bool EnsureSkillOptions();
    bool EnsureTokenOptions();
    void EnsureWeaponSkillSpawnOptions();
    void EnsureDragonSkillDebugOptions();

    // ---- these follow the game; a selection stays until the game's own value changes
    void SyncGameModeSelection();
    void SyncDifficultySelection();
    void RefreshDifficultyOptions();
    void RefreshSaveOptions();
    void RefreshSpawnedObstacleOptionsIfNeeded(const ObstacleSpawner& spawner);
    void ForgetSpawnedObstacles() { nextObstacleListRefreshTime_ = 0; }
    ObstacleBase* SelectedSpawnedObstacle() const;
    EGameMode observedGameMode = EGameMode::Standard;
    int observedDifficultyIndex = 0;

    std::optional<EItemTag> TryGetSelectedFilterTag(int filterIndex) const;
    bool MatchesTagFilter(const std::vector<EItemTag>& tags, int filterIndex) const;

private:
    void RefreshTowers(FilteredList& list) const;
    void RefreshItemTagOptions();
    void RefreshSpawnedObstacleOptions(const ObstacleSpawner& spawner);
    void RefreshEnemyOptions();
    void RefreshCampNpcOptions();
    void RefreshCampFoodOptions();
    void RefreshAchievementOptions();

    std::vector<EItemTag> itemTagValues_;
    std::vector<Ref<ObstacleBase>> spawnedObstacles_;
    bool dataInitialized_ = false, skillOptionsInitialized_ = false, tokenOptionsInitialized_ = false;
    bool weaponSkillSourceReady_ = false;
    // Unscaled seconds.
    double nextDataInitializationAttempt_ = 0, nextWeaponSkillRefresh_ = 0, nextObstacleListRefreshTime_ = 0;
};

}  // namespace game::console
