// The build of the running game. Units are captured as for a checkpoint, and take the build's form from
// there.

#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "diagnostics/build_transfer/build_steps.h"
#include "economy/coin_manager.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/text.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "player/weapon_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "skills/skill_manager.h"

namespace game {
namespace build_transfer {
namespace {

// The spawner keeps bases in the same list as other towers, so the kind of the grid unit has to
// tell them apart. A tower without a grid unit is no base.
bool IsBasement(const TowerBase& tower) {
    const auto* unit = tower.TryGet<GridUnit>();
    return unit && unit->UnitType() == GridUnitType::Basement;
}

// What was destroyed in this frame is still in the scene, and would claim cells that are no more its own.
bool IsOnBoard(const FieldItem& item) {
    return item.TryGet<GridUnit>() && !item.IsDead() && !item.Object().IsDoomed();
}

// Throws the caller's message if there is no snapshot, so the callers can use the result without
// looking again. The snapshot is cloned: the build's copy can be changed afterwards, as for a held
// tower, while the record stays as it was.
PersistenceData CopyPersistence(const StoredUnitPersistenceSaveData& saved,
                                const std::string& messageWhenAbsent) {
    Require(saved.IsPresent(), messageWhenAbsent);
    return {saved.entityID, UnitSnapshotCodec::Clone(saved.persistentSnapshot)};
}

std::vector<StringIntPair> PairsOf(const SkillNumbers& numbers) {
    std::vector<StringIntPair> pairs;
    for (const auto& [key, value] : numbers) pairs.push_back({key, value});
    return pairs;
}

// A build has room for one base, so none and several are both refused, each with its own message.
BasementSaveData ExportBasement() {
    const std::vector<TowerBase*> bases = BasementsInScene();
    Require(bases.size() < 2, "场景包含多个基地，无法导出 BD。");
    Require(!bases.empty(), "场景缺少基地，无法导出 BD。");
    return SaveManager::CaptureBasementState(*bases.front());
}

// The runtime states are made present before the manager is looked up. Without a manager the build
// then says "no states" with an empty list instead of leaving the field out, and the import, which
// reads through that optional, finds a value. The states are sorted by key, so equal states give
// equal text; the skills keep the order in which the manager lists them.
void ExportSkills(BuildData& build) {
    build.skillRuntimeStates.emplace();
    const SkillManager* skills = SkillManager::TryGetExisting();
    if (!skills) return;
    build.skills = PairsOf(skills->GetSkillIdAndLevel());
    build.skillRuntimeStates = PairsOf(skills->GetSkillRuntimeStates());
    std::ranges::sort(*build.skillRuntimeStates, OrdinalLess(), &StringIntPair::key);
}

// A scene without a pool counts as having the token system on, but with no tags to export. If the
// pool has it switched off, its tags are left out too, and only the flag travels.
void ExportOwnedTokenTags(BuildData& build) {
    const ShopItemPool* pool = World::Current().FindFirst<ShopItemPool>(true);
    build.tokenSystemEnabled = !pool || pool->tokenSystemEnabled;
    if (!pool || !pool->tokenSystemEnabled) return;
    for (const EItemTag tag : pool->tokenList) AddUniqueOwnedTokenTag(build.ownedTokenTags, tag);
}

// A scene may lack either service; its list in the build then stays as it was. The import is
// stricter and refuses to run without them.
void ExportMap(BuildData& build) {
    if (auto* chunks = World::Current().FindFirst<UnlockChunkManager>(true))
        build.unopenedChunks = chunks->GetAllUnopenedChunk();
    if (auto* obstacles = World::Current().FindFirst<ObstacleSpawner>(true))
        build.obstacles = obstacles->GetAllObstacleSaveData();
}

// The base is left out because it travels in its own field. In this list it would be spawned a
// second time as an ordinary tower.
void ExportTowers(BuildData& build) {
    for (const Ref<TowerBase>& tower : SpawnManager::TryGetExisting()->TowerList())
        if (tower && IsOnBoard(*tower) && !IsBasement(*tower))
            AddSavedUnit(build, SaveManager::CaptureTower(*tower));
}

// Genes are searched for in the scene and not taken from the spawner's list, so the search can
// also turn up ones without a grid unit or already doomed. Those are passed over before the state
// check, which throws for a gene on the board that lacks its state or definition.
void ExportGenes(BuildData& build) {
    for (GeneBase* gene : World::Current().FindAll<GeneBase>(true)) {
        if (!IsOnBoard(*gene)) continue;
        Require(gene->UnitState() && gene->AttributeDefinition(), "因子缺少统一属性定义或持久状态。");
        AddSavedUnit(build, SaveManager::CaptureGene(*gene));
    }
}

// Entries without an ID are skipped, but one with an ID must be complete: a single item that can't
// be captured stops the whole export, so a build never leaves a stored unit out silently.
void ExportStorageItems(BuildData& build) {
    const StorageBoxController* box = StorageBoxController::TryGetExisting();
    if (!box) return;
    for (const StorageBoxItem* item : box->Items()) {
        const std::string& id = item->ID();
        if (id.empty()) continue;
        const UnitPersistenceBinding* binding = item->Persistence();
        Require(binding != nullptr, "仓库单位 " + id + " 缺少持久状态，无法导出。");
        const bool isTower = SaveManager::IsTowerUnitId(id);
        Require(isTower || SaveManager::IsGeneUnitId(id), "仓库单位 " + id + " 缺少统一持久快照。");
        // The ID and the type of the binding have to agree. A tower ID with a gene's binding
        // compares true with false and throws, before the capture could file the state under the
        // wrong kind.
        Require(isTower == (dynamic_cast<const TowerPersistenceBinding*>(binding) != nullptr),
                "仓库单位 " + id + " 的持久状态类型不匹配。");
        // The asset value is read from the live item and handed over separately, since the save
        // record has no place for it.
        AddSavedUnit(build, SaveManager::CaptureStoredItem(*item), item->FixedAssetCoinValue);
    }
}

}  // namespace

// Without a spawner the list is empty. The pointers still belong to the scene, but the list is the
// caller's own, so bases can be retired while it is walked.
std::vector<TowerBase*> BasementsInScene() {
    std::vector<TowerBase*> bases;
    if (SpawnManager* spawner = SpawnManager::TryGetExisting())
        for (const Ref<TowerBase>& tower : spawner->TowerList())
            if (tower && IsBasement(*tower)) bases.push_back(tower.Get());
    return bases;
}

// Keeps the order of first appearance: None, A, B, A ends as A, B. Tags from the pool and from a
// run file both pass through here, which keeps the list free of None and of repeats.
void AddUniqueOwnedTokenTag(std::vector<EItemTag>& tags, EItemTag tag) {
    if (tag != EItemTag::None && std::ranges::find(tags, tag) == tags.end()) tags.push_back(tag);
}

// Shared by the export of the running game and the reading of a run file, so both give a tower the
// same form. A tower ends up in one of two lists, on the board or in storage, depending on whether
// it is held.
void AddSavedUnit(BuildData& build, const TowerSaveData& tower) {
    PersistenceData state = CopyPersistence({tower.entityID, tower.persistentSnapshot},
                                            "存档塔 " + tower.id + " 缺少统一持久快照。");
    if (tower.heldByPrincess) {
        // It has no cells, and a build has no place for her hands: it travels in the storage box.
        state.persistentSnapshot->Context = UnitContext::Stored;
        // Cell and rotation are left behind here. The context was switched to Stored just before,
        // so that the snapshot agrees with the list it goes into.
        build.storageItems.push_back({.id = tower.id,
                                      .entityID = tower.entityID,
                                      .hasReward = tower.hasReward,
                                      .reward = tower.reward,
                                      .towerPersistence = std::move(state)});
        return;
    }
    build.towers.push_back({.id = tower.id,
                            .gridPos = tower.gridPos,
                            .rotateTimes = tower.rotateTimes,
                            .entityID = tower.entityID,
                            .hasReward = tower.hasReward,
                            .reward = tower.reward,
                            .persistentSnapshot = std::move(state.persistentSnapshot)});
}

// Genes have no held case and go straight to the board's list. Their entity ID is written twice,
// beside the cell and inside the persistence, and both come from the same saved record.
void AddSavedUnit(BuildData& build, const GeneSaveData& gene) {
    PersistenceData state =
        CopyPersistence(gene.genePersistence, "存档因子 " + gene.id + " 缺少统一持久快照。");
    build.genes.push_back({.id = gene.id,
                           .gridPos = gene.gridPos,
                           .rotateTimes = gene.rotateTimes,
                           .entityID = gene.genePersistence.entityID,
                           .hasReward = gene.hasReward,
                           .reward = gene.reward,
                           .genePersistence = std::move(state)});
}

// Tower and gene states sit in separate fields of the saved item, and the ID decides which one is
// read; the other is ignored. The asset value is a parameter because the two callers get it from
// different places, the live item or the content.
void AddSavedUnit(BuildData& build, const StorageItemSaveData& item, std::int32_t fixedAssetCoinValue) {
    StoredUnitData unit{.id = item.id,
                        .fixedAssetCoinValue = fixedAssetCoinValue,
                        .wasWarpPortalDestroyed = item.wasWarpPortalDestroyed,
                        .warpPortalRepairCost = item.warpPortalRepairCost,
                        .warpPortalRepairHp = item.warpPortalRepairHp,
                        .rotateTimes = item.rotateTimes,
                        .hasReward = item.hasReward,
                        .reward = item.reward};
    const bool isTower = SaveManager::IsTowerUnitId(item.id);
    // PersistenceOf is given nothing but the unit and picks the slot from it, so the unit's own
    // fields are filled in before this.
    PersistenceOf(unit) =
        CopyPersistence(isTower ? item.towerPersistence : item.genePersistence,
                        (isTower ? "存档仓库塔 " : "存档仓库因子 ") + item.id + " 缺少统一持久快照。");
    // The ID beside the record is taken from the state just stored, so the two can't differ.
    unit.entityID = PersistenceOf(unit).entityID;
    build.storageItems.push_back(std::move(unit));
}

}  // namespace build_transfer

// Collects everything into a fresh build and returns it only when each step has passed; a throw on
// the way hands out nothing. The running game is only read.
BuildTransferService::BuildData BuildTransferService::ExportCurrentBuild() {
    using namespace build_transfer;
    const SaveManager* saves = SaveManager::TryGetExisting();
    // After a blocked restore the scene may hold just a part of the run, and exporting it would
    // pass that part off as a whole build.
    Require(!saves || !saves->IsGameplayRestoreBlocked(), "恢复未完成或转换失败，不能导出部分构筑。");
    const StorageBoxController* box = StorageBoxController::TryGetExisting();
    // While a conversion is pending, a unit may be neither fully in storage nor fully on the
    // board, and could be counted twice or not at all.
    Require(!box || !box->HasPendingUnitTransitions(), "单位转换尚未提交，不能导出构筑。");

    const WeaponManager* weapons = WeaponManager::TryGetExisting();
    const CoinManager* coins = CoinManager::TryGetExisting();
    BuildData build;
    build.buildFormatVersion = CurrentBuildFormatVersion;
    build.basement = ExportBasement();
    build.attributeSourceFormatVersion = CurrentAttributeSourceFormatVersion;
    // A scene without the weapon or coin manager still exports, with an empty weapon ID and 0
    // coins.
    build.weaponID = weapons ? weapons->CurrentWeaponID() : "";
    build.currentRealCoin = coins ? coins->Coin() : 0;
    build.currentVirtualCoin = VirtualCoinManager::TotalVirtualCoin();
    build.currentEffectiveCoin = VirtualCoinManager::EffectiveCoin();
    ExportSkills(build);
    ExportOwnedTokenTags(build);
    ExportMap(build);
    // Units on the board need a grid to stand on, so they are skipped without one. Storage doesn't
    // depend on it and is exported either way.
    if (GridMapManager::TryGetExisting()) {
        ExportTowers(build);
        ExportGenes(build);
    }
    ExportStorageItems(build);
    return build;
}

}  // namespace game
