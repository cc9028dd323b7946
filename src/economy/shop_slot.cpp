#include "economy/shop_slot.h"

#include "catalog/black_board/game_black_board.h"
#include "core/hooks/game_telemetry.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/item_record.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/storage_box_controller.h"
#include "economy/unit_moves.h"
#include "engine/audio/sound_system.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/grid_cells_group.h"

namespace game {

Event<ShopSlot*, bool> ShopSlot::OnPlayerLockStateChanged;

REGISTER_TYPE(ShopItem);
REGISTER_TYPE(ShopSlot)
    .Field("body", &ShopSlot::body)
    .Field("costButton", &ShopSlot::costButton)
    .Field("costLabel", &ShopSlot::costLabel)
    .Field("coin", &ShopSlot::coin)
    .Field("lockMark", &ShopSlot::lockMark)
    .Field("discountMark", &ShopSlot::discountMark)
    .Field("discountLabel", &ShopSlot::discountLabel)
    .Field("tutorialMark", &ShopSlot::tutorialMark)
    .Operation("SwitchLockState", &ShopSlot::SwitchLockState);

namespace {

// Canvas units for a cell of an offer, and for a whole one: the longest walls are drawn smaller.
constexpr float kOfferScale = 67, kOfferWidth = 212;
constexpr Color kTooDear{227 / 255.0f, 0, 0, 1};
constexpr float kTooDearCoinAlpha = 0.3f;

// One after the other, so that a reroll can be followed even where it brings the same again.
void PopUp(engine::Transform& picture, const SceneObject& slot) {
    constexpr float kFirstSize = 0.35f;
    constexpr double kSeconds = 0.22, kNextSlotSeconds = 0.03;
    KillTweens(picture);
    picture.SetLocalScale(Vector3::One() * kFirstSize);
    ScaleTo(picture, 1, kSeconds)
        .SetDelay(kNextSlotSeconds * slot.SiblingIndex())
        .SetEase(Ease::OutBack)
        .SetUnscaled();
}

REGISTER_HOOK(ProcessStage::Reset, "ShopSlot", [] { ShopSlot::OnPlayerLockStateChanged.Clear(); });

}  // namespace

void ShopItem::Init(const std::string& id) {
    id_ = id;
    const auto record = GameBlackBoard::Instance()->GetEntityData(id);
    if (!record) return GameLog::LogError("无法获取实体数据，ID: " + id);
    if (StorageBoxController::IsTowerUnitId(id))
        InitAsTower(record.As<TowerDataSO>());
    else if (StorageBoxController::IsGeneUnitId(id))
        InitAsGene(record.As<GeneDataSO>());
    else
        GameLog::LogWarning("未知的ID类型: " + id);
    persistence_ = StorageBoxController::CreatePersistenceBinding(id);

    auto* combinable = TryGet<ShopCombinableUnit>();
    if (!combinable) return GameLog::LogWarning("ShopCombinableUnit组件不存在");
    combinable->SetID(id);
    combinable->Init();
}

void ShopItem::InitAsTower(const TowerDataSO* record) {
    if (!record) return GameLog::LogError("无法初始化塔，TowerDataSO为空，ID: " + id_);
    cost_ = record->BuyCost;
    if (ShopGridUnit* unit = GridUnit()) unit->InitData(record->Sprite, record->Shape);
}

void ShopItem::InitAsGene(const GeneDataSO* record) {
    if (!record) return GameLog::LogError("无法初始化基因，GeneDataSO为空，ID: " + id_);
    cost_ = record->BuyCost;
    if (ShopGridUnit* unit = GridUnit()) unit->InitData(record->Sprite, record->Shape);
}

void ShopItem::SetCost(std::int32_t cost) {
    const auto record = ItemRecord::TryFind(id_);
    cost_ = std::max(cost, record ? record->sellCost + 1 : 0);
}

void ShopItem::SetShopSlot(ShopSlot* slot) {
    shopSlot_ = slot;
}

ShopGridUnit* ShopItem::GridUnit() const {
    return TryGet<ShopGridUnit>();
}

void ShopSlot::OnCreate() {
    costLabelComponent_ = Object().TryGetBelow<ShopCostLabel>(true);
    if (costButton) defaultCostButtonScale_ = costButton->Transform().LocalScale();
}

void ShopSlot::OnEnable() {
    CoinManager::OnUpdateCoin.Add(this, &ShopSlot::CheckInteractable);
}

void ShopSlot::OnStart() {
    // The panel is hidden until the first shop, whose offers may be there before this hook.
    if (!shopItem_) ClearPurchasedItem();
}

void ShopSlot::OnDisable() {
    CoinManager::OnUpdateCoin.Remove(this, &ShopSlot::CheckInteractable);
    CompleteShakes();
    SetTutorialCostTagHighlight(false);
}

void ShopSlot::SetShopItem(game::ShopItem* item) {
    shopItem_ = item;
    if (!costButton) return;
    if (auto* button = costButton->TryGet<Button>()) button->SetInteractable(item != nullptr);
    if (auto* tag = costButton->TryGet<CanvasGroup>()) tag->SetAlpha(item ? 1 : 0);
}

void ShopSlot::SetCost(std::int32_t cost) {
    cost_ = cost;
    SetCoinLabel(ToText(cost));
}

void ShopSlot::SetCoinLabel(std::string_view text) {
    if (costLabel) costLabel->SetText(text);
}

void ShopSlot::SetCoin(std::int32_t price) {
    SetCost(price);
    Recolour();
}

void ShopSlot::SetGridUnitByItem(game::ShopItem* item) {
    SetShopItem(item);
    if (costLabelComponent_) costLabelComponent_->HideDiscountTip();
    item->SetShopSlot(this);
    gridUnit_ = item->GridUnit();
    item->Object().SetParent(&Object());
    const GridCellsGroup* cells = gridUnit_ ? gridUnit_->CellsGroup() : nullptr;
    const int width = cells ? std::max(1, cells->Width()) : 1;
    item->Transform().SetLocalScale(Vector3::One() *
                                    std::min(kOfferScale, kOfferWidth / static_cast<float>(width)));
    if (body) item->Transform().SetPosition(body->Transform().Position());
    if (Object().IsActive()) StartRoutine(ShowOfferNextFrame());
    originalCost_ = item->Cost();
    SetCoin(item->Cost());
}

// The slot may not be laid out before the next frame; until then the offer is hidden.
Routine ShopSlot::ShowOfferNextFrame() {
    struct Hidden {
        Ref<SpriteRenderer> renderer;
        ~Hidden() {
            if (renderer) renderer->SetEnabled(true);
        }
    };
    const Hidden hidden{gridUnit_ ? gridUnit_->SR() : nullptr};
    if (hidden.renderer) hidden.renderer->SetEnabled(false);
    co_await NextFrame();
    if (!gridUnit_ || !body) co_return;
    gridUnit_->Transform().SetPosition(body->Transform().Position());
    if (engine::Transform* picture = gridUnit_->bodyHolder.Get()) PopUp(*picture, Transform().Object());
    GameTelemetry::ObserveShopSlot(*this);
}

void ShopSlot::RemoveGridUnit() {
    ShopGridUnit* unit = gridUnit_.Get();
    ClearItem();
    if (unit) unit->Destroy();
}

void ShopSlot::ClearItem() {
    gridUnit_ = nullptr;
    SetShopItem(nullptr);
    cost_ = originalCost_ = 0;
    SetCoinLabel("");
    ResetDiscount();
}

void ShopSlot::ClearPurchasedItem() {
    UnlockItem();
    ClearItem();
}

bool ShopSlot::CanBeLocked() const {
    const auto* shop = ShopController::TryGetExisting();
    return !hasDiscount_ && !(shop && shop->ForceAllDiscounts);
}

void ShopSlot::LockItem() {
    if (!CanBeLocked() || !gridUnit_) return;
    locked_ = true;
    if (lockMark) lockMark->SetActive(true);
}

void ShopSlot::UnlockItem() {
    locked_ = false;
    if (lockMark) lockMark->SetActive(false);
}

void ShopSlot::SwitchLockState() {
    // This click puts away what hangs on the pointer. It may be the first half of a double click.
    if (ShopController::IsDraggingAnyGridUnit()) return costButton->Get<Button>().TakeNoPressFor();
    if (!CanBeLocked()) return PlayShakeEffect();
    const bool wasLocked = locked_;
    wasLocked ? UnlockItem() : LockItem();
    unit_moves::PlaySound(wasLocked ? AudioKey::_SFX_Interact_Shop_UnlockItem
                                    : AudioKey::_SFX_Interact_Shop_LockItem);
    if (locked_ != wasLocked) OnPlayerLockStateChanged.Raise(this, locked_);
}

void ShopSlot::SetDiscount(std::int32_t priceBefore, std::int32_t discountedPrice) {
    hasDiscount_ = true;
    originalCost_ = priceBefore;
    discountedCost_ = discountedPrice;
    if (discountMark) discountMark->SetActive(true);
    if (costLabelComponent_)
        costLabelComponent_->ShowDiscountTip(1 - static_cast<float>(discountedPrice) /
                                                     static_cast<float>(std::max(1, priceBefore)));
    SetDiscountLabel(discountedPrice);
    Recolour();
}

void ShopSlot::SetDiscountLabel(std::int32_t price) {
    if (!discountLabel) return;
    discountLabel->SetText(ToText(price));
    discountLabel->SetColor(Color::White());
}

void ShopSlot::ResetDiscount() {
    const bool wasDiscounted = std::exchange(hasDiscount_, false);
    discountedCost_ = 0;
    if (discountMark) discountMark->SetActive(false);
    if (costLabelComponent_) costLabelComponent_->HideDiscountTip();
    if (!wasDiscounted || !shopItem_) return;
    shopItem_->SetCost(originalCost_);
    SetCoin(originalCost_);
}

void ShopSlot::CheckInteractable(std::int32_t coins) {
    const CoinManager* wallet = CoinManager::TryGetExisting();
    const auto canPay = [&](std::int32_t price) { return wallet ? wallet->CanPay(price) : coins >= price; };
    if (costLabel) costLabel->SetColor(gridUnit_ && canPay(cost_) ? Color::Black() : kTooDear);
    if (discountLabel && gridUnit_)
        discountLabel->SetColor(canPay(discountedCost_) ? Color::White() : kTooDear);
    if (coin) coin->SetAlpha(canPay(hasDiscount_ ? discountedCost_ : cost_) ? 1 : kTooDearCoinAlpha);
}

void ShopSlot::CompleteShakes() {
    if (costButton) CompleteTweens(costButton->Transform());
    if (shopItem_) CompleteTweens(shopItem_->Transform());
}

void ShopSlot::PlayShakeEffect() {
    SoundSystem::Shared().PlayOnce(SoundEventId::OfPath("event:/Interface/Refused"));
    const auto shake = [](engine::Transform& shaken) {
        ShakePosition(shaken, {8, 8, 0}, 0.3, 20).SetEase(Ease::OutQuad);
    };
    CompleteShakes();
    if (costButton) shake(costButton->Transform());
    if (shopItem_) shake(shopItem_->Transform());
}

void ShopSlot::SetTutorialCostTagHighlight(bool isHighlighted) {
    if (!costButton || !costLabel) return;
    KillTweens(costButton->Transform());
    costButton->Transform().SetLocalScale(defaultCostButtonScale_);
    Recolour();
    // The lesson asks again at each coin, which must not begin the pulse anew.
    if (!tutorialMark || tutorialMark->IsActiveSelf() == isHighlighted) return;
    engine::Transform& mark = tutorialMark->Transform();
    KillTweens(mark);
    mark.SetLocalScale(Vector3::One());
    tutorialMark->SetActive(isHighlighted);
    if (isHighlighted)
        ScaleTo(mark, 1.1f, 0.45).SetEase(Ease::InOutSine).SetLoops(-1, LoopKind::BackAndForth).SetUnscaled();
}

Transform* ShopSlot::GetTutorialCostTagTransform() const {
    return costButton ? &costButton->Transform() : nullptr;
}

}  // namespace game
