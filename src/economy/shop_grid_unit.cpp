#include "economy/shop_grid_unit.h"

#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/item_record.h"
#include "economy/shop_controller.h"
#include "economy/shop_goods.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/unit_moves.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/links/link_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"

namespace game {

REGISTER_TYPE(ShopGridUnit).Base<GridUnit>();

// What a purchase must remember of its offer, which is gone before the purchase is over.
struct ShopPurchase {
    Ref<ShopSlot> slot;
    std::string contentId, unitId, transactionId;
    std::int32_t price = 0;
    std::int32_t coinsBefore = 0;

    void Pay() const {
        CoinManager::Instance()->ConsumeCoinWithTelemetry(price, "shop_purchase", transactionId, true);
    }
    void Refund() const { CoinManager::Instance()->SetCoin(coinsBefore); }
};

ShopItem& ShopGridUnit::Item() const {
    return Get<ShopItem>();
}

std::string ShopGridUnit::ID() const {
    return GetEntityID().value_or("");
}

std::optional<std::string> ShopGridUnit::GetEntityID() const {
    const auto* item = TryGet<ShopItem>();
    return item ? std::optional(item->ID()) : std::nullopt;
}

bool ShopGridUnit::IsObstacleCleaner() const {
    return ID() == GameBlackBoard::OBSTACLE_CLEANER_ID;
}

void ShopGridUnit::Init() {
    GridUnit::Init();
    if (IsObstacleCleaner()) unitTypeProp = GridUnitType::Prop;
}

void ShopGridUnit::InitData(const Ref<Sprite>& sprite, GridCellsShape shape) {
    unitTypeProp = StorageBoxController::IsTowerUnitId(ID()) ? GridUnitType::Tower : GridUnitType::Prop;
    unit_moves::ShowFace(*this, sprite, shape);
}

void ShopGridUnit::OnCellsRotate() {
    GridUnit::OnCellsRotate();
    UnitDamageMaskUtility::DisableDamageMask(SR());
}

bool ShopGridUnit::IsCurrentItemUnlocked() const {
    if (!ItemRecord::HasUnlockCost(ID())) return true;
    const auto* inputs = SaveManager::ActiveProgressInputs();
    return inputs && ListHolds(inputs->UnlockedItems(), ID());
}

bool ShopGridUnit::IsAffordable() const {
    const CoinManager* coins = CoinManager::TryGetExisting();
    return coins && coins->CanPay(Item().Cost());
}

bool ShopGridUnit::CollectPrice() const {
    CoinManager* coins = CoinManager::TryGetExisting();
    return coins && coins->CollectFor(Item().Cost());
}

void ShopGridUnit::OnOverlayMouseUp() {
    // A click lifts what stands on the board or lies in the tray. Who tries it here learns how to buy; a tap
    // only reads.
    const bool isMereClick =
        _pressing && !_dragPicked && !_touchPress && !IsPressDragged() && unit_moves::IsShopPhase();
    GridUnit::OnOverlayMouseUp();
    if (!isMereClick) return;
    if (!CanBeBought()) return Pick();
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowItemActionFailure(Transform().Position(), "OfferIsDragged");
}

void ShopGridUnit::Pick() {
    auto* hand = GridUnitPlaceHolder::TryGetExisting();
    if (!unit_moves::IsShopPhase() || !hand || hand->HasSelectedUnit()) return;
    if (!CanBeBought()) {
        if (ShopSlot* slot = Item().Slot()) slot->PlayShakeEffect();
        return;
    }
    isPicked = true;
    SetCollsEnable(false);
    if (SR()) SR()->SetColor({0.5f, 0.5f, 0.5f, 1});
    hand->OnPick(this);
}

void ShopGridUnit::Place() {
    if (!unit_moves::IsShopPhase() || !isPicked) return;
    isPicked = false;
    SetCollsEnable(true);
    if (SR()) SR()->SetColor(Color::White());
    GridUnitPlaceHolder::Instance()->OnPlace(this);
}

void ShopGridUnit::OnPlaceCallback(const PlaceContext& context) {
    // The storage box has bought what was dropped on it by now.
    if (!context.isSuccess || context.unit != this || context.result == PlaceResult::Store) return;
    if (context.result == PlaceResult::Coating) {
        const auto transition = StorageBoxController::Instance()->BeginUnitTransition();
        CombatCleanupBatch batch;
        CompleteConsumablePurchase(batch);
    } else if (IsObstacleCleaner()) {
        HandleObstacleCleanerPlacement();
    } else {
        HandleNormalPlacement();
    }
}

ShopPurchase ShopGridUnit::DescribePurchase() const {
    const UnitPersistenceBinding* identity = Item().Persistence();
    return {.slot = Item().Slot(),
            .contentId = ID(),
            .unitId = GameTelemetry::Enabled() && identity ? identity->LogicalId().ToString() : "",
            .transactionId = GameTelemetry::NewTransactionId(),
            .price = Item().Cost(),
            .coinsBefore = CoinManager::Instance()->Coin()};
}

void ShopGridUnit::NotifyPurchased(ShopSlot* purchasedSlot) {
    if (auto* shop = ShopController::TryGetExisting()) shop->NotifyShopItemPurchased(purchasedSlot);
}

void ShopGridUnit::FinishPurchase(CombatCleanupBatch& batch, const ShopPurchase& purchase,
                                  std::string_view destination) {
    if (purchase.slot) batch.Run([&] { purchase.slot->ClearPurchasedItem(); });
    batch.Run([&] { Destroy(); });
    batch.Run([&] { NotifyPurchased(purchase.slot.Get()); });
    if (unit_moves::RejectIfFailed(batch)) return;
    GameTelemetry::Purchase({.slot = purchase.slot.Get(),
                             .contentId = purchase.contentId,
                             .unitId = purchase.unitId,
                             .price = purchase.price,
                             .destination = destination,
                             .transactionId = purchase.transactionId});
}

GridUnit* ShopGridUnit::HandleNormalPlacement(SurvivorWeaponSlot* weaponSlot) {
    if (!CollectPrice() || (weaponSlot && !weaponSlot->CanEquip(ID()))) return nullptr;
    auto transition = StorageBoxController::Instance()->BeginUnitTransition();
    const ShopPurchase purchase = DescribePurchase();
    ShopGoods::MarkAsBought(*Item().Persistence());

    Ref<EntityWithData> prepared;
    const auto takeOverIdentity = [&](EntityWithData* entity) {
        prepared = entity;
        const UnitPersistenceBinding* offered = Item().Persistence();
        if (auto* binding = unit_moves::BindingOf(entity); binding && offered)
            binding->RestorePersistentIdentity(offered->LogicalId(), offered->PersistenceMetadata());
    };
    GridUnit* bought = nullptr;
    bool hasPaymentStarted = false;
    try {
        bought = GridUnitManager::Instance()->SpawnUnit(&Transform(), ID(), takeOverIdentity, !weaponSlot);
        if (!bought) ThrowInvalidOperation("购买单位生成失败。");
        if (weaponSlot) weaponSlot->Attach(bought->TryGet<TowerBase>());
        LinkManager::UpdateBoardLinks();
        if (auto* combinable = bought->TryGet<CombinableUnit>()) combinable->Init();
        hasPaymentStarted = true;
        purchase.Pay();
        if (LinkManager* links = LinkManager::TryGetExisting()) links->UpdateWaitingStatTexts();
    } catch (...) {
        CombatCleanupBatch rollback;
        unit_moves::DiscardPreparedHost(rollback, prepared.Get());
        if (hasPaymentStarted) rollback.Run([&] { purchase.Refund(); });
        rollback.Run(LinkManager::UpdateBoardLinks);
        unit_moves::RejectIfFailed(rollback);
        if (hasPaymentStarted) unit_moves::Reject(std::current_exception());
        throw;
    }

    CombatCleanupBatch batch;
    batch.Run([&] { unit_moves::HandOverHover(*this, *bought, weaponSlot != nullptr); });
    FinishPurchase(batch, purchase, weaponSlot ? "princess" : "field");
    transition.Dispose();
    SpawnManager::Instance()->PublishPreparedSpawn(prepared.Get());
    return bought;
}

StorageBoxItem* ShopGridUnit::PurchaseToStorage(StorageBoxController* storage) {
    if (!CollectPrice()) return nullptr;
    const auto transition = storage->BeginUnitTransition();
    ShopGoods::MarkAsBought(*Item().Persistence());
    StorageBoxItem* stored = storage->Store(ID(), Item().Persistence(), GetRotationTimes(), false);
    if (!stored) return nullptr;

    const ShopPurchase purchase = DescribePurchase();
    try {
        purchase.Pay();
    } catch (...) {
        CombatCleanupBatch rollback;
        rollback.Run([&] { stored->GridUnit()->Destroy(); });
        rollback.Run([&] { purchase.Refund(); });
        unit_moves::LogIfFailed(rollback);
        unit_moves::Reject(std::current_exception());
        throw;
    }
    CombatCleanupBatch batch;
    FinishPurchase(batch, purchase, "storage");
    return stored;
}

void ShopGridUnit::CompleteConsumablePurchase(CombatCleanupBatch& batch) {
    CollectPrice();
    const ShopPurchase purchase = DescribePurchase();
    batch.Run([&] { purchase.Pay(); });
    FinishPurchase(batch, purchase, "consumable");
}

void ShopGridUnit::HandleObstacleCleanerPlacement() {
    const auto transition = StorageBoxController::Instance()->BeginUnitTransition();
    CombatCleanupBatch batch;
    unit_moves::ClearObstaclesUnder(batch, *this);
    CompleteConsumablePurchase(batch);
}

}  // namespace game
