#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/content/difficulty_selection.h"
#include "core/scene/singleton.h"
#include "core/tables/table_value.h"
#include "run/difficulty/difficulty_rolls.h"
#include "run/difficulty/run_difficulty_state.h"

namespace game {

class DifficultyProfile;
class EnemyBase;
class EntityWithData;
class FieldItem;
class GeneBase;
class LevelManager;
class ObstacleBase;
class ObstacleSpawner;
class RoundRuntimeData;
class SpawnManager;
class TowerBase;
struct RoundRuntimeDataSnapshot;

// The services of the scene that modifiers act on. Any of them may be missing.
struct DifficultyContext {
    Ref<LevelManager> levelManager;
    Ref<SpawnManager> spawnManager;
    Ref<ObstacleSpawner> obstacleSpawner;

    // Fills in those that are still missing.
    void Init(engine::World& world);
};

// Turns the player's choice of difficulty into the modifiers of one run, keeps them fixed for that run, and
// lets them act: on rounds as they are built, on units as they load, and on each visit of the shop.
class DifficultyManager : public Singleton<DifficultyManager>, public DifficultyRolls {
public:
    using Entry = DifficultyModifierSnapshotEntry;

    static constexpr float ShopWeaponDebuffPercent = 30;

    Event<const RunDifficultySnapshot&> OnRunDifficultyLocked;

    DifficultyManager();
    ~DifficultyManager() override;
    void OnEnable() override;
    void OnStart() override { Init(false); }
    void OnDisable() override;

    // Until the run begins, it is a preview of the selection.
    const RunDifficultySnapshot* CurrentSnapshot() const { return &*runState_.RunSnapshot; }
    const RunDifficultyState& CurrentRunState() const { return runState_; }
    bool HasBegunRun() const { return runState_.RandomState.RootSeed != 0; }
    // Null while the content has no difficulty records.
    const DifficultyProfile* Profile() const { return difficultyProfile_.get(); }

    // ---- the run
    void Init(bool force);
    void BeginRun(std::int32_t rootSeed);
    std::shared_ptr<RoundRuntimeData> BuildRoundRuntimeData(const std::shared_ptr<RoundRuntimeData>& round);
    void NotifyRoundBuild(RoundRuntimeDataSnapshot& round);
    void NotifyEnterShop();
    void NotifyExitShop();
    void RefreshLiveDifficultyEffects();
    RunDifficultyState ExportRunState();
    // Null begins with a default state.
    void RestoreRunState(const RunDifficultyState* savedState);
    // For the developer console: the running game takes over a changed selection.
    void RebuildFromCurrentSelection();

    // ---- the run's modifiers; of several with one id, the last counts
    bool HasModifier(std::string_view id) const override { return FindActive(id) != nullptr; }
    std::int32_t GetModifierLevel(std::string_view id) const;
    float GetResolvedValue(std::string_view id) const override;
    std::vector<TableValue> GetModifierParams(std::string_view id) const;
    // In the order in which they act: by id, then by parameters.
    std::vector<Entry> GetActiveModifiers() const;

    // ---- selections
    // Null is the default selection.
    RunDifficultySnapshot BuildSnapshot(const DifficultySelectionState* selection);
    OrderedMap<std::string, std::int32_t> ResolveLinearModifierLevels(std::int32_t selectedTierIndex) const;
    bool HasModifierInCurrentSelection(std::string_view id);
    float GetResolvedValueInCurrentSelection(std::string_view id);
    std::vector<Entry> GetActiveModifiersInCurrentSelectionById(std::string_view id);

    // ---- whom the shop's debuffs have hit, by the units' entity ids
    void RecordShopDebuffTargets(std::string_view modifierId, std::int32_t roundIndex,
                                 std::span<const std::int32_t> entityIds);
    std::vector<std::int32_t> GetRecordedShopDebuffTargets(std::string_view modifierId,
                                                           std::int32_t roundIndex) const;
    bool IsShopDebuffTarget(std::string_view modifierId, std::int32_t entityId) const;
    void ClearRoundShopDebuffs(std::int32_t roundIndex);

    // ---- enemies
    void ApplyEnemyDifficultyModifiers(EnemyBase* enemy);
    static void ClearEnemySpawnAttributeSources(EnemyBase* enemy);
    double ModifyIncomingEnemyDamage(double damage) const;
    // Endless rounds take their formulas' values from the last finite one.
    static std::int32_t LimitToFiniteRounds(std::int32_t roundIndex);

    // ---- towers, genes and obstacles
    float GetItemRepairMultiplier() const;
    float GetRepairAmountMultiplierForLiveUnits() const { return GetItemRepairMultiplier(); }
    // What is left of a heal. Rounding evens out over a unit's heals: from most sources they are so small
    // that each by itself would come to nothing.
    std::int32_t ScaleRepair(const EntityWithData& unit, std::int32_t amount);
    float GetItemDurabilityMultiplier() const;
    float GetWeaponRangeMultiplier() const;
    void ApplyPassiveModifiersToTower(TowerBase* tower);
    void ApplyPassiveModifiersToGene(GeneBase* gene);
    void ApplyPassiveModifiersToObstacle(ObstacleBase* obstacle) const;
    void ApplyPassiveModifiersToLiveUnits();
    void ApplyDragonMaxHpModifierToBasement();
    void ApplyWeaponRangeDebuffToExistingUnits();
    void ApplyObstacleHpModifierToExistingObstacles();
    void ApplyDurabilityModifierToExistingUnits();
    void ApplyShopDebuffsToLiveUnits();
    // Those that take double damage in this round.
    std::vector<Ref<FieldItem>> FragileItems() const;
    // Those whose attack is lowered in this round.
    std::vector<Ref<TowerBase>> WeakenedTowers() const;
    // For a unit that is loading, and so stands in none of the spawner's lists yet.
    void ApplyShopDebuffsToUnit(FieldItem& item);

protected:
    RunDifficultyRandomState& RandomState() override { return runState_.RandomState; }
    std::int32_t CurrentRound() const override;

private:
    // The bonuses and hooks that are on units now.
    class UnitSources;

    void ResolveDependencies();
    void RebuildPreviewSnapshotFromSelection();
    void AdoptRunState(RunDifficultyState state);
    void RegisterEnemyHook();
    template <class Hook, class... Arguments>
    void RunHandlers(Hook hook, Arguments&... arguments);
    const Entry* FindActive(std::string_view id) const;
    float GetEnemyWaveStatPercent(std::string_view id) const;
    void ApplyDragonMaxHpModifier(TowerBase& dragon);
    void ApplyItemDurability(FieldItem& item, float recordHealth);
    void ApplyWeaponRange(TowerBase& tower);
    void ClearDifficultyAttributeSources();
    // Forgets the units that are gone. Null without a spawner.
    SpawnManager* BeginRefresh();
    void EnableAttributeSources();
    // Stops when the manager is disabled meanwhile.
    template <class Unit, class Visit>
    void ForEachUnit(const std::vector<Ref<Unit>>& units, Visit visit);

    std::shared_ptr<const DifficultyProfile> difficultyProfile_;
    DifficultyContext context_;
    RunDifficultyState runState_;
    // Null while the manager is disabled; each enabling makes a new one.
    std::shared_ptr<UnitSources> sources_;
    // By the unit's object: what rounding has kept back of its heals in this shop or fight, or given too
    // much.
    std::unordered_map<std::int32_t, double> owedRepairs_;
    Subscription enemyHook_;
    SubscriptionBag sceneEvents_;
    bool initialized_ = false;
};

}  // namespace game
