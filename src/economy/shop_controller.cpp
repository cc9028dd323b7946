#include "economy/shop_controller.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/hooks/game_telemetry.h"
#include "economy/coin_manager.h"
#include "economy/item_record.h"
#include "economy/shop_controls.h"
#include "economy/shop_goods.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_item_pool.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "economy/unit_moves.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/player_controller.h"
#include "field/entities/unit.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "meta/achievement_events.h"
#include "meta/meta_progress_runtime.h"
#include "presentation/camera/camera_controller.h"
#include "run/modes/game_mode_manager.h"
#include "save/format/save_fields.h"
#include "save/save_manager.h"
#include "skills/skill_event_manager.h"

namespace game {

REGISTER_TYPE(ShopController)
    .Field("shopPanel", &ShopController::shopPanel)
    .Field("discountProbability", &ShopController::discountProbability)
    .Field("discountRate", &ShopController::discountRate)
    .Field("maxConsecutiveNoObstacleCleaner", &ShopController::maxConsecutiveNoObstacleCleaner);

REGISTER_TYPE(LockedOfferSaveData)
    .Field("slot", &LockedOfferSaveData::slot)
    .Field("id", &LockedOfferSaveData::id)
    .Field("price", &LockedOfferSaveData::price);
REGISTER_TYPE(OpeningOfferSaveData)
    .Field("slot", &OpeningOfferSaveData::slot)
    .Field("id", &OpeningOfferSaveData::id)
    .Field("price", &OpeningOfferSaveData::price)
    .Field("priceBefore", &OpeningOfferSaveData::priceBefore);
REGISTER_SAVE_FIELDS(
    {SaveField::Of<std::vector<LockedOfferSaveData>>("LockedShopOffers", {.run = 61}, RunOnlyKeys),
     SaveField::Of<std::vector<OpeningOfferSaveData>>("OpeningShopOffers", {.run = 67}, RunOnlyKeys)});

namespace {

constexpr std::int32_t kRerollCost = 1;
constexpr std::int32_t kDiscountLimit = 2;

// The counter comes up from below the picture and goes back there. Going, it answers to nothing any more.
constexpr float kSlideWay = 300;
constexpr double kSlideInSeconds = 0.25, kSlideOutSeconds = 0.18;

void SetUsable(SceneObject& panel, bool isUsable) {
    auto& group = panel.Get<CanvasGroup>();
    group.SetBlocksPointer(isUsable);
    group.SetInteractable(isUsable);
}

void SlideIn(SceneObject& panel) {
    // Whoever has opened or skipped the last tile clicks on, and a price or the reroll comes up there.
    for (Button* button : panel.GetAllBelow<Button>(true))
        button->TakeNoPressFor(kSlideInSeconds + kSecondsToRead);
    KillTweens(panel.Transform());
    SetUsable(panel, true);
    panel.SetActive(true);
    panel.Transform().MakeRect().SetAnchoredPosition({0, -kSlideWay});
    AnchoredMoveYTo(panel.Transform(), 0, kSlideInSeconds).SetEase(Ease::OutCubic).SetUnscaled();
}

void SlideOut(SceneObject& panel, std::function<void()> whenGone) {
    KillTweens(panel.Transform());
    SetUsable(panel, false);
    AnchoredMoveYTo(panel.Transform(), -kSlideWay, kSlideOutSeconds)
        .SetEase(Ease::InQuad)
        .SetUnscaled()
        .OnComplete([&panel, whenGone = std::move(whenGone)] {
            panel.SetActive(false);
            whenGone();
        });
}

bool OffersTower(const ShopSlot& slot) {
    return slot.ShopItem() && slot.GridUnit() && slot.GridUnit()->UnitType() == GridUnitType::Tower;
}

void Offer(ShopSlot& slot, ShopItem* item) {
    if (item) slot.SetGridUnitByItem(item);
}

// A mode that keeps items out of the shop must have said so before anything is rolled.
void ApplyGameModeRules() {
    const auto* board = GameBlackBoard::TryGetExisting();
    if (!board || board->GetGameMode() != EGameMode::NoConnector) return;
    if (auto* modes = GameModeManager::TryGetExisting()) modes->Init(false);
}

void RecycleCoating(GridUnit& unit, const UnitState& state) {
    const std::string coatingId = state.GetAttachmentContentId(UnitAttachmentSlot::Coating);
    // All units of a run share the service, and the dragon always stands.
    const auto* entity = coatingId.empty() ? nullptr : unit.World().FindFirst<EntityWithData>();
    if (GameplayCoatingService* coatings = entity ? entity->Coatings() : nullptr)
        coatings->TryRecycleCoating(&unit, coatingId);
}

}  // namespace

void ShopController::OnCreate() {
    Singleton::OnCreate();
    for (ShopSlot* slot : Object().GetAllBelow<ShopSlot>(true)) slots_.emplace_back(slot);
    refreshBtn_ = Object().TryGetBelow<ShopRefreshBtn>(true);
    sellSlot_ = Object().TryGetBelow<ShopSellSlot>(true);
    shopItemPool_ = Object().TryGetBelow<ShopItemPool>(true);
}

void ShopController::OnStart() {
    // A continued run may have entered the shop before this hook.
    if (shopPanel && !hasEntered_) shopPanel->SetActive(false);
}

bool ShopController::IsOpen() const {
    return shopPanel && shopPanel->IsActive() && shopPanel->Get<CanvasGroup>().BlocksPointer();
}

bool ShopController::IsDraggingAnyGridUnit() {
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    return hand && hand->HasSelectedUnit();
}

void ShopController::EnterShop() {
    hasEntered_ = true;
    if (auto* camera = CameraController::TryGetExisting()) camera->SwitchToShopCamera();
    if (shopPanel) SlideIn(*shopPanel);
    if (refreshBtn_) refreshBtn_->Reset();
    unit_moves::PlaySound(AudioKey::_SFX_Interact_Shop_Enter);
    StartRoutine(OpenNextFrame());
}

Routine ShopController::OpenNextFrame() {
    co_await NextFrame();
    const std::vector<OpeningOfferSaveData> saved = std::exchange(offersToBringBack_, {});
    hasDealt_ = true;
    if (!saved.empty()) {
        // A lesson that begins anew asks for the offers that it had.
        TakePoolCommand();
        BringBack(saved);
    } else {
        RefreshAllShopItems();
        SaveOpeningOffers();
    }
}

// They go straight into the checkpoint of this shop, which was taken before it had any.
void ShopController::SaveOpeningOffers() const {
    SaveManager* saves = SaveManager::TryGetExisting();
    RunCheckpointData* run = saves ? saves->CurrentRun() : nullptr;
    if (!run || run->CheckpointRevision() == 0 || saves->IsGameplayRestoreBlocked()) return;
    run->SetOpeningOffers(GetOpenOffers());
    saves->SaveAutoSave();
}

std::vector<OpeningOfferSaveData> ShopController::GetOpenOffers() const {
    std::vector<OpeningOfferSaveData> offers;
    if (!hasDealt_) return offers;
    for (std::size_t i = 0; i < slots_.size(); ++i) {
        if (slots_[i]->Locked()) continue;
        OpeningOfferSaveData& offer = offers.emplace_back(static_cast<std::int32_t>(i));
        const ShopItem* item = slots_[i]->ShopItem();
        if (!item) continue;
        offer.id = item->ID();
        offer.price = item->Cost();
        if (slots_[i]->HasDiscount()) offer.priceBefore = slots_[i]->Cost();
    }
    return offers;
}

void ShopController::RestoreOpeningOffers(std::span<const OpeningOfferSaveData> offers) {
    offersToBringBack_.assign(offers.begin(), offers.end());
}

void ShopController::BringBack(std::span<const OpeningOfferSaveData> offers) {
    for (const OpeningOfferSaveData& offer : offers) {
        const auto index = static_cast<std::size_t>(offer.slot);
        if (index < slots_.size() && slots_[index]->Locked()) continue;
        const bool isReduced = offer.priceBefore > offer.price;
        ShopSlot* slot = PutBack(offer.slot, offer.id, isReduced ? offer.priceBefore : offer.price);
        if (!slot || !isReduced) continue;
        slot->ShopItem()->SetCost(offer.price);
        slot->SetDiscount(offer.priceBefore, slot->ShopItem()->Cost());
    }
}

void ShopController::ExitShop() {
    offersToBringBack_.clear();
    hasDealt_ = false;
    if (auto* camera = CameraController::TryGetExisting()) camera->SwitchToCombatCamera();
    // The counter takes its offers along.
    if (shopPanel && shopPanel->IsActive())
        SlideOut(*shopPanel, [this] { RemoveUnlockedOffers(); });
    else
        RemoveUnlockedOffers();
}

void ShopController::RemoveUnlockedOffers() {
    for (const auto& slot : slots_)
        if (!slot->Locked()) slot->RemoveGridUnit();
}

void ShopController::RefreshAllShopItems() {
    if (ForceAllDiscounts) UnlockAllSlots();
    RemoveUnlockedOffers();
    SpawnAllShopUnits();
}

bool ShopController::AreAllOffersKept() const {
    return !ForceAllDiscounts && shopPoolCommands_.empty() &&
           std::ranges::all_of(slots_, [](const auto& slot) { return slot->Locked(); });
}

bool ShopController::RefreshAllShopItemsManually() {
    if (IsDraggingAnyGridUnit()) return false;
    // The player would pay for the same offers.
    if (AreAllOffersKept()) {
        for (const auto& slot : slots_) slot->PlayShakeEffect();
        return false;
    }
    refusedOffers_ = GetCurrentShopItemIdsExcept(nullptr);
    RefreshAllShopItems();
    refusedOffers_.clear();
    AchievementEvents::TriggerShopRefreshed();
    if (auto* meta = MetaProgressRuntime::TryGetExisting()) meta->OnManualShopRefresh();
    unit_moves::PlaySound(AudioKey::_SFX_Interact_Coin_Cost);
    return true;
}

void ShopController::SpawnAllShopUnits() {
    ApplyGameModeRules();
    for (const auto& slot : slots_) slot->ResetDiscount();
    const auto command = TakePoolCommand();
    if (command) {
        PlacePoolCommand(*command);
    } else {
        EnsureTowerAndFill(0);
        ResolveShopDuplicates();
        BringSomethingElse();
    }
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnShopRefreshed);
    if (ForceAllDiscounts)
        ApplyForcedDiscounts();
    else if (!command)
        ApplyRandomDiscounts();
}

std::optional<ShopPoolCommand> ShopController::TakePoolCommand() {
    if (shopPoolCommands_.empty()) return std::nullopt;
    ShopPoolCommand command = shopPoolCommands_.front();
    GameLog::LogInfo("取出商店额外指令,IDs：" + Join(command.unitsIDToSpawn, ", "));
    if (command.OnlyForOnce) shopPoolCommands_.erase(shopPoolCommands_.begin());
    return command;
}

void ShopController::PlacePoolCommand(const ShopPoolCommand& command) {
    std::size_t next = 0;
    for (const std::string& id : command.unitsIDToSpawn) {
        if (next == slots_.size()) break;
        ShopItem* item = shopItemPool_->SpawnShopItem(id);
        if (!item) continue;
        ShopSlot& slot = *slots_[next++];
        slot.UnlockItem();
        slot.RemoveGridUnit();
        slot.SetGridUnitByItem(item);
    }
    EnsureTowerAndFill(next);
}

std::int32_t ShopController::GetFirstUnlockedTowerSlotIndex() const {
    const auto found =
        std::ranges::find_if(slots_, [](const auto& slot) { return !slot->Locked() && OffersTower(*slot); });
    return found == slots_.end() ? -1 : static_cast<std::int32_t>(found - slots_.begin());
}

void ShopController::EnsureTowerAndFill(std::size_t firstSlot) {
    const auto remaining = std::span(slots_).subspan(firstSlot);
    if (GetFirstUnlockedTowerSlotIndex() < 0) {
        std::vector<ShopSlot*> open;
        for (const auto& slot : remaining)
            if (!slot->Locked()) open.push_back(slot.Get());
        if (!open.empty()) {
            ShopSlot& slot = *Random::Shared().Pick(open);
            Offer(slot, shopItemPool_->SpawnRandomTower());
        }
    }
    for (const auto& slot : remaining) {
        if (slot->Locked())
            slot->UpdateGridUnit();
        else if (!slot->ShopItem())
            Offer(*slot, shopItemPool_->SpawnRandomShopItem());
    }
}

// Among what was dealt anew. A locked offer doesn't push its double out: whoever keeps one may want the
// other, since two of a kind often combine.
void ShopController::ResolveShopDuplicates() {
    OrderedSet<std::string> seen;
    std::vector<ShopSlot*> duplicates;
    for (const auto& slot : slots_)
        if (!slot->Locked() && slot->ShopItem() && !seen.Add(slot->ShopItem()->ID()))
            duplicates.push_back(slot.Get());
    for (ShopSlot* slot : duplicates) ReplaceOffer(*slot);
}

// Of few items the same may be dealt again, but not to one who has just paid for others.
void ShopController::BringSomethingElse() {
    const auto isRefused = [this](const std::string& id) { return refusedOffers_.Contains(id); };
    const auto offered = GetCurrentShopItemIdsExcept(nullptr), sellable = shopItemPool_->GetAllSellableIDs();
    if (!std::ranges::all_of(offered, isRefused) || std::ranges::all_of(sellable, isRefused)) return;
    std::vector<ShopSlot*> charms, towers;
    for (const auto& slot : slots_)
        if (!slot->Locked() && slot->ShopItem()) (OffersTower(*slot) ? towers : charms).push_back(slot.Get());
    // One tower always stays on offer.
    if (charms.empty() && towers.size() < 2) return;
    ShopSlot& slot = *Random::Shared().Pick(charms.empty() ? towers : charms);
    slot.RemoveGridUnit();
    Offer(slot, shopItemPool_->SpawnRandomShopItemExcluding(refusedOffers_));
}

void ShopController::ReplaceOffer(ShopSlot& slot) {
    const auto others = GetCurrentShopItemIdsExcept(&slot);
    slot.RemoveGridUnit();
    Offer(slot, shopItemPool_->SpawnRandomShopItemExcluding(others));
}

OrderedSet<std::string> ShopController::GetCurrentShopItemIdsExcept(const ShopSlot* excludedSlot) const {
    OrderedSet<std::string> ids;
    for (const auto& slot : slots_)
        if (slot != excludedSlot && slot->ShopItem()) ids.Add(slot->ShopItem()->ID());
    return ids;
}

std::vector<LockedOfferSaveData> ShopController::GetLockedOffers() const {
    std::vector<LockedOfferSaveData> offers;
    for (std::size_t i = 0; i < slots_.size(); ++i)
        if (const ShopItem* item = slots_[i]->Locked() ? slots_[i]->ShopItem() : nullptr)
            offers.push_back({static_cast<std::int32_t>(i), item->ID(), item->Cost()});
    return offers;
}

ShopSlot* ShopController::PutBack(std::int32_t slot, const std::string& id, std::int32_t price) {
    const auto index = static_cast<std::size_t>(slot);
    if (index >= slots_.size() || !ItemRecord::TryFind(id)) return nullptr;
    slots_[index]->UnlockItem();
    slots_[index]->RemoveGridUnit();
    ShopItem* item = shopItemPool_->SpawnShopItem(id);
    if (!item) return nullptr;
    item->SetCost(price);
    slots_[index]->SetGridUnitByItem(item);
    return slots_[index].Get();
}

void ShopController::RestoreLockedOffers(std::span<const LockedOfferSaveData> offers) {
    for (const LockedOfferSaveData& offer : offers)
        if (ShopSlot* slot = PutBack(offer.slot, offer.id, offer.price)) slot->LockItem();
}

bool ShopController::ApplyDiscount(ShopSlot& slot) const {
    ShopItem* item = slot.ShopItem();
    if (!item) return false;
    const std::int32_t price = item->Cost();
    item->SetCost(FloorToInt(discountRate * static_cast<float>(price)));
    if (item->Cost() < price) slot.SetDiscount(price, item->Cost());
    return slot.HasDiscount();
}

void ShopController::ApplyRandomDiscounts() {
    auto shuffled = slots_;
    Random::Shared().Shuffle(shuffled);
    const auto* meta = MetaProgressRuntime::TryGetExisting();
    std::int32_t left = meta ? meta->ResolveShopDiscountLimit(kDiscountLimit) : kDiscountLimit;
    const float chance = meta ? meta->ResolveShopDiscountChance(discountProbability) : discountProbability;
    for (const auto& slot : shuffled) {
        if (left <= 0) break;
        if (Random::Shared().Unit() > chance || slot->Locked()) continue;
        if (ApplyDiscount(*slot)) --left;
    }
}

void ShopController::ApplyForcedDiscounts() {
    for (const auto& slot : slots_) ApplyDiscount(*slot);
}

void ShopController::SetForceAllDiscounts(bool enabled) {
    ForceAllDiscounts = enabled;
    if (IsOpen()) ApplyDiscountRuleToCurrentSlots();
}

void ShopController::ApplyDiscountRuleToCurrentSlots() {
    if (ForceAllDiscounts) UnlockAllSlots();
    for (const auto& slot : slots_) slot->ResetDiscount();
    if (ForceAllDiscounts) ApplyForcedDiscounts();
}

void ShopController::UnlockAllSlots() {
    for (const auto& slot : slots_) slot->UnlockItem();
}

std::int32_t ShopController::GetRefreshCost() const {
    const std::int32_t cost = refreshCostOverride_ >= 0 ? refreshCostOverride_ : kRerollCost;
    const auto* meta = MetaProgressRuntime::TryGetExisting();
    return meta ? meta->ResolveShopRefreshCost(cost) : cost;
}

void ShopController::SetRefreshCostOverride(std::int32_t cost) {
    refreshCostOverride_ = std::max(-1, cost);
    RefreshRefreshCostDisplay();
}

void ShopController::RefreshRefreshCostDisplay() {
    if (refreshBtn_) refreshBtn_->RefreshCostFromShopRules();
}

void ShopController::NotifyShopItemPurchased(ShopSlot* purchasedSlot) {
    if (auto* meta = MetaProgressRuntime::TryGetExisting()) meta->OnShopItemPurchased(purchasedSlot);
}

void ShopController::RestockPurchasedSlot(ShopSlot* slot) {
    if (slot && shopItemPool_) StartRoutine(RestockNextFrame(slot));
}

Routine ShopController::RestockNextFrame(Ref<ShopSlot> slot) {
    co_await NextFrame();
    if (!slot || !IsOpen()) co_return;
    slot->UnlockItem();
    ReplaceOffer(*slot);
    // The other offers have had their discounts.
    SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnShopRefreshed, Ref(slot->Transform()));
    if (ForceAllDiscounts) ApplyDiscount(*slot);
}

bool ShopController::CheckNeedSpawnObstacleCleaner() {
    if (auto* map = GridMapManager::TryGetExisting(); map && map->CheckHasObstacle()) return true;
    shopItemPool_->AddUnsellableID(std::string(GameBlackBoard::OBSTACLE_CLEANER_ID));
    return false;
}

// No fill asks for this: by itself a charge is offered by its weight, as everything else is.
void ShopController::CheckAndHandleObstacleCleaner() {
    const bool isMissing = CheckNeedSpawnObstacleCleaner() && !GetCurrentShopItemIdsExcept(nullptr).Contains(
                                                                  GameBlackBoard::OBSTACLE_CLEANER_ID);
    if (!isMissing || (++consecutiveNoObstacleCleanerCount_ >= maxConsecutiveNoObstacleCleaner &&
                       ForceSpawnObstacleCleaner()))
        consecutiveNoObstacleCleanerCount_ = 0;
}

bool ShopController::ForceSpawnObstacleCleaner() {
    std::vector<std::size_t> others, empty, towers;
    for (std::size_t i = 0; i < slots_.size(); ++i) {
        if (slots_[i]->Locked()) continue;
        (!slots_[i]->GridUnit() ? empty : OffersTower(*slots_[i]) ? towers : others).push_back(i);
    }
    // One tower always stays on offer.
    if (others.empty() && empty.empty() && towers.size() < 2) {
        GameLog::LogWarning("[ShopController] ForceSpawnObstacleCleaner 失败：没有可用的格子");
        return false;
    }
    const std::size_t index = !others.empty()  ? others.front()
                              : !empty.empty() ? empty.front()
                                               : towers.back();
    slots_[index]->RemoveGridUnit();
    ShopItem* cleaner = shopItemPool_->SpawnShopItem(std::string(GameBlackBoard::OBSTACLE_CLEANER_ID));
    if (!cleaner) {
        GameLog::LogWarning("[ShopController] ForceSpawnObstacleCleaner 失败：无法生成障碍物清除道具");
        return false;
    }
    slots_[index]->SetGridUnitByItem(cleaner);
    GameLog::LogFormat("[ShopController] 强制生成障碍物清除道具在格子 {0}", index);
    return true;
}

void ShopController::Sell(GridUnit* unit) {
    if (!unit || !unit->TryGet<ISalable>()) return;
    const UnitState* state = unit_moves::StateOf(unit->Object());
    if (state) RecycleCoating(*unit, *state);
    const std::int32_t hp = state ? ClampToInt32(state->ReadHealth()) : 0,
                       maxHp = state ? ClampToInt32(state->ReadMaximumHealth()) : 0;
    AchievementEvents::TriggerItemSold(unit, hp, maxHp);

    const std::int32_t reward = ShopGoods::SellingPrice(*unit);
    const JsonValue description = GameTelemetry::DescribeUnit(unit);
    if (auto* coins = CoinManager::TryGetExisting())
        coins->GetSaleCoinWithAnimation(unit->GetPosition(), reward);
    unit->Destroy();
    FinishSale();
    GameTelemetry::Record("sale_committed", [&] {
        return JsonValue(JsonValue::Object{{"unit", description},
                                           {"requested_reward", reward},
                                           {"reward_delivery", "coin_animation_pending"},
                                           {"economy_link_coverage", "unavailable"},
                                           {"hp_at_sale", hp},
                                           {"max_hp_at_sale", maxHp}});
    });
}

void ShopController::Sell(float reward) {
    const Component* origin = World().FindFirst<PlayerController>();
    if (!origin) origin = this;
    if (auto* coins = CoinManager::TryGetExisting())
        coins->GetSaleCoinWithAnimation(origin->Transform().Position(), ToInt32(static_cast<double>(reward)));
    FinishSale();
}

void ShopController::FinishSale() {
    if (sellSlot_) sellSlot_->SetInteractable(false);
    for (const Ref<ShopSlot>& slot : slots_) slot->UpdateGridUnit();
    unit_moves::PlaySound(AudioKey::_SFX_Interact_Shop_Sell);
}

}  // namespace game
