#include "catalog/black_board/game_black_board.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_map_manager.h"
#include "run/hud/fight_button.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "tutorials/steps/tutorial_manager.h"

namespace game {
namespace {

class FirstRun : public PlayFixture {
protected:
    static std::string CurrentStep() {
        const TutorialStep* step = TutorialManager::Instance()->CurrentStep();
        return step ? step->stepName : "";
    }
    // Waits for the step, and takes its picture.
    void Reach(const std::string& step, double seconds = 6) {
        if (!RunUntil([&] { return CurrentStep() == step; }, seconds))
            ThrowInvalidOperation("The tutorial stands at '" + CurrentStep() + "', not at '" + step + "'.");
        Run(1.2);
        if (!pictures_.empty()) SavePicture(Format("{0}_{1:D2}", pictures_, ++pictureCount_));
    }
    void ClickOn() { Click(Aim::OnScreen({200, 300})); }
    bool CanFight() { return Find<FightButton>().CanStartCombat(); }

    void HearTheStory(const PlayOptions& options = {}) {
        StartAtTitle(*this, options, true);
        Click(Find("Entries/Start"));
        WaitForScene(*this, TransitionManager::Instance()->gameplayIndex);
        for (const char* step : {"前景提要", "勇者来袭", "守护龙龙", "商店介绍"}) {
            Reach(step);
            EXPECT_FALSE(CanFight());
            ClickOn();
        }
    }
    static ShopSlot& Slot(std::size_t index) { return *ShopController::Instance()->Slots().at(index); }
    static Aim FreeCell() {
        for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index)
            if (const Vector2Int cell = Board().IndexToGridPos(index); !UnitOnCell(cell))
                return AimAtCell(cell);
        ThrowInvalidOperation("The board is full.");
    }
    void SkipToShop(std::int32_t round) {
        LevelManager::Instance()->SkipRound(round);
        Run(2);
    }

    std::string pictures_;

private:
    int pictureCount_ = 0;
};

TEST_F(FirstRun, WhoeverFollowsTheScreenGetsToTheFourthFight) {
    pictures_ = "tutorial";
    HearTheStory();
    Reach("物品放置指引");
    const Aim gun = FreeCell();
    Drag(*Slot(0).ShopItem(), gun);
    Reach("旋转物品指引");
    BeginDrag(gun);
    PressKey(key::kMouse1);
    DragTo(gun);
    Drop();
    Reach("开始战斗");
    StartFight(*this);
    Reach("移动玩家");
    Reach("清除障碍物");
    Click(*World().FindFirst<ObstacleBase>());
    Step(2);
    EXPECT_EQ(CurrentStep(), "");
    WinFight(*this);
    PlayToNextShop(*this);

    Reach("放置道具");
    Drag(*Slot(1).ShopItem(), FreeCell());
    Reach("规划防线");
    ClickOn();
    Reach("打开图鉴");
    Click(Find("HandbookButton"));
    Reach("关闭图鉴");
    Click(Find("HandbookUI/Content/Close"));
    Reach("点击排行榜");
    EXPECT_FALSE(CanFight());
    Click(Find("RankingButton"));
    Reach("查看伤害数字");
    Click(Find("ButtonRow/Confirm"));
    Reach("关闭排行榜");
    PressKey(key::kEscape);
    StartFight(*this);
    Reach("清除障碍物");
    WinFight(*this);
    PlayToNextShop(*this);

    Reach("储藏箱提示");
    ClickOn();
    Reach("合成物品");
    Click(Find("ButtonRow/Confirm"));
    Reach("合成储物箱物品");
    Run(3);
    const std::vector<StorageBoxItem*> gifts = StorageBoxController::Instance()->Items();
    ASSERT_EQ(gifts.size(), 2u);
    Drag(*gifts[0], *gifts[1]);
    Reach("锁定商店物品");
    for (std::size_t i = 0; !CurrentStep().empty(); ++i)
        Click(Slot(i).GetTutorialCostTagTransform()->Object());
    StartFight(*this);
    WinFight(*this);
    PlayToNextShop(*this);

    Reach("连接道具与枪械");
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 2u);
    Click(Find("ButtonRow/Confirm"));
    EXPECT_FALSE(GuideSystemToggleResolver::IsGuideTutorialCompleted());
    StartFight(*this);
    EXPECT_TRUE(GuideSystemToggleResolver::IsGuideTutorialCompleted());
    EXPECT_FALSE(GameBlackBoard::Instance()->GuideSystemEnabled);
}

TEST_F(FirstRun, WithoutCoinsThePlayerIsStillLetThrough) {
    pictures_ = "tutorial_narrow";
    HearTheStory({.width = 1024, .height = 768, .language = "zh-Hans"});
    Reach("物品放置指引");
    Run(3);
    CoinManager::Instance()->SetCoin(0);
    Reach("旋转物品指引", 3);
    Reach("开始战斗", 25);
    EXPECT_TRUE(CanFight());
}

TEST_F(FirstRun, ASoldGiftComesBack) {
    HearTheStory();
    SkipToShop(2);
    ClickOn();
    Reach("合成物品");
    Click(Find("ButtonRow/Confirm"));
    Run(4);
    Drag(*StorageBoxController::Instance()->Items().at(0), Find("SellSlot"));
    Run(2);
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 2u);
    EXPECT_EQ(CurrentStep(), "合成储物箱物品");
}

TEST_F(FirstRun, AContinuedRunSkipsTheStoryAndGoesOn) {
    HearTheStory();
    Run(2);
    StartAtTitle(*this, {.width = 2520, .height = 1080}, true);
    Click(Find("Entries/Continue"));
    WaitForScene(*this, TransitionManager::Instance()->gameplayIndex);
    pictures_ = "tutorial_wide";
    Reach("商店介绍");
    ClickOn();
    Reach("物品放置指引");
    Drag(*Slot(0).ShopItem(), FreeCell());
    Reach("开始战斗", 25);
    StartFight(*this);
}

}  // namespace
}  // namespace game
