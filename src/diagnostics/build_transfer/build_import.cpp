// Replaces the board of the running game by a build that has passed its checks.

#include "catalog/black_board/game_black_board.h"
#include "diagnostics/build_transfer/build_steps.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/unit_moves.h"
#include "economy/virtual_coin_manager.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "mechanics/links/link_manager.h"
#include "meta/meta_progress_crafted_item_runtime.h"
#include "player/weapon_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "skills/night_market_piggy_growth.h"
#include "skills/skill_manager.h"

namespace game {

using namespace build_transfer;

namespace {

// If a key comes twice, the later pair wins: (a, 1), (a, 3) gives a = 3.
SkillNumbers NumbersOf(const std::vector<StringIntPair>& pairs) {
    SkillNumbers numbers;
    for (const StringIntPair& pair : pairs) numbers.InsertOrAssign(pair.key, pair.value);
    return numbers;
}

// Each step runs on its own in the batch, so one that fails doesn't keep the unit from being taken
// down further; the failure is raised at the end. The order matters: the cells are released while
// the unit still knows them, and it is destroyed last because the steps before still use it.
void RetireBuildUnit(EntityWithData& host, GridUnit& unit) {
    CombatCleanupBatch batch;
    batch.Run([&] { GridUnitManager::Instance()->UnregisterUnitFromGridTile(&unit); });
    batch.Run([&] { host.Object().SetActive(false); });
    batch.Run([&] { unit_moves::ReleaseEntity(host); });
    batch.Run([&] { unit.Destroy(); });
    batch.ThrowIfFailed();
}

// Takes a copy: a retired unit leaves the spawner's list.
template <class Unit>
void ClearPlacedUnits(std::vector<Ref<Unit>> units) {
    // Bases are passed over, because a build without one keeps the base that is there.
    // ClearBasement deals with them when the build brings its own.
    for (const Ref<Unit>& host : units) {
        GridUnit* unit = host ? host->template TryGet<GridUnit>() : nullptr;
        if (unit && unit->UnitType() != GridUnitType::Basement) RetireBuildUnit(*host, *unit);
    }
}

// A tile can point to the base through two fields, and both are cleared by comparing with the
// unit, whichever cells it claims. The blackboard entry goes as well, or it would still name the
// destroyed base until a new one is registered.
void ClearBasement() {
    for (TowerBase* base : BasementsInScene()) {
        GridUnit& unit = base->Get<GridUnit>();
        for (const Ref<GridTile>& tile : GridMapManager::Instance()->gridTiles) {
            if (tile->gridUnit == &unit) tile->ResetGridUnit();
            if (tile->gridUnitProperty == &unit) tile->gridUnitProperty = nullptr;
        }
        RetireBuildUnit(*base, unit);
    }
    GameBlackBoard::Instance()->SetGameData(EGameData::BasementTower_GO, nullptr);
}

void ResetGridUnitPlaceHolderState() {
    if (GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting()) hand->ResetDragState();
}

// Init runs only while the ID is empty, so a unit that got its ID while spawning isn't set up
// twice.
void EnsureCombinableUnitInitialized(FieldItem& item) {
    if (auto* combinable = item.TryGet<CombinableUnit>(); combinable && combinable->ID().empty())
        combinable->Init();
}

// Makes an empty binding for the ID and then fills it from the snapshot. The caller owns the
// result and has to keep it until the item has been stored.
auto RestoreStoredUnitBinding(const StoredUnitData& record) {
    auto binding = StorageBoxController::CreatePersistenceBinding(record.id);
    Require(binding != nullptr, "单位 " + record.id + " 的内容或持久快照缺失。");
    const PersistenceData& state = PersistenceOf(record);
    SaveManager::RestorePersistentInputs(binding.get(), *state.persistentSnapshot, state.entityID);
    return binding;
}

class BuildImport {
public:
    // Holds the build by reference, and the pending list points into its snapshots, so the build
    // must outlive this object and stay unchanged while it works.
    BuildImport(const BuildData& build, bool importSkills) : build_(build), importSkills_(importSkills) {}

    // The order is a contract. Health comes after the links, which raise its maximum; skills hear of the
    // units last, when nothing is half-made any more.
    void ApplyPreparedBuild() {
        // Open from before the clearing until all units have their resources, and closed before
        // the spawns are announced, so that listeners don't meet a transition still under way.
        auto transition = box_.BeginUnitTransition();
        ResetGridUnitPlaceHolderState();
        ClearCurrentBuild();
        // Before anything is made, or a unit that comes without an id might draw one of the build's.
        UnitPersistenceBinding::EnsureNextEntityIDAbove(GetMaxEntityID(build_));
        ImportCoinsAndTokens();
        ImportWeapon();
        ImportChunks();
        ImportObstacles();
        // A build without a base leaves the present one standing; ClearCurrentBuild makes the same
        // choice.
        if (build_.basement) ImportBasement(*build_.basement);
        // Skills are loaded before the units are made, and their runtime states are put back only
        // after all units exist. Without importSkills, neither step runs and the player's own
        // skills stay.
        if (importSkills_) skills_.LoadSkillsFromDict(NumbersOf(build_.skills));
        ImportTowers();
        ImportGenes();
        ImportStorageItems();
        if (importSkills_) skills_.RestoreSkillRuntimeStates(NumbersOf(*build_.skillRuntimeStates));

        LinkManager::UpdateBoardLinks();
        // Two passes and not one: every unit has been told of its return before the first gets its
        // health back. A host may have vanished in the meantime, hence the test on each reference.
        for (const PendingUnitResourceRestore& unit : pending_)
            if (unit.host) SaveManager::NotifyRuntimeUnitRestored(&unit.host->Object(), true);
        for (const PendingUnitResourceRestore& unit : pending_)
            if (unit.host) SaveManager::RestoreUnitResources(*unit.host, *unit.snapshot);
        transition.Dispose();

        // By now the board is complete. A listener that fails is therefore logged and not thrown,
        // as an exception from here would make ApplyBuild roll back an import that has succeeded.
        CombatCleanupBatch announcements;
        for (const PendingUnitResourceRestore& unit : pending_)
            announcements.Run([&] { spawner_.PublishPreparedSpawn(unit.host.Get()); });
        unit_moves::LogIfFailed(announcements);
        if (WeaponManager* weapons = WeaponManager::TryGetExisting()) weapons->EquipImportedWeapon();
    }

private:
    // The snapshot is borrowed from the build, not copied.
    struct PendingUnitResourceRestore {
        Ref<EntityWithData> host;
        const UnitPersistentSnapshot* snapshot;
    };

    // Skills and base are cleared only if the build will replace them. Towers, genes and stored
    // items go in any case, even if the build has none.
    void ClearCurrentBuild() {
        ClearPlacedUnits(spawner_.TowerList());
        ClearPlacedUnits(spawner_.GeneList());
        ClearStorageItems();
        if (importSkills_) skills_.ClearAllSkills();
        if (build_.basement) ClearBasement();
    }

    void ClearStorageItems() const {
        for (StorageBoxItem* item : box_.Items()) item->GridUnit()->Destroy();
    }

    // Only the real coins are set. The virtual and effective totals that an export records aren't
    // read here. A scene without a coin manager or a pool is accepted.
    void ImportCoinsAndTokens() const {
        if (CoinManager* coins = CoinManager::TryGetExisting()) coins->SetCoin(build_.currentRealCoin);
        if (auto* pool = spawner_.World().FindFirst<ShopItemPool>(true))
            pool->RestoreTokenState(build_.tokenSystemEnabled, build_.ownedTokenTags);
    }

    // She gets it into her hand when all else is in place.
    void ImportWeapon() const {
        if (WeaponManager* weapons = WeaponManager::TryGetExisting())
            weapons->SetCurrentWeaponID(build_.weaponID);
    }

    // Unlike coins and weapon, the chunks are required: units placed on ground in the wrong state
    // would not give the same board. The throw leads to the recovery in ApplyBuild.
    void ImportChunks() const {
        auto* chunks = spawner_.World().FindFirst<UnlockChunkManager>(true);
        Require(chunks != nullptr, "当前场景缺少地块恢复服务。");
        chunks->SyncChunk(build_.unopenedChunks);
    }

    void ImportObstacles() const {
        auto* obstacles = spawner_.World().FindFirst<ObstacleSpawner>(true);
        Require(obstacles != nullptr, "当前场景缺少障碍物恢复服务。");
        obstacles->SyncObstacles(build_.obstacles);
    }

    // The definition ID inside the snapshot says which base to spawn. Skin and saved state are
    // handed over in the callback, so they belong to the spawning itself; cell, weight and coating
    // need the finished unit and follow.
    void ImportBasement(const BasementSaveData& record) {
        const UnitPersistentSnapshot& snapshot = record.persistentSnapshot;
        TowerBase* base = spawner_.SpawnTower(snapshot.DefinitionId, [&](EntityWithData* host) {
            host->Get<BaseRegister>().PrepareRestoredBase(record.skinId);
            SaveManager::RestorePersistentInputs(unit_moves::BindingOf(host), snapshot, record.entityID);
        });
        Require(base != nullptr, "构筑基地 " + snapshot.DefinitionId + " 生成失败。");
        SaveManager::RestoreGridPlacement(base->TryGet<GridUnit>(), record.gridPos, record.rotateTimes);
        SaveManager::RestorePersistentWeight(&base->Object(), base->UnitState());
        Finish(*base, snapshot);
    }

    void ImportTowers() {
        for (const PlacedUnitData& tower : build_.towers) ImportPlacedUnit(tower, *tower.persistentSnapshot);
    }

    void ImportGenes() {
        for (const PlacedUnitData& gene : build_.genes)
            ImportPlacedUnit(gene, *gene.genePersistence.persistentSnapshot);
    }

    void ImportStorageItems() const {
        for (const StoredUnitData& item : build_.storageItems) ImportStorageItem(item);
    }

    // Serves towers and genes alike; the ID decides which spawner call is used, not the list that
    // the record came from. The saved state goes in through the callback, the placement once the
    // unit exists, and health waits for the links, which is why the unit ends in the pending list.
    void ImportPlacedUnit(const PlacedUnitData& record, const UnitPersistentSnapshot& snapshot) {
        const auto prepare = [&](EntityWithData* host) {
            SaveManager::RestorePersistentInputs(unit_moves::BindingOf(host), snapshot, record.entityID);
        };
        FieldItem* item = SaveManager::IsTowerUnitId(record.id)
                              ? static_cast<FieldItem*>(spawner_.SpawnTower(record.id, prepare))
                              : spawner_.SpawnGene(record.id, prepare);
        Require(item != nullptr, "构筑单位 " + record.id + " 生成失败。");
        SaveManager::RestoreGridPlacement(item->TryGet<GridUnit>(), record.gridPos, record.rotateTimes);
        EnsureCombinableUnitInitialized(*item);
        item->RefreshDamageMask();
        SaveManager::RestorePersistentWeight(&item->Object(), item->UnitState());
        MetaProgressCraftedItemRuntime::ApplyState(&item->Object());
        // Without the flag the unit keeps the reward it was spawned with; a saved reward of 0 with
        // the flag set does overwrite it.
        if (record.hasReward) item->SetReward(record.reward);
        // The run that it comes from counted other rounds.
        if (auto* growth = item->TryGet<NightMarketPiggyGrowth>()) growth->ResumeGrowthOnField();
        Finish(*item, snapshot);
    }

    // Queues the unit for the later passes and puts its coating back at once. The pointer to the
    // snapshot must lead into the build, not to a local copy, because it is read after all units
    // are made.
    void Finish(FieldItem& item, const UnitPersistentSnapshot& snapshot) {
        pending_.push_back({&item, &snapshot});
        SaveManager::RestoreCoating(&item, item.TryGet<GridUnit>(),
                                    SaveManager::GetSnapshotCoatingId(snapshot));
    }

    // Stored items don't join the pending list: they have no links to wait for, and no spawn is
    // announced for them.
    void ImportStorageItem(const StoredUnitData& record) const {
        const auto binding = RestoreStoredUnitBinding(record);
        StorageBoxItem* item = box_.Store(record.id, binding.get(), record.rotateTimes, false);
        Require(item != nullptr, "构筑仓库单位 " + record.id + " 生成失败。");
        item->RestoreWarpPortalDestroyedState(record.wasWarpPortalDestroyed, record.warpPortalRepairCost,
                                              record.warpPortalRepairHp);
        if (record.hasReward) item->SetReward(record.reward);
        // Comes after the saved reward on purpose: a record with reward 50 and a destroyed portal
        // ends at 0.
        if (record.wasWarpPortalDestroyed) item->SetReward(0);
        // A value below 1 says nothing, and an equal one is registered already. If the item came
        // with 30 and the record says 50, the 30 is unregistered first, or both would count; an
        // item at 0 has nothing to unregister.
        if (record.fixedAssetCoinValue < 1 || record.fixedAssetCoinValue == item->FixedAssetCoinValue) return;
        if (item->FixedAssetCoinValue > 0) VirtualCoinManager::UnregisterStorageAsset(item->InstanceId());
        StorageBoxController::RegisterStoredFixedAsset(item, record.fixedAssetCoinValue);
    }

    const BuildData& build_;
    const bool importSkills_;
    SpawnManager& spawner_ = *SpawnManager::TryGetExisting();
    StorageBoxController& box_ = *StorageBoxController::TryGetExisting();
    SkillManager& skills_ = *SkillManager::TryGetExisting();
    std::vector<PendingUnitResourceRestore> pending_;
};

// Always ends in a throw, even if the recovery starts well, so the caller learns that the build
// was not applied. If the recovery fails too, both exceptions travel in the error and the first
// cause isn't lost.
[[noreturn]] void Recover(RunCheckpointData checkpoint, const std::exception_ptr& failure) {
    try {
        SaveManager::Instance()->RecoverFailedBuild(std::move(checkpoint));
    } catch (...) {
        throw Error(ErrorKind::Aggregate, "构筑导入失败，完整恢复点已保留，但场景恢复未能启动。", {},
                    {failure, std::current_exception()});
    }
    throw Error(ErrorKind::InvalidOperation, "构筑导入失败，正在恢复导入前的完整检查点。", {}, {failure});
}

}  // namespace

// Preparation and checkpoint stand outside the try: if either throws, clearing hasn't begun, and
// the error goes to the caller without a recovery. After that any exception from the import starts
// one.
void BuildTransferService::ApplyBuild(BuildData build, bool importSkills) {
    PrepareBuild(build, importSkills);
    // Has to be taken before the import, whose first steps destroy the units that the checkpoint
    // must contain.
    RunCheckpointData recovery = SaveManager::Instance()->CaptureBuildRecoveryCheckpoint();
    try {
        BuildImport(build, importSkills).ApplyPreparedBuild();
    } catch (...) {
        Recover(std::move(recovery), std::current_exception());
    }
}

}  // namespace game
