#include "tutorials/first_run/shop_tutorials.h"

#include "core/events/events_manager.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_goods.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "meta/achievement_events.h"
#include "run/modes/game_mode_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"
#include "skills/catalogue/shared_skills.h"
#include "skills/skill_manager.h"
#include "tutorials/steps/tutorial_event_channel.h"
#include "tutorials/steps/tutorial_modules.h"
#include "tutorials/steps/tutorial_triggers.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/hud/base_info_panel.h"
#include "ui/settlement/ranking_panel.h"

namespace game {

using Basic = BasicOperationTutorialLogic;
using Link = LinkTutorialLogic;
using Wave3 = Wave3TutorialLogic;

REGISTER_TYPE(ShopTutorialLogic)
    .Base<TutorialLogicBase>()
    .Field("coinAffordabilityFailSafeDelay", &ShopTutorialLogic::coinAffordabilityFailSafeDelay);
REGISTER_TYPE(BasicOperationTutorialLogic).Base<ShopTutorialLogic>();
REGISTER_TYPE(LinkTutorialLogic).Base<ShopTutorialLogic>();
REGISTER_TYPE(Wave3TutorialLogic).Base<ShopTutorialLogic>();
REGISTER_TYPE(ConnectorTutorialLogic).Base<ShopTutorialLogic>();

namespace {

constexpr float TutorialGiftPopAngleRange = 30, TutorialGiftPopMinTorque = 0.5f, TutorialGiftPopMaxTorque = 1;
// In the order in which they come.
constexpr const char* kGifts[] = {Wave3::TutorialGiftGeneIdA, Wave3::TutorialGiftGeneIdB};

bool OwnsGun() {
    auto* units = SpawnManager::TryGetExisting();
    const auto* box = StorageBoxController::TryGetExisting();
    const auto isGun = [](const Ref<TowerBase>& tower) {
        return GuardTowerRules::IsLinkableWeaponTower(tower.Get());
    };
    return (units && std::ranges::any_of(units->TowerList(), isGun)) ||
           (box && std::ranges::any_of(box->Items(), [](const StorageBoxItem* item) {
                return StorageBoxController::IsTowerUnitId(item->ID());
            }));
}

bool Owns(std::string_view id) {
    const auto* combinations = CombinationManager::TryGetExisting();
    return combinations &&
           std::ranges::any_of(combinations->PlayerTakenUnits,
                               [&](const Ref<CombinableUnit>& unit) { return unit && unit->ID() == id; });
}

// The slots that hold something.
std::vector<ShopSlot*> Offers() {
    std::vector<ShopSlot*> offers;
    if (const ShopController* shop = ShopController::TryGetExisting())
        for (const Ref<ShopSlot>& slot : shop->Slots())
            if (slot && slot->ShopItem()) offers.push_back(slot.Get());
    return offers;
}

}  // namespace

// ---- what all four share

// A click anywhere goes on, also where the shop has just come up with its prices and its reroll.
void ShopTutorialLogic::SubscribeGameEvents(SubscriptionBag& whileEnabled) {
    const auto letCounterTakeClicks = [](bool takesClicks) {
        const ShopController* shop = ShopController::TryGetExisting();
        if (!shop || !shop->shopPanel) return;
        for (Button* button : shop->shopPanel->GetAllBelow<Button>(true)) {
            button->Object().GetOrAdd<CanvasGroup>().SetBlocksPointer(takesClicks);
            // Not the one that goes on, nor the second half of a double click.
            button->TakeNoPressFor();
        }
    };
    using Channel = TutorialEventChannel;
    whileEnabled += Channel::OnStepEnter.Subscribe([this, letCounterTakeClicks](TutorialStep& step) {
        const auto* keys = dynamic_cast<const KeyPressTrigger*>(step.completeTrigger.get());
        if (IsOwnStep(step) && keys && keys->WaitsForClick()) letCounterTakeClicks(false);
    });
    whileEnabled += Channel::OnStepExit.Subscribe([this, letCounterTakeClicks](TutorialStep& step) {
        if (IsOwnStep(step)) letCounterTakeClicks(true);
    });
}

void ShopTutorialLogic::OnLevelState(LevelState state, std::int32_t round) {
    if (state != LevelState::Shop) return StopTutorial();
    if (round == round_ && !std::exchange(hasStartedTutorial_, true) && Prepare()) StartTutorial();
}

void ShopTutorialLogic::StockShop(std::vector<std::string> ids) {
    if (ShopController* shop = ShopController::TryGetExisting())
        shop->ShopPoolCommands().push_back({std::move(ids)});
}

StorageBoxItem* ShopTutorialLogic::GrantTutorialCombineGene(const std::string& id) {
    StorageBoxController* box = StorageBoxController::TryGetExisting();
    StorageBoxItem* item = box ? box->StoreNew(id) : nullptr;
    if (!item) return nullptr;
    item->SetReward(0);
    ShopGoods::MarkAsGift(*item);
    box->SetStorageBoxOnSpawnPoint(item->GridUnit());
    item->ApplyPopForce({0, 1}, TutorialGiftPopAngleRange, TutorialGiftPopMinTorque,
                        TutorialGiftPopMaxTorque);
    return item;
}

bool ShopTutorialLogic::CanAffordAnyShopItem() {
    const CoinManager* wallet = CoinManager::TryGetExisting();
    return !wallet || !ShopController::TryGetExisting() || std::ranges::any_of(Offers(), [&](ShopSlot* slot) {
        return slot->ShopItem()->Cost() <= wallet->Coin();
    });
}

// The coins may have been spent before the step began, and a reroll changes the prices after the coins.
void ShopTutorialLogic::TryRegisterCoinAffordabilityFailSafe() {
    DuringStep(CoinManager::OnUpdateCoin, [this](std::int32_t) { TestAffordability(); });
    DuringStep(AchievementEvents::OnShopRefreshed, [this] { TestAffordability(); });
    TestAffordability();
}

void ShopTutorialLogic::TestAffordability() {
    if (CanAffordAnyShopItem()) return CancelCoinAffordabilityFailSafe();
    if (coinAffordabilityFailSafe_.IsRunning()) return;
    coinAffordabilityFailSafe_ = AfterInStep(coinAffordabilityFailSafeDelay, true, [this] {
        if (!CanAffordAnyShopItem()) NextStep();
    });
}

// ---- the first shop

bool Basic::Prepare() {
    StockShop({"T_Pistol", "T_Pistol", "T_Revolver", "T_Revolver", "T_AK47", "T_AK47"});
    return true;
}

void Basic::OnTutorialStart() {
    LogStart();
    ShopTutorialLogic::OnTutorialStart();
}

void Basic::OnStepEnter(TutorialStep& step) {
    if (step.stepName == placeTowerStepName) {
        DuringStep(GridUnitPlaceHolder::OnPlaceGridUnit, [this](const PlaceContext& drop) {
            const bool isKept = drop.result == PlaceResult::Placement || drop.result == PlaceResult::Store;
            if (drop.isSuccess && isKept && dynamic_cast<ShopGridUnit*>(drop.unit)) NextStep();
        });
        TryRegisterCoinAffordabilityFailSafe();
    } else if (step.stepName == rotateTowerStepName) {
        EventsManager::AddEventListening<EventType::T0_OnTowerDragRotate>(this, &Basic::OnRotated);
        CompleteOnPopupButton(step);
    }
}

void Basic::OnStepExit(TutorialStep& step) {
    if (step.stepName != rotateTowerStepName) return;
    CleanupAllHandlers();
    RestoreFightButton();
}

void Basic::CleanupAllHandlers() {
    EventsManager::RemoveEvent<EventType::T0_OnTowerDragRotate>(this, &Basic::OnRotated);
}

// ---- the second shop

bool Link::Prepare() {
    std::vector<std::string> offers{"P_AlloyArmorPlate", "P_Scope",     "P_Spring",
                                    "P_VortexVane",      "P_LuckyClip", "P_ArmorPiercingRound"};
    // Who has lost his guns, or never bought one, needs one to set a charm beside.
    if (!OwnsGun()) offers[1] = "T_Pistol";
    StockShop(std::move(offers));
    return true;
}

bool Link::OffersSkip(const TutorialStep& step) const {
    return step.stepName != closeHandbookStepName && step.stepName != viewDamageNumberStepName &&
           step.stepName != closeRankingStepName;
}

void Link::OnStepEnter(TutorialStep& step) {
    const std::string& name = step.stepName;
    if (name == placeGeneStepName) {
        GameLog::LogInfo("[LinkTutorialLogic] 进入步骤: 放置基因");
        DuringStep(GridUnitPlaceHolder::OnPlaceGridUnit, [this](const PlaceContext& drop) {
            if (drop.isSuccess) NextStep();
        });
        TryRegisterCoinAffordabilityFailSafe();
    } else if (name == openHandbookStepName || name == closeHandbookStepName) {
        CompleteOnPopupButton(step);
        WaitForHandbook(name == openHandbookStepName);
    } else if (name == openRankingStepName) {
        PointAtRanking(step);
    } else if (name == viewDamageNumberStepName || name == closeRankingStepName) {
        CompleteOnPopupButton(step);
        StopWhenRankingCloses();
    }
}

void Link::WaitForHandbook(bool toOpen) {
    const HandBookPanel* handbook = World().FindFirst<HandBookPanel>(true);
    if (!handbook || handbook->IsOpen() == toOpen) return NextStep();
    DuringStep(HandBookPanel::OnHandbookStateChanged, [this, toOpen](bool isOpen) {
        if (isOpen == toOpen) NextStep();
    });
}

void Link::PointAtRanking(TutorialStep& step) {
    const RankingButton* opener = World().FindFirst<RankingButton>(true);
    const RankingPanel* ranking = World().FindFirst<RankingPanel>(true);
    Button* button = opener ? opener->TryGet<Button>() : nullptr;
    if (!button || (ranking && ranking->IsOpen())) return NextStep();
    if (auto* click = dynamic_cast<ButtonClickTrigger*>(step.completeTrigger.get()))
        click->SetTargetButton(button);
}

void Link::StopWhenRankingCloses() {
    const RankingPanel* ranking = World().FindFirst<RankingPanel>(true);
    if (!ranking || !ranking->IsOpen()) return StopTutorial();
    DuringStep(RankingPanel::OnRankingStateChanged, [this](bool isOpen) {
        if (!isOpen) StopTutorial();
    });
}

// ---- the third shop

bool Wave3::Prepare() {
    StockShop({"P_HandGrenade"});
    return true;
}

void Wave3::OnStepEnter(TutorialStep& step) {
    if (step.stepName != lockShopItemStepName) CompleteOnPopupButton(step);
    if (step.stepName == combineStorageBoxItemsStepName) EnterCombineStep(step);
    if (step.stepName == lockShopItemStepName) EnterLockStep(step);
}

void Wave3::OnStepExit(TutorialStep& step) {
    if (step.stepName == lockShopItemStepName) ApplyLockShopItemHighlight(step, false);
}

std::string Wave3::ResolveCombineGeneResultId() {
    const CombinationManager* recipes = CombinationManager::TryGetExisting();
    if (!recipes) return "";
    const std::vector<std::string> gifts{TutorialGiftGeneIdA, TutorialGiftGeneIdB};
    for (const CombinableData* recipe : recipes->GetRelatedRecipes(TutorialGiftGeneIdA))
        if (recipe && std::ranges::is_permutation(recipe->sourceIDs, gifts)) return recipe->targetID;
    return "";
}

void Wave3::EnterCombineStep(TutorialStep& step) {
    DuringStep(AchievementEvents::OnCombinationComplete,
               [this, &step, expected = ResolveCombineGeneResultId()](const std::string& result) {
                   if (expected.empty() || result == expected) return CompleteStep(step);
                   AfterInStep(0, true, [this] { ReplaceUsedGifts(); });
               });
    DuringStep(GridUnitPlaceHolder::OnPlaceGridUnit, [this](const PlaceContext& drop) {
        if (!drop.isSuccess || drop.result != PlaceResult::Sell || !drop.unit) return;
        const std::string id = GridUnitManager::GetUnitID(drop.unit);
        if (id == TutorialGiftGeneIdA || id == TutorialGiftGeneIdB)
            AfterInStep(0, true, [id] { GrantTutorialCombineGene(id); });
    });
    GiveNextGift();
    AfterInStep(TutorialGiftSecondItemDelay, false, [this] { GiveNextGift(); });
}

void Wave3::GiveNextGift() {
    if (givenGifts_ < std::size(kGifts)) GrantTutorialCombineGene(kGifts[givenGifts_++]);
}

// Whoever has joined one with something else could never join the two, nor leave the shop.
void Wave3::ReplaceUsedGifts() {
    for (std::size_t gift = 0; gift < givenGifts_; ++gift)
        if (!Owns(kGifts[gift])) GrantTutorialCombineGene(kGifts[gift]);
}

void Wave3::CutShort() {
    StopTutorial();
    GiveNextGift();
    GiveNextGift();
}

void Wave3::EnterLockStep(TutorialStep& step) {
    DuringStep(ShopSlot::OnPlayerLockStateChanged, [this, &step](ShopSlot* slot, bool isLocked) {
        if (isLocked && slot && slot->ShopItem()) CompleteStep(step);
    });
    const auto lookAgain = [this, &step](auto&&...) { TryAutoCompleteLockShopItemStep(step); };
    DuringStep(CoinManager::OnUpdateCoin, lookAgain);
    DuringStep(GridUnitPlaceHolder::OnPlaceGridUnit, lookAgain);
    DuringStep(AchievementEvents::OnShopRefreshed, lookAgain);
    lookAgain();
}

// Offers at a discount can't be locked; without coins the player can't get others.
void Wave3::TryAutoCompleteLockShopItemStep(const TutorialStep& step) {
    ApplyLockShopItemHighlight(step, true);
    const CoinManager* wallet = CoinManager::TryGetExisting();
    const auto isOutOfReach = [](ShopSlot* slot) {
        return slot->HasDiscount() && slot->ShopItem()->Cost() >= 1;
    };
    if (wallet && wallet->Coin() == 0 && std::ranges::all_of(Offers(), isOutOfReach)) CompleteStep(step);
}

void Wave3::ApplyLockShopItemHighlight(const TutorialStep& step, bool isOn) const {
    const ShopController* shop = ShopController::TryGetExisting();
    if (!shop) return;
    engine::Transform* label = nullptr;
    for (const Ref<ShopSlot>& slot : shop->Slots()) {
        if (!slot) continue;
        const bool canBeLocked = isOn && slot->ShopItem() && !slot->HasDiscount();
        slot->SetTutorialCostTagHighlight(canBeLocked);
        if (canBeLocked && !label) label = slot->GetTutorialCostTagTransform();
    }
    ArrowModule* arrow = step.FindModule<ArrowModule>();
    if (!arrow) return;
    // The tags lie at the screen's lower edge, so the arrow stands where its step puts it, not below them.
    arrow->target = label;
    arrow->SetVisible(label != nullptr);
}

// ---- the fourth shop

bool ConnectorTutorialLogic::Prepare() {
    const GameModeManager* modes = GameModeManager::TryGetExisting();
    return !modes || !modes->Is(EGameMode::NoConnector);
}

void ConnectorTutorialLogic::OnStepEnter(TutorialStep& step) {
    if (step.stepName != connectorPlacementStepName) return;
    CompleteOnPopupButton(step);
    SaveManager* saves = SaveManager::TryGetExisting();
    RunCheckpointData* run = saves ? saves->CurrentRun() : nullptr;
    if (run && run->TutorialConnectorGranted()) return;
    const StorageBoxItem* connector = GrantTutorialCombineGene(TutorialGiftConnectorId);
    if (!connector) return;
    const SkillManager* skills = SkillManager::TryGetExisting();
    if (auto* twins = dynamic_cast<Skill_TwinStars*>(skills ? skills->FindSkillById("S_TwinStars") : nullptr))
        twins->GrantNewConnectorHealth(connector->UnitState());
    if (run) run->SetTutorialConnectorGranted(true);
}

}  // namespace game
