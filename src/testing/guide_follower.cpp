/*
 * Plays through the tutorials by polling the name of the shown step and answering it with clicks,
 * drags and keys on the GameDriver. Follow runs the loop and hands each step to Obey, which picks
 * the action by the step's name and, for four of them, clicks what Target answers. Buy notes in
 * bought_ the spot it aims for and TurnWhatWasBought reads it, so a buying step has to come before
 * the turning one.
 */
#include "testing/guide_follower.h"

#include "catalog/black_board/game_black_board.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/toggle.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "testing/play_grid.h"
#include "testing/play_shop.h"
#include "tutorials/steps/tutorial_manager.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/settlement/ranking_panel.h"

#include <set>

namespace game {
namespace {

// A turn runs the game for at least 1.2 seconds, so the player counts as stuck after no less than
// 240 seconds.
constexpr int kMostTurns = 200;
// The offer at which the guide's arrow points, for the next page wants it turned.
constexpr std::size_t kTurnableOffer = 4;

// Slot 0 stands in when each offer is discounted or gone, so that there is a reference to return.
ShopSlot& FirstLockable() {
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots())
        if (slot->ShopItem() && !slot->HasDiscount()) return *slot;
    return ShopSlotAt(0);
}

}  // namespace

std::string GuideFollower::CurrentStep() {
    const TutorialStep* step = TutorialManager::Instance()->CurrentStep();
    return step ? step->stepName : "";
}

std::vector<std::string> GuideFollower::Follow(FunctionRef<void()> atStep, FunctionRef<void()> goOn,
                                               const std::string& until) {
    const UnwatchedTime wait(game_);
    std::vector<std::string> shown;
    // Keyed by tutorial and step together, so a step name that two tutorials share is reported
    // once for each of them.
    std::set<std::string> met;
    for (int turn = 0; turn < kMostTurns; ++turn) {
        game_.Run(1.2);
        if (!GameBlackBoard::Instance()->GuideSystemEnabled) return shown;
        const std::string step = CurrentStep();
        if (step.empty()) {
            // The next step gets this long to appear before goOn is called, and longer in combat.
            // If it does appear, the next turn reads it.
            const double patience = LevelManager::CurrentState() == LevelState::Combat ? 2.5 : 0.5;
            if (!game_.RunUntil([] { return !CurrentStep().empty(); }, patience)) goOn();
            continue;
        }
        // Tested before the step is noted or obeyed, so `until` is left undone and is missing from
        // the answer.
        if (step == until) return shown;
        if (met.insert(TutorialManager::Instance()->CurrentConfig()->tutorialName + step).second) {
            shown.push_back(step);
            atStep();
        }
        // atStep may itself have moved the guide on, and then the old step must not be obeyed. A
        // step that stays is obeyed again each turn.
        if (CurrentStep() == step) Obey(step);
    }
    ThrowInvalidOperation("The player is stuck at '" + CurrentStep() + "'.");
}

// The steps that name an offer need their slot to be filled, since the item is dereferenced.
Aim GuideFollower::Target() const {
    const std::string step = CurrentStep();
    if (step == "守护龙龙") return DragonUnit();
    if (step == "商店介绍" || step == "放置道具") return *ShopSlotAt(0).ShopItem();
    if (step == "物品放置指引") return *ShopSlotAt(kTurnableOffer).ShopItem();
    if (step == "开始战斗") return game_.Find("FightSign/Fight");
    if (step == "打开图鉴") return game_.Find("HandbookButton");
    if (step == "点击排行榜") return game_.Find("RankingButton");
    if (step == "查看伤害数字") return *game_.Find<RankingPanel>().RoundDamageToggle;
    if (step == "锁定商店物品") return FirstLockable().GetTutorialCostTagTransform()->Object();
    return game_.Find("Tray");
}

void GuideFollower::Obey(const std::string& step) {
    if (step == "物品放置指引") return Buy(ShopSlotAt(kTurnableOffer).ShopItem(), 2);
    if (step == "放置道具") return Buy(CheapestOffer());
    if (step == "旋转物品指引") return TurnWhatWasBought();
    if (step == "开始战斗" || step == "打开图鉴" || step == "点击排行榜" || step == "锁定商店物品")
        return game_.Click(Target());
    if (step == "关闭图鉴") return game_.Click(*game_.Find<HandBookPanel>().closeButton);
    if (step == "关闭排行榜") return game_.PressKey(key::kEscape);
    if (step == "清除障碍物") return game_.Click(*game_.World().FindFirst<ObstacleBase>());
    if (step == "移动玩家") {
        for (const char direction : {'w', 'a', 's', 'd'}) game_.PressKey(direction);
    } else if (step == "合成储物箱物品") {
        // With fewer than two items in the box nothing is dragged, and the step is tried again
        // next turn.
        game_.Run(3);
        if (const auto gifts = StorageBoxController::Instance()->Items(); gifts.size() >= 2)
            game_.Drag(*gifts[gifts.size() - 2], *gifts.back());
    } else if (const SceneObject* confirm = game_.TryFind("ButtonRow/Confirm")) {
        game_.Click(*confirm);
    } else {
        // Beside the stick, on which a finger turns no page.
        game_.Click(Aim::OnScreen({270, 470}));
    }
}

// Null when no slot has an offer, which Buy accepts. Of equal prices the earlier slot wins: 3, 2,
// 2 gives the second.
ShopItem* GuideFollower::CheapestOffer() {
    ShopItem* cheapest = nullptr;
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots())
        if (ShopItem* item = slot->ShopItem(); item && (!cheapest || item->Cost() < cheapest->Cost()))
            cheapest = item;
    return cheapest;
}

void GuideFollower::Buy(ShopItem* offer, int width) {
    // Noted even without an offer, because the turning step looks at this spot.
    bought_ = FreeSpot(width);
    if (offer) game_.Drag(*offer, Aim::InWorld({bought_.x, bought_.y}));
}

void GuideFollower::TurnWhatWasBought() {
    // Nothing lies at the spot, so there is nothing to turn and the step is confirmed instead.
    if (!UnitAtSpot(bought_)) return game_.Click(game_.Find("ButtonRow/Confirm"));
    const Aim gun = Aim::InWorld({bought_.x, bought_.y});
    game_.BeginDrag(gun);
    // The press has to fall between taking and dropping, while the unit is in the hand.
    game_.PressKey(key::kMouse1);
    game_.DragTo(gun);
    game_.Drop();
}

}  // namespace game
