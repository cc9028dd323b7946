#include "economy/storage_box_grid_unit.h"

#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "economy/unit_moves.h"
#include "engine/bodies/body.h"
#include "engine/bodies/collider.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/genes/mana_resource_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "skills/night_market_piggy_growth.h"

namespace game {

REGISTER_TYPE(StorageBoxGridUnit).Base<GridUnit>().Field("hull", &StorageBoxGridUnit::hull);

namespace {

constexpr std::string_view kPiggyBankId = "P_PiggyBank";

bool HasMatchingBinding(const StorageBoxItem& item) {
    if (StorageBoxController::IsTowerUnitId(item.ID()))
        return dynamic_cast<const TowerPersistenceBinding*>(item.Persistence()) != nullptr;
    return StorageBoxController::IsGeneUnitId(item.ID()) &&
           dynamic_cast<const GenePersistenceBinding*>(item.Persistence()) != nullptr;
}

// Weight and coating come before the links, which read both.
void RestoreAttachments(EntityWithData& host, GridUnit& unit, const StorageBoxItem& item) {
    SaveManager::RestorePersistentWeight(&host.Object(), host.UnitState());
    if (auto* links = LinkManager::TryGetExisting()) links->CapturePlacedUnitWeightBaseline(&host.Object());
    SaveManager::RestoreCoating(&host, &unit, item.CoatingID());
    LinkManager::UpdateBoardLinks();
    SaveManager::NotifyRuntimeUnitRestored(&host.Object(), true);
}

// Only now that its coating and links are back does the unit know its maximum health.
void RestoreResources(EntityWithData& host, const StorageBoxItem& item,
                      const UnitPersistentSnapshot& snapshot) {
    UnitState& state = *host.UnitState();
    state.RestoreResourceSnapshot(snapshot);
    std::int64_t health = state.ReadHealth();
    if (const std::int64_t beyond = state.GetPersistentMechanismInteger(unit_moves::kHealthBeyondTray)) {
        health = std::min(state.ReadMaximumHealth(), health + beyond);
        state.SetMechanismValue(unit_moves::kHealthBeyondTray, 0);
    }
    if (item.WasWarpPortalDestroyed())
        health += std::min<std::int64_t>(state.ReadMaximumHealth() - health, item.WarpPortalRepairHp());
    state.SetResources(health, snapshot.Armor, snapshot.Mana,
                       unit_moves::ResourceReason(state, "Storage.Placement", "RestoreResources"));
    if (auto* mana = host.ManaResources()) mana->SynchronizeRestored(&host.Object());
}

void RefreshPlacedHost(EntityWithData& host, const StorageBoxItem& item) {
    const float reward = item.WasWarpPortalDestroyed() ? 0 : item.Reward();
    if (auto* tower = dynamic_cast<TowerBase*>(&host)) {
        tower->RefreshDamageMask();
        tower->RefreshAttackSolverRuntimeState();
        tower->SetReward(reward);
        // Armor that comes back is no change that anybody hears of, and some guns go by it.
        if (auto* mechanics = tower->TowerMechanics(); mechanics && tower->Armor() > 0)
            mechanics->NotifyTowerRestored(tower);
    } else if (auto* gene = dynamic_cast<GeneBase*>(&host)) {
        gene->RefreshDamageMask();
        gene->SetReward(reward);
        if (auto* growth = item.ID() == kPiggyBankId ? NightMarketPiggyGrowth::EnsureFor(gene) : nullptr)
            growth->ResumeGrowthOnField();
    }
    if (auto* combinable = host.TryGet<CombinableUnit>()) combinable->Init();
}

}  // namespace

StorageBoxItem& StorageBoxGridUnit::Item() const {
    return Get<StorageBoxItem>();
}

std::string StorageBoxGridUnit::ID() const {
    return GetEntityID().value_or("");
}

std::optional<std::string> StorageBoxGridUnit::GetEntityID() const {
    const auto* item = TryGet<StorageBoxItem>();
    return item ? std::optional(item->ID()) : std::nullopt;
}

bool StorageBoxGridUnit::IsObstacleCleaner() const {
    return ID() == GameBlackBoard::OBSTACLE_CLEANER_ID;
}

void StorageBoxGridUnit::InitData(const Ref<Sprite>& sprite, GridCellsShape shape) {
    unitTypeProp = StorageBoxController::IsTowerUnitId(ID()) ? GridUnitType::Tower : GridUnitType::Prop;
    unit_moves::ShowFace(*this, sprite, shape);
    BuildHull();
}

void StorageBoxGridUnit::BuildHull() {
    // A token's picture is a little smaller than its cells.
    constexpr float kSolidShare = 0.94f;
    if (!hull || !CellsGroup()) return;
    for (BoxCollider* old : hull->GetAll<BoxCollider>()) World().DestroyNow(*old);
    for (const Vector2Int cell : CellsGroup()->GetAllValidGridPos())
        hull->Add<BoxCollider>([&](BoxCollider& box) {
            box.SetOffset((CellsGroup()->BottomLeftOffset() + cell.ToFloat()) * kSolidShare);
            box.SetSize(Vector2::One() * kSolidShare);
            box.SetBounciness(0.15f);
            box.contactLayers = LayerMask{Layers::kStorageBoxItem};
        });
}

void StorageBoxGridUnit::OnCellsRotate() {
    GridUnit::OnCellsRotate();
    UnitDamageMaskUtility::DisableDamageMask(SR());
}

void StorageBoxGridUnit::SetRigidbodyEnable(bool isDynamic) {
    if (auto* body = TryGet<Body>()) body->kind = isDynamic ? BodyKind::Dynamic : BodyKind::Static;
}

void StorageBoxGridUnit::SetShown(bool isShown) {
    if (SR()) SR()->SetEnabled(isShown);
    if (SpriteRenderer* cells = CellsGroup()->SR())
        cells->SetEnabled(isShown && !CellsGroup()->hideCellVisuals);
    if (const Ref<SceneObject>& badge = Item().repairBadge)
        badge->SetActive(isShown && Item().WasWarpPortalDestroyed());
}

void StorageBoxGridUnit::SetInTray(bool isInTray) {
    SetCollsEnable(isInTray);
    Item().SetSelectionColliderEnabled(isInTray);
    SetRigidbodyEnable(isInTray);
    if (hull) hull->SetActive(isInTray);
    SetShown(isInTray);
}

void StorageBoxGridUnit::BeginPick(bool clickFollowMode) {
    const bool isFixedKind = UnitType() == GridUnitType::Basement ||
                             UnitType() == GridUnitType::UnlockChunk || UnitType() == GridUnitType::Obstacle;
    auto* hand = GridUnitPlaceHolder::TryGetExisting();
    if (Item().IsCombinationInteractionLocked() || isFixedKind || !unit_moves::IsShopPhase()) return;
    if (!hand || hand->HasSelectedUnit()) return;
    isPicked = true;
    isClickFollowMode = clickFollowMode;
    // The release of the click that picks it must not drop it again.
    if (clickFollowMode) _clickPickEnterFrame = Clock().Frame();
    ClampRotation();
    if (RotationLockedGridUnitHelper::IsRotationLockedUnitId(ID())) {
        Item().ResetVelocity();
        Transform().SetAngle(0);
        CellsGroup()->ClearRotation();
    }
    SetInTray(false);
    hand->OnPick(this);
}

void StorageBoxGridUnit::Place() {
    if (!unit_moves::IsShopPhase() || !isPicked) return;
    isPicked = isClickFollowMode = false;
    SetInTray(true);
    GridUnitPlaceHolder::Instance()->OnPlace(this);
}

void StorageBoxGridUnit::OnPlaceCallback(const PlaceContext& context) {
    if (context.unit != this) return;
    if (!context.isSuccess) {
        StorageBoxController::Instance()->SetStorageBoxOnMousePoint(this);
        Item().ResetVelocity();
        CellsGroup()->Rotate90Clockwise(context.rotateTimes);
    } else if (context.result == PlaceResult::Coating) {
        Destroy();
    } else if (context.result != PlaceResult::Sell) {
        if (IsObstacleCleaner())
            HandleObstacleCleanerPlacement();
        else
            PlaceOnField();
    }
}

void StorageBoxGridUnit::HandleObstacleCleanerPlacement() {
    CombatCleanupBatch batch;
    unit_moves::ClearObstaclesUnder(batch, *this);
    batch.Run([&] { Destroy(); });
    batch.ThrowIfFailed();
}

void StorageBoxGridUnit::Destroy() {
    CombatCleanupBatch batch;
    auto* item = TryGet<StorageBoxItem>();
    if (auto* slot = Object().TryGetAbove<StorageBoxSlot>())
        batch.Run([&] { slot->RemoveGridUnitByItem(item); });
    batch.Run([&] { Object().SetParent(nullptr); });
    if (item) batch.Run([&] { item->ReleaseStorageOwnership(); });
    batch.Run([&] { GridUnit::Destroy(); });
    batch.ThrowIfFailed();
}

bool StorageBoxGridUnit::RequiresWarpPortalRepair() const {
    const auto* item = TryGet<StorageBoxItem>();
    return item && item->WasWarpPortalDestroyed();
}

bool StorageBoxGridUnit::CanAffordWarpPortalRepair() const {
    const CoinManager* coins = CoinManager::TryGetExisting();
    return !RequiresWarpPortalRepair() || (coins && coins->CanPay(Item().WarpPortalRepairCost()));
}

bool StorageBoxGridUnit::CollectRepair() const {
    CoinManager* coins = CoinManager::TryGetExisting();
    return !RequiresWarpPortalRepair() || (coins && coins->CollectFor(Item().WarpPortalRepairCost()));
}

void StorageBoxGridUnit::ShowWarpPortalRepairFailureNotice() {
    auto* texts = FloatingTextManager::TryGetExisting();
    if (texts && !CanAffordWarpPortalRepair())
        texts->ShowItemActionFailure(Transform().Position(), "WarpPortalRepairInsufficientCoins");
}

GridUnit* StorageBoxGridUnit::PlaceOnField(SurvivorWeaponSlot* weaponSlot) {
    if (weaponSlot && !weaponSlot->CanEquip(ID())) return nullptr;
    auto transition = Item().BeginTransition();
    if (!HasMatchingBinding(Item())) ThrowInvalidOperation("储物箱单位" + ID() + "缺少匹配的持久状态。");
    if (!CollectRepair()) return nullptr;

    GridUnit* placed = nullptr;
    unit_moves::WithoutAuxiliaryTexts([&] {
        placed = CommitPlacement(weaponSlot);
        CombatCleanupBatch cleanup;
        cleanup.Run([&] { unit_moves::HandOverHover(*this, *placed, weaponSlot != nullptr); });
        cleanup.Run([&] { Destroy(); });
        unit_moves::RejectIfFailed(cleanup);
        transition.Dispose();

        CombatCleanupBatch announcement;
        announcement.Run(
            [&] { SpawnManager::Instance()->PublishPreparedSpawn(placed->TryGet<EntityWithData>()); });
        unit_moves::LogIfFailed(announcement);
    });
    return placed;
}

// Spawns the field unit and hands the identity over to it. After a failure the item is as it was.
GridUnit* StorageBoxGridUnit::CommitPlacement(SurvivorWeaponSlot* weaponSlot) {
    StorageBoxItem& item = Item();
    const auto snapshot = item.PersistentSnapshot();
    CoinManager* coins = CoinManager::TryGetExisting();
    const std::int32_t coinsBefore = coins ? coins->Coin() : 0;
    bool isRepairCharged = false;

    Ref<EntityWithData> host;
    const auto installSnapshot = [&](EntityWithData* entity) {
        host = entity;
        UnitPersistenceBinding* binding = unit_moves::BindingOf(entity);
        if (!binding) ThrowInvalidOperation(ID() + "不支持储物箱单位状态恢复。");
        if (!snapshot) ThrowInvalidOperation("储物箱单位缺少持久快照。");
        binding->RestorePersistentSnapshot(*snapshot);
        binding->SetEntityID(item.entityID);
    };
    try {
        GridUnit* unit =
            GridUnitManager::Instance()->SpawnUnit(&Transform(), ID(), installSnapshot, !weaponSlot);
        if (!unit) ThrowInvalidOperation(ID() + "场上宿主生成失败。");
        if (weaponSlot) weaponSlot->Attach(unit->TryGet<TowerBase>());
        RestoreAttachments(*host, *unit, item);
        RestoreResources(*host, item, *snapshot);
        RefreshPlacedHost(*host, item);
        if (item.WasWarpPortalDestroyed()) {
            if (!CollectRepair()) ThrowInvalidOperation("放置提交前修理金币已不足。");
            isRepairCharged = true;
            coins->ConsumeCoin(item.WarpPortalRepairCost());
        }
        item.CommitPlacement(host->BoundUnitState());
        return unit;
    } catch (...) {
        CombatCleanupBatch rollback;
        unit_moves::DiscardPreparedHost(rollback, host.Get());
        if (isRepairCharged) rollback.Run([&] { coins->SetCoin(coinsBefore); });
        rollback.Run(LinkManager::UpdateBoardLinks);
        unit_moves::RejectIfFailed(rollback);
        if (isRepairCharged) unit_moves::Reject(std::current_exception());
        throw;
    }
}

}  // namespace game
