// Putting a saved run back into play: the gameplay scene is loaded afresh, and the checkpoint written into it
// within one frame. Until that has succeeded, nothing ticks and nothing is saved.

#include "camp/in_run_event_manager.h"
#include "catalog/black_board/game_black_board.h"
#include "combat/session/combat_session.h"
#include "core/hooks/game_telemetry.h"
#include "economy/coin_manager.h"
#include "economy/currency_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scope_exit.h"
#include "engine/tween/tween.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stats.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/maps/day_night_transition.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/maps/special_terrain_tiles.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/links/link_manager.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/meta_progress_crafted_item_runtime.h"
#include "meta/meta_progress_runtime.h"
#include "player/gameplay_player_spawn_utility.h"
#include "player/weapon_manager.h"
#include "presentation/effects/armor_effect_pool.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/hud/level_ui.h"
#include "run/loop/game_time_tracker.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "save/checkpoint_stage.h"
#include "save/format/save_file_store.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/loot/loot_chest_save_data.h"
#include "skills/loot/skill_selection_system.h"
#include "skills/night_market_piggy_bank.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "ui/hud/base_info_panel.h"

namespace game {
namespace {

// Counted separately for each condition in WaitForSceneReady, so the whole wait can last about
// twice this long.
constexpr float kLongestWaitSeconds = 5;

// A null list becomes an empty span, so a loop over a missing part of the checkpoint simply runs
// zero times. The span only borrows the elements: the checkpoint has to outlive it.
template <class T>
std::span<const T> ItemsOf(const std::vector<T>* list) {
    return list ? std::span<const T>(*list) : std::span<const T>();
}

// Copies the value out, unlike ItemsOf. Null becomes an empty optional, which callers hand on so
// that the receiver also hears when nothing was recorded.
template <class T>
std::optional<T> OptionalOf(const T* value) {
    return value ? std::optional(*value) : std::nullopt;
}

TelemetryCheckpointText TelemetryOf(const RunCheckpointData& checkpoint) {
    return checkpoint.HasTelemetryCheckpoint() ? std::optional(checkpoint.TelemetryCheckpoint())
                                               : std::nullopt;
}

bool AreManagersThere() {
    return LevelManager::TryGetExisting() && EndlessLevelManager::TryGetExisting() &&
           GridMapManager::TryGetExisting() && SkillManager::TryGetExisting();
}

// The manager alone isn't enough: it can be there while its tile map is still unset, and the
// restore places units on that map.
bool IsGridBuilt() {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    return grid && grid->gridTilesMap;
}

// Polls once a frame, first for the managers and then for the grid. Time is counted with the
// unscaled delta, so a paused or slowed game can't stretch the wait.
Routine WaitForSceneReady(Ref<SaveManager> owner) {
    for (const auto isReady : {AreManagersThere, IsGridBuilt})
        for (float waited = 0; !isReady() && waited < kLongestWaitSeconds;
             waited += owner->Clock().UnscaledDelta())
            co_await NextFrame();
    // The loops above also end on a timeout, so both conditions are asked again. The spawn manager
    // and the storage box aren't waited for, they just have to be there by now.
    // CheckpointRestoreOperation dereferences its managers unchecked and relies on this test.
    if (!AreManagersThere() || !IsGridBuilt() || !SpawnManager::TryGetExisting() ||
        !StorageBoxController::TryGetExisting())
        ThrowInvalidOperation("检查点恢复需要的管理器或地图未在超时时间内就绪。");
}

// Looks through everything in the checkpoint that carries an entity id. With the base at 1, towers
// at 4 and 9, a stored item at 7 and statistics of a sold tower at 12, the result is 12, and new
// ids have to start above that. The base record must be present.
std::int32_t HighestEntityId(const RunCheckpointData& checkpoint) {
    std::int32_t highest = checkpoint.Basement()->entityID;
    for (const TowerSaveData& tower : ItemsOf(checkpoint.Towers()))
        highest = std::max(highest, tower.entityID);
    for (const GeneSaveData& gene : ItemsOf(checkpoint.Genes()))
        highest = std::max(highest, gene.genePersistence.entityID);
    // A stored record has room for both a tower's and a gene's persistence. Comparing both ids
    // spares asking which kind it is.
    for (const StorageItemSaveData& item : ItemsOf(checkpoint.StorageItems()))
        highest = std::max({highest, item.towerPersistence.entityID, item.genePersistence.entityID});
    // A tower that is gone keeps its statistics, which no new one may inherit.
    if (const TowerStatsSaveData* statistics = checkpoint.TowerStatistics())
        for (const TowerEntityStatEntry& entry : statistics->towerEntityStats)
            highest = std::max(highest, entry.entityID);
    return highest;
}

// What the new scene reads while it starts.
void PrepareForReload(const RunCheckpointData& checkpoint) {
    // A checkpoint without a game mode leaves the board as it is, including the selected items,
    // which are only looked at inside this branch.
    if (GameBlackBoard* board = GameBlackBoard::TryGetExisting(); board && checkpoint.HasGameMode()) {
        board->SetGameMode(static_cast<EGameMode>(checkpoint.GameMode()));
        if (const IdList* items = checkpoint.PureModeItemIds()) board->SetPureModeSelectedItemIds(*items);
    }
    // Another checkpoint, or a build that failed half-way, may have left another weapon selected.
    if (WeaponManager* weapons = WeaponManager::TryGetExisting())
        weapons->SetCurrentWeaponID(checkpoint.WeaponId().empty() ? "Gun" : checkpoint.WeaponId());
    // Stays set while the scene loads and until the restore ends; ReloadPersistAndGameplay clears
    // it on every way out. FindBase later compares the base it finds with this same definition.
    BaseRegister::RestoringTowerId = checkpoint.Basement()->persistentSnapshot.DefinitionId;
    // Or the scene's obstacles and the princess's weapon would share ids with the units that come back.
    UnitPersistenceBinding::EnsureNextEntityIDAbove(HighestEntityId(checkpoint));
}

}  // namespace

// The checkpoint has been validated, and the managers that a restore waits for exist.
class SaveManager::CheckpointRestoreOperation {
public:
    // Keeps a reference to the checkpoint, not a copy, and restored_ points into it as well. The
    // checkpoint must stay alive and unchanged until Execute returns.
    CheckpointRestoreOperation(SaveManager& owner, const RunCheckpointData& checkpoint)
        : owner_(owner), saved_(checkpoint) {}

    // Runs all stages in one call without giving up the frame, so no half-restored state is ever
    // ticked in between. The order is binding: the round is set before later stages read it, the
    // base and obstacles come before the towers, and the stages that fill restored_ come before
    // those that walk it.
    void Execute() {
        using Self = CheckpointRestoreOperation;
        static constexpr CheckpointStage<Self> kStages[] = {
            {"RestoreRoundAndEconomy", &Self::RestoreRoundAndEconomy},
            {"RestoreMapTheme", &Self::RestoreMapTheme},
            {"RestoreMapAndBasement", &Self::RestoreMapAndBasement},
            {"RestoreSkills", &Self::RestoreSkills},
            {"RestoreTowers", &Self::RestoreTowers,
             "SaveManager.ApplySaveDataAfterSceneLoad: 恢复塔数据失败 -> "},
            {"RestoreGenes", &Self::RestoreGenes,
             "SaveManager.ApplySaveDataAfterSceneLoad: 恢复因子数据失败 -> "},
            {"RestoreLinksAndCoatings", &Self::RestoreLinksAndCoatings},
            {"RestoreStorageAndRuntimeState", &Self::RestoreStorageAndRuntimeState},
            {"RestoreProgressAndUI", &Self::RestoreProgressAndUI},
            {"RestoreLevelState", &Self::RestoreLevelState},
            {"PublishResourcesAndNotifications", &Self::PublishResourcesAndNotifications},
        };
        RunCheckpointStages<Self>(*this, kStages);
    }

private:
    // Its coating, health and announcement need all other units in place first.
    struct RestoredUnit {
        // Can become null if the unit is destroyed during a later stage, which is why the loops
        // over restored_ test it.
        Ref<EntityWithData> host;
        // Points into the checkpoint's own record, so it is valid only as long as saved_ is.
        const UnitPersistentSnapshot* snapshot;
    };

    void RestoreRoundAndEconomy() {
        if (CoinManager* coins = CoinManager::TryGetExisting()) coins->SetCoin(saved_.Coin());
        if (CurrencyManager* crystals = CurrencyManager::TryGetExisting())
            crystals->SetCurrency(saved_.EarnedCurrency());
        // Later stages ask level_ for the round instead of the checkpoint, so it has to be set
        // here, in the first stage.
        level_.SetRound(saved_.Round());
        // A checkpoint that doesn't record a settled round passes -1, which can't be mistaken for
        // a real round number.
        level_.RestoreShopRewardSettledRound(
            saved_.HasShopRewardSettledRound() ? saved_.ShopRewardSettledRound() : -1);
        const auto cached = ItemsOf(saved_.RoundRuntimeCache());
        std::vector<RoundRuntimeDataSnapshot> cache(cached.begin(), cached.end());
        if (const RoundRuntimeDataSnapshot* current = saved_.CurrentRoundRuntimeData()) {
            // The current round is stored apart from the cache and wins over a cached entry with
            // the same index. With rounds 3 and 4 cached and 4 as the current one, the cached 4 is
            // dropped and the current one appended, so no index appears twice because of it.
            std::erase_if(cache, [&](const auto& round) { return round.RoundIndex == current->RoundIndex; });
            cache.push_back(*current);
        }
        rounds_.RestoreRuntimeState(saved_.IsEndlessMode(), cache);
        if (DifficultyManager* difficulty = DifficultyManager::TryGetExisting())
            difficulty->RestoreRunState(saved_.DifficultyState());
        if (GameTimeTracker* time = GameTimeTracker::TryGetExisting())
            time->SetTotalGameTime(saved_.GameTime());
    }

    // Tiles that the file has wrong are dealt anew. The run is worth more than where they lay.
    void RestoreTerrain(SpecialTerrainTiles& tiles) const {
        try {
            tiles.Restore(saved_);
        } catch (const Error& failure) {
            // Only this kind of error means bad tile data here. Anything else goes on up and ends
            // the restore.
            if (!failure.Is(ErrorKind::InvalidOperation)) throw;
            GameLog::LogWarning("存档跳过损坏的特殊地块：" + failure.Message());
        }
    }

    void RestoreMapTheme() {
        GameplayMapThemeController* theme = GameplayMapThemeController::TryGetExisting();
        if (!theme) return;
        // The tiles are restored before the map is applied. Each component is handled by itself,
        // so a damaged record in one doesn't keep the others from being tried.
        for (auto* tiles : theme->Object().GetAll<SpecialTerrainTiles>()) RestoreTerrain(*tiles);
        // An empty map id keeps whatever map the scene started with. An id that can't be applied
        // ends the restore, since the saved positions belong to that map.
        if (const std::string map = saved_.GameplayMapId(); !map.empty() && !theme->ApplyMap(map))
            ThrowInvalidOperation("无法恢复地图：" + map);
    }

    // The base isn't spawned like the towers: the reloaded scene brings it along, and it is picked
    // out of the spawner's tower list by its unit type. There must be exactly one, with the
    // content the checkpoint names.
    TowerBase& FindBase() const {
        TowerBase* base = nullptr;
        for (const Ref<TowerBase>& tower : spawner_.TowerList()) {
            if (!tower || tower->Get<GridUnit>().UnitType() != GridUnitType::Basement) continue;
            // The exchange stores this tower and returns the one found before. For the first base
            // that is null; for a second one it is the first, and the restore stops.
            if (std::exchange(base, tower.Get())) ThrowInvalidOperation("恢复场景包含多个基地宿主。");
        }
        if (!base || base->ContentId() != saved_.Basement()->persistentSnapshot.DefinitionId)
            ThrowInvalidOperation("恢复场景的基地内容与检查点不一致。");
        return *base;
    }

    void RestoreMapAndBasement() {
        const BasementSaveData& record = *saved_.Basement();
        TowerBase& base = FindBase();
        GridUnit& unit = base.Get<GridUnit>();
        // Has to come before the base's data is loaded below. An empty skin id leaves the look the
        // scene gave it.
        if (!record.skinId.empty()) base.Get<BaseRegister>().PrepareRestoredBase(record.skinId);
        // The scene has already put the base on its starting tiles. Both references to it are
        // taken off every tile, or those tiles would still count as occupied after it is placed at
        // the saved position.
        for (const Ref<GridTile>& tile : GridMapManager::TryGetExisting()->gridTiles) {
            if (tile->gridUnit == &unit) tile->ResetGridUnit();
            if (tile->gridUnitProperty == &unit) tile->gridUnitProperty = nullptr;
        }
        RequiredInScene(owner_.World().FindFirst<UnlockChunkManager>(true), "UnlockChunkTilemap")
            .SyncChunk(ItemsOf(saved_.UnopenedChunks()));
        // The existing base loads its own entity data again, and the callback slips in the saved
        // id and snapshot on the way, just as the spawn callbacks do for towers and genes.
        base.LoadDataWithPreparedState(base.GetEntityData(), [&](EntityWithData*) {
            RestorePersistentInputs(base.Persistence(), record.persistentSnapshot, record.entityID);
        });
        RestoreGridPlacement(&unit, record.gridPos, record.rotateTimes);
        RestorePersistentWeight(&base.Object(), base.UnitState());
        // The base is entered before any tower or gene, so it comes first in every later pass over
        // restored_.
        restored_.push_back({&base, &record.persistentSnapshot});
        RequiredInScene(owner_.World().FindFirst<ObstacleSpawner>(true), "ObstacleTilemap")
            .SyncObstacles(ItemsOf(saved_.Obstacles()));
        if (const CombatSession* session = LevelManager::CurrentSession())
            session->Obstacles()->RestorePendingShopRewards(saved_.PendingShopRewards());
    }

    // Each half of the token state may be missing from the checkpoint. With saved tags but no
    // saved switch, the tags are restored and the pool keeps its present switch, and the other way
    // round. With neither, the pool isn't touched.
    void RestoreTokenStateFromSave() {
        ShopItemPool* pool = owner_.World().FindFirst<ShopItemPool>(true);
        if (!pool || (!saved_.HasTokenSystemEnabled() && !saved_.OwnedTokenTags())) return;
        // A copy, so that the pool is never handed a reference to the very list it owns when its
        // own tags are kept.
        const std::vector<EItemTag> tags =
            saved_.OwnedTokenTags() ? *saved_.OwnedTokenTags() : pool->tokenList;
        pool->RestoreTokenState(
            saved_.HasTokenSystemEnabled() ? saved_.TokenSystemEnabled() : pool->tokenSystemEnabled, tags);
    }

    void RestoreSkills() {
        RestoreTokenStateFromSave();
        // The fresh scene may already have given out skills of its own. They have to go before the
        // saved levels are loaded, or they would mix with them.
        skills_.ClearAllSkills();
        SkillNumbers levels;
        for (const StringIntPair& skill : ItemsOf(saved_.Skills()))
            levels.InsertOrAssign(skill.key, skill.value);
        skills_.LoadSkillsFromDict(levels);
        if (ShopController* shop = ShopController::TryGetExisting()) {
            shop->RestoreLockedOffers(ItemsOf(saved_.LockedOffers()));
            shop->RestoreOpeningOffers(ItemsOf(saved_.OpeningOffers()));
        }
        // Called even when nothing was saved, with an empty optional, and the same goes for the
        // pending curses below.
        DragonSkillRuntime::RestoreWhenAvailable(OptionalOf(saved_.DragonSkill()));
        if (owner_.cursedVaultCurses_)
            owner_.cursedVaultCurses_->RestoreCheckpoint(OptionalOf(saved_.CursedVaultPendingCurses()));
        if (MetaProgressRuntime* upgrades = MetaProgressRuntime::TryGetExisting())
            upgrades->RestoreCheckpoint(saved_);
        if (auto* achievements = owner_.World().FindFirst<AchievementManager>(true))
            achievements->RestoreCheckpoint(saved_);
    }

    // Puts the tower into the princess's weapon slot in place of a grid position. The slot hangs
    // on the player, so she must have been spawned by the scene already.
    static void GiveToPrincess(TowerBase& tower) {
        // Outside survivor mode no tower can be held, so such a record contradicts the mode of the
        // run and is refused.
        if (!SurvivorWeaponSlot::IsSurvivorMode()) ThrowInvalidOperation("检查点持枪状态与游戏模式不一致。");
        SurvivorWeaponSlot* slot =
            SurvivorWeaponSlot::Ensure(tower.World().FindFirst<PlayerController>(true));
        if (!slot) ThrowInvalidOperation("恢复持枪时公主尚未生成。");
        slot->Attach(&tower);
    }

    // The common end for towers and genes, called once the unit has its place and reward. Entering
    // it in restored_ hands it over to the later stages for coating, resources and announcement.
    void Finish(FieldItem& item, const UnitPersistentSnapshot& snapshot) {
        item.RefreshDamageMask();
        RestorePersistentWeight(&item.Object(), item.UnitState());
        MetaProgressCraftedItemRuntime::ApplyState(&item.Object());
        restored_.push_back({&item, &snapshot});
    }

    // These two run after the new unit has loaded its content and before its state is made.
    static void RestoreTowerPersistentInputs(TowerBase& tower, const TowerSaveData& record) {
        // Without metadata there is no usable snapshot. Throwing here, inside the spawn callback,
        // stops the restore before any state is built from an empty record.
        if (!record.persistentSnapshot.Metadata) ThrowInvalidOperation("塔检查点缺少统一持久快照。");
        RestorePersistentInputs(tower.Persistence(), record.persistentSnapshot, record.entityID);
    }

    static void RestoreGenePersistentInputs(GeneBase& gene, const StoredUnitPersistenceSaveData& state) {
        if (!state.persistentSnapshot.Metadata) ThrowInvalidOperation("因子检查点缺少统一持久快照。");
        RestorePersistentInputs(gene.Persistence(), state.persistentSnapshot, state.entityID);
    }

    void RestoreTowers() {
        for (const TowerSaveData& record : ItemsOf(saved_.Towers())) {
            // The saved id and snapshot go in through the callback, in the middle of spawning.
            // Setting them after SpawnTower returned would be too late, as the unit's state would
            // already have been made.
            TowerBase* tower = spawner_.SpawnTower(record.id, [&](EntityWithData* host) {
                RestoreTowerPersistentInputs(host->Get<TowerBase>(), record);
            });
            if (!tower) ThrowInvalidOperation("检查点塔 " + record.id + " 生成失败。");
            // A held tower isn't on the grid, so its saved position and rotation are ignored.
            if (record.heldByPrincess)
                GiveToPrincess(*tower);
            else
                RestoreGridPlacement(tower->TryGet<GridUnit>(), record.gridPos, record.rotateTimes);
            // Without a recorded reward the tower keeps the one it was spawned with.
            if (record.hasReward) tower->SetReward(record.reward);
            Finish(*tower, record.persistentSnapshot);
        }
    }

    void RestoreGenes() {
        for (const GeneSaveData& record : ItemsOf(saved_.Genes())) {
            const StoredUnitPersistenceSaveData& state = record.genePersistence;
            // Same course as for towers, except that the id and the snapshot both sit in the
            // nested persistence record, and a gene is always placed on the grid.
            GeneBase* gene = spawner_.SpawnGene(record.id, [&](EntityWithData* host) {
                RestoreGenePersistentInputs(host->Get<GeneBase>(), state);
            });
            if (!gene) ThrowInvalidOperation("检查点因子 " + record.id + " 生成失败。");
            RestoreGridPlacement(gene->TryGet<GridUnit>(), record.gridPos, record.rotateTimes);
            if (record.hasReward) gene->SetReward(record.reward);
            Finish(*gene, state.persistentSnapshot);
        }
        // Among the obstacles alone, she may have got a place that is walled in now.
        GameplayPlayerSpawnUtility::EnsureMainPlayerSpawnPosition();
    }

    void RestoreLinksAndCoatings() {
        // Links connect units, so they can only be rebuilt once the base, towers and genes all
        // stand. A failure here is logged and the restore goes on, whereas a failing coating below
        // ends it.
        if (LinkManager* links = LinkManager::TryGetExisting())
            CheckpointStageRunner::LogFailureOf("SaveManager.ApplySaveDataAfterSceneLoad: 重建链接失败 -> ",
                                                [&] { links->UpdateLinks(); });
        for (const RestoredUnit& unit : restored_) {
            const std::string coating = GetSnapshotCoatingId(*unit.snapshot);
            if (coating.empty()) continue;
            // A unit that has disappeared matters only if it had a coating; without one it was
            // already passed over above.
            if (!unit.host) ThrowInvalidOperation("涂层恢复宿主缺失。");
            RestoreCoating(unit.host.Get(), unit.host->TryGet<GridUnit>(), coating);
        }
        // Comes after the coatings and links, so that the ranges are worked out from what those
        // have changed. The list also contains the base.
        CheckpointStageRunner::LogFailureOf("SaveManager.ApplySaveDataAfterSceneLoad: 刷新塔攻击范围失败 -> ",
                                            [&] {
                                                for (const Ref<TowerBase>& tower : spawner_.TowerList())
                                                    if (tower) RefreshTowerAttackRange(*tower);
                                            });
        // Its run state came back in the first stage, but these modifiers go onto live units and
        // so had to wait until those exist.
        if (DifficultyManager* difficulty = DifficultyManager::TryGetExisting()) {
            difficulty->ApplyPassiveModifiersToLiveUnits();
            difficulty->ApplyShopDebuffsToLiveUnits();
        }
    }

    static void RestoreStoredItem(const StorageItemSaveData& record) {
        // The binding is held here for the whole method, because Store is given only the bare
        // pointer.
        const auto binding = RestoreStoredItemBinding(record);
        StorageBoxItem* item = StorageBoxController::TryGetExisting()->Store(record.id, binding.get(),
                                                                             record.rotateTimes, false);
        if (!item) ThrowInvalidOperation("检查点仓库单位 " + record.id + " 生成失败。");
        item->RestoreWarpPortalDestroyedState(record.wasWarpPortalDestroyed, record.warpPortalRepairCost,
                                              record.warpPortalRepairHp);
        RestorePersistentWeight(&item->Object(), item->UnitState());
        // An item without a recorded place stays where Store has put it.
        if (record.hasPlace)
            StorageBoxController::Instance()->Slot()->LayDown(*item, record.place, record.angle);
        if (record.hasReward) item->SetReward(record.reward);
        // Must follow the line above: an item destroyed by a warp portal ends with a reward of 0,
        // even if its record says 30.
        if (record.wasWarpPortalDestroyed) item->SetReward(0);
    }

    void RestoreStorageAndRuntimeState() {
        // The guard is around the whole loop, not around each item. Items stored before a failure
        // stay.
        CheckpointStageRunner::LogFailureOf(
            "SaveManager.ApplySaveDataAfterSceneLoad: 恢复储物箱数据失败 -> ", [&] {
                for (const StorageItemSaveData& record : ItemsOf(saved_.StorageItems()))
                    RestoreStoredItem(record);
            });
        if (InRunEventManager* rescues = InRunEventManager::TryGetExisting())
            rescues->RestoreRunState(saved_.Events());
        NightMarketPiggyBankFactory::RestoreFromSaveData(ItemsOf(saved_.NightMarketPiggyBanks()));
        // Needs the skills that RestoreSkills has loaded. The runtime states are dereferenced
        // unchecked, so the checkpoint must contain them.
        skills_.RestoreSkillRuntimeStates(*saved_.SkillRuntimeStates());
    }

    void RestoreProgressAndUI() {
        if (auto* statistics = owner_.World().FindFirst<TowerStats>(true);
            statistics && saved_.TowerStatistics())
            CheckpointStageRunner::LogFailureOf(
                "SaveManager.ApplySaveDataAfterSceneLoad: 恢复 TowerStats 数据失败 -> ",
                [&] { statistics->LoadFromSaveData(saved_.TowerStatistics()); });
        if (auto* display = owner_.World().FindFirst<LevelUI>(true)) {
            display->SetWaveText(rounds_.GetRoundDisplayText(level_.Round()));
            display->RestoreCheckpoint(saved_);
        }
        // A wave that wasn't generated yet becomes an empty entry instead of being left out, since
        // a wave is known by its position. Three waves with the middle one missing give tags,
        // nothing, tags.
        EndlessLevelManager::WaveTagLists waves;
        for (const WaveTagListWrapper& wave : ItemsOf(saved_.WaveTagDatas()))
            waves.push_back(wave.generated ? std::optional(wave.tags) : std::nullopt);
        // An empty list means that nothing was saved, and the tags that rounds_ already has are
        // left alone.
        if (!waves.empty())
            CheckpointStageRunner::LogFailureOf(
                "SaveManager.ApplySaveDataAfterSceneLoad: 恢复波次Tag数据失败 -> ",
                [&] { rounds_.SetWaveTagDatas(std::move(waves)); });
        level_.CallSwitchRound(level_.Round(), level_.MaxRound());
        if (auto* flags = EnemyEnhanceProgressSystem::TryGetExisting())
            flags->RestoreRoundProgress(level_.Round(), level_.MaxRound());
    }

    // Gives the wave manager what it would have had after fighting the round: that round's data
    // and the spot where the loot lies. RestoreLevelState calls it before switching the state.
    void PrepareLoot() {
        const RoundRuntimeDataPtr round = rounds_.GetCurrentRoundData(level_.Round());
        WaveManager& waves = RequiredInScene(level_.WaveManager(), "WaveManager");
        waves.SetWaveData(round);
        waves.SetSpawnPosition(saved_.LootPosition());
        // The argument is the opposite of the round's night flag, so a night round passes false.
        // Without round data the sky is left alone.
        if (DayNightTransition* sky = DayNightTransition::TryGetExisting(); sky && round)
            sky->SwitchDayNight(!round->Night());
    }

    void RestoreLevelState() {
        if (MouseInputManager* pointer = MouseInputManager::TryGetExisting()) pointer->ReInit();
        LevelState state{};
        // An unknown state name isn't an error: the level stays in the state the scene started
        // with.
        if (!TryParseEnum(saved_.CurrentLevelState(), state)) return;
        // The shop is left unless the run was saved in it.
        if (ShopController* shop = ShopController::TryGetExisting(); shop && state != LevelState::Shop)
            shop->ExitShop();
        if (state == LevelState::Loot || state == LevelState::Settlement) PrepareLoot();
        // This state isn't entered here. FinishRestore carries the won run on once the whole
        // restore has succeeded.
        if (state == LevelState::Settlement) return;
        if (level_.State() != state) {
            GameLog::LogInfo("[SaveManager] 恢复状态 -> " + saved_.CurrentLevelState());
            // Has to be set before the switch, because TryRestoreLootChestsAfterStateEntered takes
            // the chests from it. FinishRestore clears it in the same frame, so it must be used up
            // by then.
            if (state == LevelState::Loot) owner_.pendingLootCheckpoint_ = saved_;
            level_.SwitchState(state);
        }
        // Outside the branch above on purpose: a pending event is resumed even if the level was
        // already in the event state.
        if (InRunEventManager* rescues = InRunEventManager::TryGetExisting();
            rescues && state == LevelState::Event)
            rescues->ResumePendingEventAfterLoad();
    }

    void PublishResourcesAndNotifications() {
        // Three separate passes, not one: every unit is notified before the first gets its
        // resources back, and all have their resources before the first is announced. Listeners
        // therefore never meet a half-restored neighbour.
        for (const RestoredUnit& unit : restored_)
            if (unit.host) NotifyRuntimeUnitRestored(&unit.host->Object(), true);
        for (const RestoredUnit& unit : restored_)
            if (unit.host) RestoreUnitResources(*unit.host, *unit.snapshot);
        // A skill that fails to hear of a unit is no reason to lose the run.
        try {
            // The batch lets every unit have its turn and only then throws what failed, so one bad
            // listener doesn't silence the units after it.
            CombatCleanupBatch batch;
            for (const RestoredUnit& unit : restored_)
                if (unit.host) batch.Run([&] { spawner_.PublishPreparedSpawn(unit.host.Get()); });
            batch.ThrowIfFailed();
        } catch (...) {
            GameLog::LogException(std::current_exception());
        }
        if (LinkManager* links = LinkManager::TryGetExisting())
            CheckpointStageRunner::LogFailureOf(
                "SaveManager.ApplySaveDataAfterSceneLoad: 建立 Tooltip/统计快照基线失败 -> ",
                [&] { links->ResetGameplaySnapshotBaseline(); });
        // Time starts again at the very end, when every stage before has gone through. The fast
        // speed is set after resuming, so that resuming can't overwrite it.
        if (TimeManager* time = TimeManager::TryGetExisting()) {
            time->ResumeGame();
            if (SwitchSpeedButton::IsRunFast()) time->SetTimeScaleTo(SwitchSpeedButton::kFastSpeed);
        }
    }

    SaveManager& owner_;
    const RunCheckpointData& saved_;
    // This and the three references below are bound without a null check. WaitForSceneReady has
    // made sure that all four managers exist.
    LevelManager& level_ = *LevelManager::TryGetExisting();
    EndlessLevelManager& rounds_ = *EndlessLevelManager::TryGetExisting();
    SpawnManager& spawner_ = *SpawnManager::TryGetExisting();
    SkillManager& skills_ = *SkillManager::TryGetExisting();
    // Base first, then towers, then genes, in the order they were restored. Stored items are not
    // in it.
    std::vector<RestoredUnit> restored_;
};

// More than a question: FindRunToContinue may write the autosave again and reads and checks the
// run, so this isn't something to call every frame.
bool SaveManager::CheckCanContinue() {
    // Reading refuses a run without its difficulty and random state.
    return !isResettingProfile_ && HasMainSave() && FindRunToContinue();
}

// Who leaves a run while the disk is full still comes back to this round, as long as the game is open.
std::optional<RunCheckpointData> SaveManager::FindRunToContinue() {
    // The game still knows what a bad sector has taken since.
    if (currentRun_ && SaveFileStore::IsOutOfReach(SaveFilePolicy::GetPath(kAutoSave))) SaveAutoSave();
    // The run in memory is newer than the file when the last write didn't succeed. It is preferred
    // then, but only if it passes the same checks; otherwise the file is used.
    if (isRunFileBehind_ && currentRun_) {
        try {
            // Sanitizing changes the data, so it is done on a copy and currentRun_ stays as it
            // was.
            RunCheckpointData run = *currentRun_;
            SanitizeRunCheckpoint(run);
            ValidateRunUnitSnapshots(run);
            return run;
        } catch (const Error&) {
            // That is why it wasn't written.
        }
    }
    return TryReadRunCheckpoint();
}

void SaveManager::ContinueGame() {
    if (isResettingProfile_ || !HasMainSave()) {
        GameLog::LogWarning("主存档不存在或正在重置，不能恢复上一档的自动存档。");
        return;
    }
    // The main progress is loaded first, and without it the run isn't even looked for.
    const std::optional<RunCheckpointData> checkpoint =
        LoadMainProgress() ? FindRunToContinue() : std::nullopt;
    if (!checkpoint) {
        GameLog::LogError("SaveManager.ContinueGame: 自动存档加载失败");
        return;
    }
    // Must come before LoadLevel, which takes the run from currentRun_ and not from a parameter.
    RestoreCheckpointHistory(*checkpoint);
    LoadLevel();
}

void SaveManager::RestoreCheckpointHistory(const RunCheckpointData& checkpoint) {
    currentRun_ = checkpoint;
    singleRunRandomSeed_ = currentRun_->RandomSeed();
    RestoreDifficultyContext();
}

// True means only that the reload has begun. Whether it succeeded is known once FinishRestore has
// run, many frames later.
bool SaveManager::LoadLevel() {
    // A second press during a running restore is turned away here, so two routines never write
    // into the same scene.
    if (isResettingProfile_ || restoreRunning_) return false;
    if (!currentRun_) {
        GameLog::LogError("SaveManager.LoadLevel: CurrentRun 为 null，无法加载存档数据");
        isReloadingScene_ = false;
        return false;
    }
    if (currentRun_->AttributeSourceFormatVersion() != CurrentRunAttributeSourceFormatVersion) {
        GameLog::LogError("此局内存档使用旧版或不支持的属性来源格式，请开始新局。");
        return false;
    }
    // The routine works on its own copy. currentRun_ is replaced only after success, so a failed
    // attempt can be repeated from the same data.
    RunCheckpointData checkpoint = *currentRun_;
    try {
        ValidateRunUnitSnapshots(checkpoint);
    } catch (const Error& failure) {
        GameLog::LogError("检查点单位状态无效：" + failure.Message());
        return false;
    }
    // The failure flag is raised in advance and lowered only by a successful FinishRestore. If the
    // routine is stopped half-way, the run still counts as not restored.
    isReloadingScene_ = restoreRunning_ = checkpointRestoreFailed_ = true;
    GameTelemetry::RestoreRequested(TelemetryOf(checkpoint));
    ArmorEffectPool::Clear();
    KillAllTweens();
    // Moves the checkpoint away, so anything that reads it, such as the telemetry call above, has
    // to come earlier.
    StartRoutine(ReloadPersistAndGameplay(std::move(checkpoint)));
    return true;
}

// Takes the checkpoint by value because the routine outlives the call that started it.
Routine SaveManager::ReloadPersistAndGameplay(RunCheckpointData checkpoint) {
    // A reset of the profile stops this routine wherever it waits.
    const ScopeExit forgetBase([] { BaseRegister::RestoringTowerId.reset(); });
    // Errors are kept instead of passed on, so that success and failure both end in FinishRestore,
    // which lowers the running flags. Otherwise no further load would be possible.
    std::exception_ptr failure;
    try {
        PrepareForReload(checkpoint);
        const Ref<TransitionManager> scenes = TransitionManager::TryGetExisting();
        // The button may be pressed while the scene that holds it is still fading in.
        while (scenes && scenes->IsTransition()) co_await NextFrame();
        if (!scenes || !scenes->TransByIndex(scenes->gameplayIndex))
            ThrowInvalidOperation("无法切换到对局场景。");
        while (scenes && !scenes->sceneLoaded) co_await NextFrame();
        // The scene being loaded doesn't yet mean that its managers and grid have started.
        co_await WaitForSceneReady(this);
        // Now positions can be checked against the real grid.
        SanitizeRunCheckpoint(checkpoint);
        // Validated a second time, since sanitizing against the grid may have altered the records
        // that LoadLevel checked.
        ValidateRunUnitSnapshots(checkpoint);
        co_await NextFrame();
        CheckpointRestoreOperation(*this, checkpoint).Execute();
    } catch (...) {
        failure = std::current_exception();
    }
    FinishRestore(checkpoint, failure);
}

// The single end of a restore, for both outcomes. An empty exception pointer means success.
void SaveManager::FinishRestore(const RunCheckpointData& checkpoint, const std::exception_ptr& failure) {
    isReloadingScene_ = restoreRunning_ = false;
    checkpointRestoreFailed_ = failure != nullptr;
    // Dropped in either case, so that a leftover checkpoint can't put old chests into a later loot
    // phase.
    pendingLootCheckpoint_.reset();
    if (failure) {
        GameLog::LogException(failure);
        GameLog::LogError("检查点恢复未完成，已暂停并禁止保存部分状态；原检查点保留，可重新加载。");
        HaltRun(*this);
    } else {
        // Takes over the sanitized copy, which is what now stands in the scene. After a failure
        // the earlier checkpoint stays current.
        currentRun_ = checkpoint;
        // Its loot is no part of the checkpoint.
        if (checkpoint.CurrentLevelState() == EnumName(LevelState::Settlement))
            LevelManager::Instance()->ContinueWonRun();
    }
    GameTelemetry::RestoreFinished(checkpoint.RunId(), TelemetryOf(checkpoint), !failure);
}

// Does nothing unless RestoreLevelState has left a checkpoint for it, so entering the loot state
// in normal play isn't affected.
void SaveManager::TryRestoreLootChestsAfterStateEntered() {
    // Taken out before anything is tested, so the chests can be spawned at most once, and a
    // missing loot display uses up the checkpoint too.
    const std::optional<RunCheckpointData> checkpoint = std::exchange(pendingLootCheckpoint_, std::nullopt);
    SkillUIManager* loot = SkillUIManager::TryGetExisting();
    if (!checkpoint || !loot || !loot->SkillSelectionSystem()) return;
    // The sequence is set before the chests are spawned, so that it is already the saved one when
    // they appear.
    loot->RestoreLootChestSequence(checkpoint->LootChestSequence());
    for (const LootChestSaveData& chest : ItemsOf(checkpoint->LootChests()))
        loot->SkillSelectionSystem()->SpawnChestFromSaveData(chest);
}

}  // namespace game
