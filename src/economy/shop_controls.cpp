#include "economy/shop_controls.h"

#include "core/hooks/game_telemetry.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_goods.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/unit_moves.h"
#include "engine/registry/register.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/key_board_manager.h"
#include "field/grid/input/mouse_input_manager.h"
#include "run/loop/level_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

REGISTER_TYPE(ShopCostLabel)
    .Field("lockMark", &ShopCostLabel::lockMark)
    .Field("tipLock", &ShopCostLabel::tipLock)
    .Field("tipDiscount", &ShopCostLabel::tipDiscount)
    .Operation("OnClickLockButton", &ShopCostLabel::OnClickLockButton);
REGISTER_TYPE(ShopRefreshBtn)
    .Field("refreshBtn", &ShopRefreshBtn::refreshBtn)
    .Field("coinLabel", &ShopRefreshBtn::coinLabel)
    .Operation("Refresh", &ShopRefreshBtn::Refresh);
REGISTER_TYPE(ShopSellSlot)
    .Field("body", &ShopSellSlot::body)
    .Field("coinPanel", &ShopSellSlot::coinPanel)
    .Field("coinLabel", &ShopSellSlot::coinLabel)
    .Field("normalSprite", &ShopSellSlot::normalSprite)
    .Field("highlightSprite", &ShopSellSlot::highlightSprite)
    .Field("sellHintPanel", &ShopSellSlot::sellHintPanel)
    .Field("sellHintLabel", &ShopSellSlot::sellHintLabel)
    .Field("caption", &ShopSellSlot::caption);

namespace {

void SetShown(const Ref<SceneObject>& object, bool isShown) {
    if (object) object->SetActive(isShown);
}

}  // namespace

ShopSlot& ShopCostLabel::Slot() const {
    return *Ref(Object().TryGetAbove<ShopSlot>());
}

void ShopCostLabel::OnPointerEnter(PointerEvent*) {
    const auto* mouse = MouseInputManager::TryGetExisting();
    if ((!mouse || mouse->GameplayInputEnabled()) && Slot().ShopItem()) SetPointedAt(true);
}

void ShopCostLabel::OnPointerExit(PointerEvent*) {
    if (!MobileTooltipInteraction::IsPinned(this)) SetPointedAt(false);
}

void ShopCostLabel::OnClickLockButton() {
    RefreshLockTipText();
    // A finger that is refused has seen no tip before.
    if (!MobileTooltipInteraction::Enabled() || !Slot().HasDiscount()) return;
    if (MobileTooltipInteraction::Toggle(this, [self = Ref(this)] {
            if (self) self->SetPointedAt(false);
        }))
        SetPointedAt(true);
}

void ShopCostLabel::RefreshLockTipText() {
    const char* key = Slot().HasDiscount() ? "Reduced" : Slot().Locked() ? "Unlock" : "Locked";
    if (Label* text = tipLock ? tipLock->TryGetBelow<Label>(true) : nullptr)
        LocalizationKit::SetLocalization(text, "UI_Gameplay", key);
}

void ShopCostLabel::SetPointedAt(bool isPointedAt) {
    isPointedAt_ = isPointedAt;
    RefreshLockTip();
}

// Also when a reroll or a skill has changed the offer on whose price the pointer rests.
void ShopCostLabel::RefreshLockTip() {
    const bool canBeLocked = Slot().CanBeLocked();
    SetShown(lockMark, isPointedAt_ && canBeLocked);
    SetShown(tipLock, isPointedAt_ && (canBeLocked || Slot().HasDiscount()));
    if (isPointedAt_) RefreshLockTipText();
    // Light invites to press.
    if (auto* tag = TryGet<Button>())
        tag->SetTransition(canBeLocked ? LookTransition::Tint : LookTransition::None);
}

void ShopCostLabel::ResetTip() {
    SetPointedAt(false);
    HideDiscountTip();
}

void ShopCostLabel::ShowDiscountTip(float share) {
    RefreshLockTip();
    SetShown(tipDiscount, true);
    if (Label* text = tipDiscount ? tipDiscount->TryGetBelow<Label>(true) : nullptr)
        text->SetText(Format("−{0}%", RoundToInt(share * 100)));
}

void ShopCostLabel::HideDiscountTip() {
    RefreshLockTip();
    SetShown(tipDiscount, false);
}

void ShopRefreshBtn::OnEnable() {
    isDraggingGridUnit_ = ShopController::IsDraggingAnyGridUnit();
    subscriptions_ += CoinManager::OnUpdateCoin.Subscribe([this](std::int32_t) { CheckInteractable(); });
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe([this](GridUnit*) {
        isDraggingGridUnit_ = true;
        CheckInteractable();
    });
    subscriptions_ +=
        GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe([this](GridUnit*) { isDraggingGridUnit_ = false; });
}

void ShopRefreshBtn::OnDisable() {
    subscriptions_.Clear();
    isDraggingGridUnit_ = false;
}

void ShopRefreshBtn::OnUpdate() {
    // Below this speed the game is paused or ending.
    constexpr float kLeastTimeScale = 0.5f;
    const auto* keys = KeyBoardManager::TryGetExisting();
    if (!keys || !keys->GetKeyDown(EKeyBoardType::Refresh)) return;
    if (!refreshBtn || !refreshBtn->CanBeUsed() || !CanRefreshByState() ||
        Clock().TimeScale() < kLeastTimeScale)
        return;
    GameLog::LogInfo("ShopRefreshBtn Invoke");
    refreshBtn->Click();
}

void ShopRefreshBtn::OnPointerEnter(PointerEvent*) {
    if (refreshBtn && refreshBtn->IsInteractable()) unit_moves::PlaySound(AudioKey::_SFX_Interact_MouseHover);
}

// It puts an item away, and may be the first half of a double click.
void ShopRefreshBtn::OnPointerDown(PointerEvent*) {
    if (refreshBtn && IsRefreshBlockedByDrag()) refreshBtn->TakeNoPressFor();
}

void ShopRefreshBtn::SetCost(std::int32_t cost) {
    cost_ = cost;
    if (coinLabel) coinLabel->SetText(ToText(cost));
    CheckInteractable();
}

void ShopRefreshBtn::RefreshCostFromShopRules() {
    const auto* shop = ShopController::TryGetExisting();
    SetCost(shop ? shop->GetRefreshCost() : 1);
}

bool ShopRefreshBtn::IsRefreshBlockedByDrag() const {
    return isDraggingGridUnit_ || ShopController::IsDraggingAnyGridUnit();
}

bool ShopRefreshBtn::CanRefreshByState() const {
    const auto* coins = CoinManager::TryGetExisting();
    return coins && coins->CanPay(cost_) && !IsRefreshBlockedByDrag() && !LevelManager::IsRunBeingSettled();
}

void ShopRefreshBtn::CheckInteractable() {
    if (refreshBtn) refreshBtn->SetInteractable(CanRefreshByState());
    // Red means too dear. A full hand alone doesn't make it so.
    const auto* coins = CoinManager::TryGetExisting();
    if (coinLabel) coinLabel->SetColor(coins && coins->CanPay(cost_) ? Color::Black() : Color{1, 0, 0, 1});
}

void ShopRefreshBtn::Refresh() {
    if (!CanRefreshByState()) return CheckInteractable();
    // The reroll may change the price: the player pays the one that was shown.
    const std::int32_t price = cost_;
    auto* shop = ShopController::TryGetExisting();
    if (!shop || !shop->RefreshAllShopItemsManually()) return;
    unit_moves::PlaySound(AudioKey::_SFX_Interact_Shop_Reroll);
    const std::string transactionId = GameTelemetry::NewTransactionId();
    if (price > 0 && CoinManager::Instance()->CollectFor(price))
        CoinManager::Instance()->ConsumeCoinWithTelemetry(price, "shop_reroll", transactionId, false);
    GameTelemetry::Record("shop_refresh_committed", [&] {
        return JsonValue(JsonValue::Object{
            {"transaction_id", transactionId}, {"price_amount", price}, {"reason", "manual_button"}});
    });
}

void ShopSellSlot::OnEnable() {
    subscriptions_ += GridUnitPlaceHolder::OnBeginDragGridUnit.Subscribe([this](GridUnit* unit) {
        if (unit && unit->TryGet<ISalable>() && unit->UnitType() != GridUnitType::Basement)
            ShowSellHint(ShopGoods::SellingPrice(*unit));
    });
    subscriptions_ += GridUnitPlaceHolder::OnEndDragGridUnit.Subscribe([this](GridUnit*) { HideSellHint(); });
    subscriptions_ +=
        GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe([this](const PlaceContext&) { HideSellHint(); });
}

bool ShopSellSlot::IsInteractable() const {
    return coinPanel && coinPanel->IsActiveSelf();
}

void ShopSellSlot::SetInteractable(bool isOn) {
    if (isOn == IsInteractable()) return;
    if (body) body->SetSprite(isOn ? highlightSprite : normalSprite);
    SetShown(coinPanel, isOn);
}

void ShopSellSlot::SetSellTip(GridUnit* unit) {
    if (!unit || !unit->TryGet<ISalable>()) return;
    SetCoin(ToText(ShopGoods::SellingPrice(*unit)));
    SetInteractable(true);
}

void ShopSellSlot::SetCoin(std::string_view text) {
    if (coinLabel) coinLabel->SetText(text);
}

void ShopSellSlot::SetSellHintVisible(bool isVisible) {
    SetShown(sellHintPanel, isVisible);
    SetShown(caption, !isVisible);
}

void ShopSellSlot::ShowSellHint(std::int32_t reward) {
    SetSellHintVisible(true);
    if (sellHintLabel)
        LocalizationKit::SetLocalization(sellHintLabel.Get(), "UI_Mobile", "Shop_SellHint", {reward});
}

void ShopSellSlot::HideSellHint() {
    SetSellHintVisible(false);
    SetInteractable(false);
}

}  // namespace game
