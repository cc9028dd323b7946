#pragma once

#include "catalog/black_board/enemy_tags.h"
#include "catalog/records/achievement_data.h"
#include "catalog/records/achievement_key.h"
#include "catalog/records/enemy_data.h"
#include "catalog/records/gene_data.h"
#include "catalog/records/meta_progress_data.h"
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "catalog/records/weapon_data.h"
#include "core/content/combinable_data.h"
#include "core/content/difficulty_selection.h"
#include "core/scene/singleton.h"
#include "core/vocabulary/game_mode.h"
#include "engine/base/ordered_set.h"

namespace game {

// Keys of the scene objects that folders share.
enum class EGameData { BasementTower_GO };

// All content records by id, and what the player chose for the coming run. One object in the persistent
// scene; it loads everything when it is created.
class GameBlackBoard : public Singleton<GameBlackBoard> {
public:
    static constexpr std::string_view OBSTACLE_CLEANER_ID = "P_HandGrenade";
    static constexpr std::string_view PLAYER_ID = "T_Princess";
    static constexpr std::string_view BASEMENT_TOWER_ID = "T_1000";
    static constexpr std::string_view SCENE_BASEMENT_TOWER_ID = "T_Base";
    static constexpr std::string_view WING_CYCLONE_DAMAGE_ID = "WingCyclone";
    static constexpr std::string_view ENEMY_BODY_ID = "EnemyBody";
    // Items that were renamed: saved games may still hold the old ids.
    static constexpr std::string_view LegacyToxicCoatingGeneId = "P_ToxicCoating";
    static constexpr std::string_view PoisonPowderGeneId = "P_PoisonPowder";
    static constexpr std::string_view LegacyIronPaddleGeneId = "P_IronPaddle";
    static constexpr std::string_view IronRulerGeneId = "P_IronRuler";

    template <class T>
    using Records = OrderedMap<std::string, Ref<T>>;
    static Records<TowerDataSO> TowersSO;
    static Records<EnemyDataSO> EnemysSO;
    static Records<GeneDataSO> GenesSO;
    static Records<WeaponDataSO> WeaponsSO;
    static Records<ObstacleDataSO> ObstaclesSO;
    static Records<AchievementDataSO> AchievementsSO;
    static Records<MetaProgressDataSO> MetaProgressSO;
    static OrderedMap<std::string, EnemyTagRuntimeData> EnemyTagData;
    static OrderedSet<std::string> BossImmuneEffectIds;
    // Never null once content is loaded.
    static std::unique_ptr<CombinableDataBase> ComboData;

    // True once everything is loaded; no save is read before.
    bool IsPersistenceContentReady = false;
    bool GuideSystemEnabled = false;

    void OnCreate() override;

    // ---- records; an unknown or empty id gives none
    Ref<TowerDataSO> GetTowerData(std::string_view id) const;
    Ref<EnemyDataSO> GetEnemyData(std::string_view id) const;
    Ref<ObstacleDataSO> GetObstacleData(std::string_view id) const;
    Ref<MetaProgressDataSO> GetMetaProgressData(std::string_view id) const;
    Ref<AchievementDataSO> GetAchievementData(std::string_view id) const;
    // Knows the renamed items.
    Ref<GeneDataSO> GetGeneData(std::string_view id) const;
    Ref<WeaponDataSO> GetWeaponData(std::string_view id) const;
    // A tower, enemy or gene, by the id's first character.
    Ref<EntityDataSO> GetEntityData(std::string_view id) const;
    // For damage statistics, where several sources count as one.
    Ref<TowerDataSO> GetTowerDataForDisplay(std::string_view id) const;
    static std::string_view NormalizeTowerStatsId(std::string_view id);
    // Also by the id of the tower that stands for the weapon.
    Ref<WeaponDataSO> GetWeaponDataForDisplay(std::string_view id) const;
    Ref<AchievementDataSO> GetAchievementDataByKey(AchievementKey key) const;

    std::vector<std::string> GetAllTowersID() const;
    std::vector<std::string> GetAllGenesID() const;
    std::vector<std::string> GetAllEnemysID() const;
    std::vector<std::string> GetAllObstaclesID() const;
    std::vector<std::string> GetTowersByTag(EItemTag tag) const;
    std::vector<std::string> GetGenesByTag(EItemTag tag) const;
    std::vector<Ref<AchievementDataSO>> GetAllAchievements() const;
    std::vector<Ref<MetaProgressDataSO>> GetAllMetaProgress() const;
    static bool IsBossImmuneToEffect(std::string_view effectId) {
        return BossImmuneEffectIds.Contains(effectId);
    }

    // ---- traits of enemies
    // The strengthened values while the run's difficulty asks for them. Null for an unknown trait.
    const std::vector<TableValue>* GetEnemyTagData(std::string_view tagId) const;
    std::vector<std::string> GetEnemyTagLocalizationArguments(std::string_view tagId) const;
    static std::vector<std::string> GetEnemyTagLocalizationArguments(std::string_view text,
                                                                     bool useBuffedValues);
    // The first argument, where it is a whole number.
    bool TryGetEnemyTagPlunderDebt(std::string_view tagId, std::int32_t& debt) const;
    std::vector<EItemTag> GetEnemyTagRequiredTokenTags(std::string_view tagId) const;
    bool IsEnemyTagAvailableByOwnedTokenTags(std::string_view tagId,
                                             const std::optional<std::vector<EItemTag>>& owned) const;
    bool IsEnemyTagAvailableByCurrentTokenRules(std::string_view tagId) const;
    // None while tokens play no part.
    static std::optional<std::vector<EItemTag>> ResolveOwnedEnemyTagTokenTags();

    // ---- the coming run
    void SetDifficultySelectionState(const DifficultySelectionState* selection);
    const DifficultySelectionState& GetDifficultySelectionState() const { return difficultySelectionState_; }
    void SetDifficulty(std::int32_t tier);
    std::int32_t GetDifficulty() const { return difficulty_; }
    void SetMaxUnlockedLinearTierIndex(std::int32_t index) {
        maxUnlockedLinearTierIndex_ = std::max(0, index);
    }
    std::int32_t GetMaxUnlockedLinearTierIndex() const { return maxUnlockedLinearTierIndex_; }
    void SetCustomModeUnlocked(bool isUnlocked) { customModeUnlocked_ = isUnlocked; }
    bool GetCustomModeUnlocked() const { return customModeUnlocked_; }
    void SetGameMode(EGameMode mode) { gameMode_ = mode; }
    EGameMode GetGameMode() const { return gameMode_; }
    // An empty id means the first map.
    void SetGameplayMapId(std::string_view mapId) {
        selectedGameplayMapId_ = mapId.empty() ? kFirstMap : mapId;
    }
    const std::string& SelectedGameplayMapId() const { return selectedGameplayMapId_; }
    // Without empty ids and repeats.
    void SetPureModeSelectedItemIds(std::span<const std::string> ids);
    std::vector<std::string> GetPureModeSelectedItemIds() const { return pureModeSelectedItemIds_; }
    void ClearPureModeSelectedItemIds() { pureModeSelectedItemIds_.clear(); }
    void SetGuideSystemEnabled(bool isEnabled) { GuideSystemEnabled = isEnabled; }

    // ---- shared scene objects
    template <class T>
    T* GetGameData(EGameData key) const {
        const Ref<Tracked>* stored = gameData_.Find(key);
        return stored ? stored->template As<T>() : nullptr;
    }
    void SetGameData(EGameData key, Tracked* value) { gameData_.InsertOrAssign(key, value); }

    // "Prefabs/" and the path. None, and a warning, when there is no such template.
    static Ref<SceneObject> GetOrLoadTemplateByPath(const std::string& path);

private:
    static constexpr std::string_view kFirstMap = "Forest";

    void LoadResources();

    OrderedMap<EGameData, Ref<Tracked>> gameData_;
    std::int32_t difficulty_ = 0;
    DifficultySelectionState difficultySelectionState_;
    std::int32_t maxUnlockedLinearTierIndex_ = 0;
    bool customModeUnlocked_ = false;
    EGameMode gameMode_ = EGameMode::Standard;
    std::string selectedGameplayMapId_{kFirstMap};
    std::vector<std::string> pureModeSelectedItemIds_;
};

// "Content: towers 16, genes 17, enemies 7 …", for the start of the program.
std::string DescribeContent();

}  // namespace game
