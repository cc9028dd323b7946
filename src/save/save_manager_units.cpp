// How one unit gets into a checkpoint, and what it needs when it comes back.

#include "combat/ability_system/values/system_options.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "combat/unit_state/inspection/unit_attribute_inspection.h"
#include "combat/unit_state/persistence/unit_snapshot_codec.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "combat/unit_state/state/unit_state.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/format.h"
#include "engine/base/scope_exit.h"
#include "field/entities/base_register.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_attack_solver_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/skin_selection_owner_applier.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "save/saved_units.h"
#include "skills/skill_manager.h"

namespace game {
namespace {

constexpr std::string_view kPhantomRecycler = "P_PhantomRecycler";

// The world in which a saved unit is looked at has no time.
class CheckpointInspectionClock final : public IGameplayClock {
public:
    double Time() const override { return 0; }
    Task<void> DelayAsync(double, CancellationToken) override {
        ThrowInvalidOperation("只读检查点预览不运行计时任务。");
    }
};

UnitPersistentSnapshot SnapshotOf(const FieldItem& unit, const char* messageWithoutState) {
    if (!unit.UnitState() || !unit.AttributeDefinition()) ThrowInvalidOperation(messageWithoutState);
    return unit.UnitState()->CapturePersistent();
}

UnitPersistentSnapshot CaptureTowerPersistentSnapshot(const TowerBase& tower) {
    return SnapshotOf(tower, "塔缺少统一属性定义或持久状态。");
}

bool IsPhantomRecycler(std::string_view id) {
    return id == kPhantomRecycler;
}

// A gene on the field is never saved from the inputs that it was made of.
StoredUnitPersistenceSaveData CaptureStoredGene(GeneBase& gene) {
    return {gene.Persistence()->EntityID(),
            SnapshotOf(gene, "场上因子缺少正式逻辑状态，不能回退到创建输入。")};
}

GridUnit& InitializedGridUnit(const Component& host) {
    GridUnit& unit = host.Get<GridUnit>();
    if (!unit.CellsGroup()) unit.Init();
    return unit;
}

std::int32_t TurnsOf(const GridUnit* unit) {
    return unit && unit->CellsGroup() ? unit->GetRotationTimes() : 0;
}

}  // namespace

// ---- capturing

std::string SaveManager::GetSnapshotCoatingId(const UnitPersistentSnapshot& snapshot) {
    if (snapshot.Metadata && snapshot.Metadata->Attachments)
        for (const auto& attachment : *snapshot.Metadata->Attachments)
            if (attachment && attachment->Slot == UnitAttachmentSlot::Coating) return attachment->ContentId;
    return {};
}

Vector2Int SaveManager::GetGridUnitSaveGridPos(const GridUnit& unit) {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    const Vector2 corner = unit.CellsGroup() ? unit.CellsGroup()->BottomLeftOffset() : Vector2();
    return grid ? grid->WorldPosToGridPos(unit.Transform().Position().XY() + corner) : Vector2Int();
}

BasementSaveData SaveManager::CaptureBasementState(TowerBase& base) {
    const auto* look = base.TryGet<SkinSelectionOwnerApplier>();
    const std::string skinId = look ? look->AppliedSkinId() : "";
    if (skinId.empty()) ThrowInvalidOperation("基地尚未应用龙皮肤，不能导出完整状态。");
    BaseRegister::ValidateSkin(base.ContentId(), skinId);
    const GridUnit& unit = InitializedGridUnit(base);
    return {GetGridUnitSaveGridPos(unit), TurnsOf(&unit), base.Persistence()->EntityID(), skinId,
            CaptureTowerPersistentSnapshot(base)};
}

TowerSaveData SaveManager::CaptureTower(TowerBase& tower) {
    const GridUnit& unit = InitializedGridUnit(tower);
    const bool isHeld = SurvivorWeaponSlot::IsHeld(&tower.Object());
    return {.id = tower.ContentId(),
            .gridPos = GetGridUnitSaveGridPos(unit),
            .rotateTimes = isHeld ? 0 : TurnsOf(&unit),
            .entityID = tower.Persistence()->EntityID(),
            .hasReward = true,
            .reward = tower.Reward(),
            .heldByPrincess = isHeld,
            .persistentSnapshot = CaptureTowerPersistentSnapshot(tower)};
}

GeneSaveData SaveManager::CaptureGene(GeneBase& gene) {
    const GridUnit& unit = InitializedGridUnit(gene);
    return {.id = gene.ContentId(),
            .gridPos = GetGridUnitSaveGridPos(unit),
            .rotateTimes = TurnsOf(&unit),
            .genePersistence = CaptureStoredGene(gene),
            .hasReward = true,
            .reward = gene.Reward()};
}

StorageItemSaveData SaveManager::CaptureStoredItem(const StorageBoxItem& item) {
    std::optional<UnitPersistentSnapshot> snapshot = item.PersistentSnapshot();
    if (!snapshot) ThrowInvalidOperation("仓库单位 " + item.ID() + " 缺少统一持久快照。");
    StorageItemSaveData record{.id = item.ID(),
                               .rotateTimes = TurnsOf(item.GridUnit()),
                               .hasReward = true,
                               .reward = item.Reward(),
                               .wasWarpPortalDestroyed = item.WasWarpPortalDestroyed(),
                               .warpPortalRepairCost = item.WarpPortalRepairCost(),
                               .warpPortalRepairHp = item.WarpPortalRepairHp(),
                               // In the hand it lies nowhere.
                               .hasPlace = !item.GridUnit()->isPicked,
                               .place = item.Transform().LocalPosition().XY(),
                               .angle = item.Transform().LocalAngle()};
    (IsTowerUnitId(record.id) ? record.towerPersistence : record.genePersistence) = {item.entityID,
                                                                                     *std::move(snapshot)};
    return record;
}

void SaveManager::PersistPhantomRecyclerStateToAutoSave(GeneBase* gene, std::int32_t attackGrowthBonus) {
    if (!gene || !IsPhantomRecycler(gene->ContentId()) || !currentRun_ || isReloadingScene_ ||
        currentRun_->AttributeSourceFormatVersion() != CurrentRunAttributeSourceFormatVersion ||
        !currentRun_->Genes())
        return;
    std::vector<GeneSaveData> genes = *currentRun_->Genes();
    const std::string unitId = gene->Persistence()->LogicalId().ToString();
    for (GeneSaveData& record : genes) {
        UnitPersistentSnapshot& snapshot = record.genePersistence.persistentSnapshot;
        if (!IsPhantomRecycler(record.id) || snapshot.UnitId != unitId) continue;
        snapshot.Metadata = UnitSnapshotCodec::EncodeMetadata(
            UnitSnapshotCodec::ValidatePersistent(&snapshot)->WithMechanismValue(
                {UnitState::PhantomRecyclerAttackGrowthBonusKey,
                 std::int64_t{std::max(0, attackGrowthBonus)}}));
        currentRun_->SetGenes(std::move(genes));
        SaveAutoSave(false);
        return;
    }
}

// ---- restoring

void SaveManager::RestorePersistentInputs(UnitPersistenceBinding* binding,
                                          const UnitPersistentSnapshot& snapshot, std::int32_t entityId) {
    if (!binding || !snapshot.Metadata) ThrowInvalidOperation("单位持久快照缺失。");
    binding->RestorePersistentSnapshot(snapshot);
    if (entityId > 0) binding->SetEntityID(entityId);
}

std::shared_ptr<UnitPersistenceBinding> SaveManager::RestoreStoredItemBinding(
    const StorageItemSaveData& record) {
    const StoredUnitPersistenceSaveData& state =
        IsTowerUnitId(record.id) ? record.towerPersistence : record.genePersistence;
    auto binding = StorageBoxController::CreatePersistenceBinding(record.id);
    if (!binding || !state.IsPresent())
        ThrowInvalidOperation("单位 " + record.id + " 的内容或持久快照缺失。");
    if (!state.persistentSnapshot.Metadata)
        ThrowInvalidOperation("单位 " + record.id + " 的统一持久快照缺失。");
    RestorePersistentInputs(binding.get(), state.persistentSnapshot, state.entityID);
    return binding;
}

void SaveManager::RestoreGridPlacement(GridUnit* unit, Vector2Int gridPos, std::int32_t rotateTimes) {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    if (!unit || !grid) ThrowInvalidOperation("恢复单位缺少格子宿主或地图。");
    unit->Init();
    GridCellsGroup* cells = unit->CellsGroup();
    if (rotateTimes < 0 || rotateTimes > 3 || !cells) ThrowInvalidOperation("恢复单位的格子形状或旋转无效。");
    const GridTile* anchor = grid->GetTileByGridPos(gridPos);
    if (!anchor) ThrowInvalidOperation(Format("恢复位置 ({0}, {1}) 不在地图内。", gridPos.x, gridPos.y));
    if (rotateTimes > 0) cells->Rotate90Clockwise(rotateTimes);
    unit->SetPosition(anchor->Transform().Position().XY() - cells->BottomLeftOffset());

    std::vector<GridTile*> footprint;
    for (const Vector2Int cell : cells->GetAllValidGridPos()) {
        const Vector2Int at = grid->WorldPosToGridPos(cells->GridPosToWorldPos(cell));
        GridTile* tile = grid->GetTileByGridPos(at);
        if (!tile || (tile->gridUnit && tile->gridUnit != unit))
            ThrowInvalidOperation(Format("恢复单位的占地 ({0}, {1}) 越界或与其他单位重叠。", at.x, at.y));
        footprint.push_back(tile);
    }
    for (const Ref<GridTile>& tile : grid->gridTiles)
        if (tile->gridUnit == unit) tile->ResetGridUnit();
    for (GridTile* tile : footprint) tile->SetGridUnit(unit);
    unit->SetCollsEnable(true);
}

void SaveManager::RestorePersistentWeight(SceneObject* unit, UnitState* state) {
    if (unit && state) WeightManager::RestorePersistentBonusWeight(unit, state);
}

void SaveManager::RestoreCoating(EntityWithData* host, GridUnit* unit, const std::string& coatingId) {
    if (coatingId.empty()) return;
    GameplayCoatingService* coatings = host ? host->Coatings() : nullptr;
    if (!coatings) ThrowInvalidOperation("恢复涂层缺少所属会话服务。");
    if (!coatings->ApplyCoating(unit, coatingId, true).Success &&
        coatings->GetExistingCoatingID(&host->Object()) != coatingId)
        ThrowInvalidOperation("涂层 " + coatingId + " 恢复失败。");
}

void SaveManager::RestoreUnitResources(EntityWithData& host, const UnitPersistentSnapshot& snapshot) {
    host.UnitState()->RestoreResourceSnapshot(snapshot);
    if (ManaResourceService* mana = host.ManaResources()) mana->SynchronizeRestored(&host.Object());
    if (FieldItem* item = host.TryGet<FieldItem>()) item->RefreshDamageMask();
    TowerBase* tower = host.TryGet<TowerBase>();
    if (!tower) return;
    tower->RefreshAttackSolverRuntimeState();
    // Armor that comes back is no change that anybody hears of, and some guns go by it.
    if (auto* mechanics = tower->TowerMechanics(); mechanics && snapshot.Armor > 0)
        mechanics->NotifyTowerRestored(tower);
}

void SaveManager::RefreshTowerAttackRange(TowerBase& tower) {
    if (auto* solver = tower.Object().TryGetBelow<TowerAttackSolverBase>())
        solver->RefreshAttackRange(tower.ReadPropertyValue(EUnitProperty::AttackRange));
}

void SaveManager::NotifyRuntimeUnitRestored(SceneObject* object, bool notifyNewMechanics) {
    const Ref<EntityWithData> unit = object ? object->TryGet<EntityWithData>() : nullptr;
    if (!unit || !unit->CombatEntity().IsValid()) return;
    // Each service may end the unit, or load it anew.
    const auto isSame = [&, entity = unit->CombatEntity()] { return unit && unit->CombatEntity() == entity; };
    const std::shared_ptr<const CombatHostServices> services = unit->Services();
    if (GeneBase* gene = unit->TryGet<GeneBase>()) {
        services->ManaRuntime()->ManaGenes()->NotifyManaGeneRestored(gene);
        if (isSame()) services->SheepRuntime()->LanolinVial()->NotifyGeneRestored(gene);
    } else if (TowerBase* tower = unit->TryGet<TowerBase>(); tower && notifyNewMechanics) {
        services->TowerMechanics()->NotifyTowerRestored(tower);
        if (isSame()) services->ManaRuntime()->NotifyManaTowerRestored(tower);
    }
    if (FieldItem* item = isSame() ? unit->TryGet<FieldItem>() : nullptr)
        services->DamageLifecycle()->NotifyUnitRestored(*item);
    if (SkillManager* skills = SkillManager::TryGetExisting();
        skills && isSame() && unit->TryGet<FieldItem>())
        skills->NotifyRuntimeUnitRestored(unit.Get());
}

// ---- looking at a checkpoint

std::vector<UnitPersistentSnapshot> SaveManager::CaptureCheckpointUnitInputs(
    const RunCheckpointData& checkpoint) {
    if (checkpoint.AttributeSourceFormatVersion() != CurrentRunAttributeSourceFormatVersion ||
        checkpoint.CheckpointRevision() <= 0)
        ThrowInvalidOperation("没有当前格式的已提交检查点。");
    if (!checkpoint.Basement() || !checkpoint.Towers() || !checkpoint.Genes() || !checkpoint.StorageItems())
        ThrowInvalidOperation("检查点缺少完整单位集合。");
    std::vector<UnitPersistentSnapshot> units{checkpoint.Basement()->persistentSnapshot};
    for (const TowerSaveData& tower : *checkpoint.Towers()) units.push_back(tower.persistentSnapshot);
    for (const GeneSaveData& gene : *checkpoint.Genes())
        units.push_back(gene.genePersistence.persistentSnapshot);
    for (const StorageItemSaveData& item : *checkpoint.StorageItems())
        units.push_back(
            (IsTowerUnitId(item.id) ? item.towerPersistence : item.genePersistence).persistentSnapshot);
    return units;
}

std::string SaveManager::DescribeCheckpointInputs(const RunCheckpointData& checkpoint) {
    if (!checkpoint.Skills()) ThrowInvalidOperation("检查点缺少技能输入。");
    std::string text = Format("检查点 {0}；回合 {1}；金币 {2}\n技能：", checkpoint.CheckpointRevision(),
                              checkpoint.Round(), checkpoint.Coin());
    for (const StringIntPair& skill : *checkpoint.Skills())
        text += Format("{0} × {1}；", skill.key, skill.value);
    return text;
}

UnitAttributeInspection SaveManager::InspectCheckpointUnit(UnitPersistentSnapshot snapshot) {
    const GameplayUnitDefinitionPtr definition =
        UnitDefinitionFactory::Create(std::string_view(snapshot.DefinitionId));
    UnitDefinitionFactory::ValidateSnapshot(snapshot, definition);
    const auto catalogs = std::make_shared<GameplayCatalogSet>();
    const auto schema = std::make_shared<const CombatAttributeSchema>(catalogs);
    catalogs->Seal();
    const auto services = std::make_shared<GameplayServiceSet>();
    services->clock = std::make_shared<CheckpointInspectionClock>();
    const auto world =
        GameplayAbilitySystemWorld::Create(catalogs, services, std::make_shared<GameplaySystemOptions>());
    const ScopeExit dispose([&] { world->Dispose(); });
    return UnitState::InspectPersistent(*world, schema, definition, snapshot);
}

}  // namespace game
