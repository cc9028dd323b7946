#include "catalog/black_board/game_black_board.h"
#include "catalog/records/skill_data.h"
#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "economy/shop_item.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/scope_exit.h"
#include "engine/base/test_mode.h"
#include "engine/input/input.h"
#include "engine/render/bitmap.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/toggle.h"
#include "engine/window/key_layout.h"
#include "field/entities/field_item.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/hud/fight_button.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_option_ui.h"
#include "testing/finger_fixture.h"
#include "testing/guide_follower.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"
#include "testing/play_units.h"
#include "tutorials/dialogue/dialogue_panel.h"
#include "tutorials/first_run/shop_tutorials.h"
#include "tutorials/guide_system_toggle_resolver.h"
#include "tutorials/steps/tutorial_manager.h"
#include "tutorials/steps/tutorial_modules.h"
#include "tutorials/steps/tutorial_runner.h"
#include "ui/hud/item_status_bar_damage_display_settings.h"
#include "ui/recipe_help/hover_combine_recipe_panel.h"
#include "ui/recipe_help/quick_combine_preview.h"
#include "ui/settlement/ranking_panel.h"
#include "ui/tooltips/tooltip_manager.h"
#include "ui/tooltips/tooltip_trigger.h"
#include "ui/widgets/joystick/virtual_joystick.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using Names = std::vector<std::string>;

const Names kAllSteps{"前景提要",     "勇者来袭",   "守护龙龙",      "商店介绍",   "物品放置指引",
                      "旋转物品指引", "开始战斗",   "移动玩家",      "清除障碍物", "放置道具",
                      "规划防线",     "打开图鉴",   "关闭图鉴",      "点击排行榜", "查看伤害数字",
                      "关闭排行榜",   "清除障碍物", "储藏箱提示",    "合成物品",   "合成储物箱物品",
                      "锁定商店物品", "信物介绍",   "连接道具与枪械"};

class FirstRun : public PlayFixture {
protected:
    static TutorialStep* Current() { return TutorialManager::Instance()->CurrentStep(); }
    static std::string CurrentStep() { return GuideFollower::CurrentStep(); }
    bool CanFight() { return Find<FightButton>().CanStartCombat(); }
    static std::vector<StorageBoxItem*> Stored() { return StorageBoxController::Instance()->Items(); }

    void Begin(const PlayOptions& options = {}) {
        options_ = options;
        StartAtTitle(*this, options, true);
        Click(Find(TryFind("Entries/Continue") && hasSavedRun_ ? "Entries/Continue" : "Entries/Start"));
        WaitForScene(*this, TransitionManager::Instance()->gameplayIndex);
    }
    void QuitAndContinue() {
        hasSavedRun_ = LevelManager::Instance()->Round() >= 0;
        Begin(options_);
    }

    Names Follow(FunctionRef<void()> atStep, const std::string& until = "") {
        return follower_.Follow(
            atStep, [this] { GoOnUnguided(); }, until);
    }
    void FollowTo(const std::string& step) {
        Follow([] {}, step);
    }

    Rect ScreenRect(const SceneObject& object) {
        const auto corners = object.Transform().TryRect()->WorldCorners();
        Camera* camera = CameraOf(object.Transform());
        const Vector2 one = WorldToScreen(camera, corners[0]), other = WorldToScreen(camera, corners[2]);
        // An arrow may stand on its head.
        return Rect::FromMinMax({std::min(one.x, other.x), std::min(one.y, other.y)},
                                {std::max(one.x, other.x), std::max(one.y, other.y)});
    }

    // Of what the player works with.
    void ExpectNothingIsHiddenBy(const Rect& box) {
        for (const SkillItemUI* slot : World().FindAll<SkillItemUI>())
            EXPECT_FALSE(box.Overlaps(ScreenRect(slot->Object()))) << slot->Object().Path();
        for (const SkillOptionUI* card : OfferedCards(*this))
            EXPECT_FALSE(box.Overlaps(ScreenRect(card->Object()))) << card->SkillData()->ID;
        for (const FieldItem* item : World().FindAll<FieldItem>()) {
            const Bounds body = item->sr->Bounds();
            const Camera& camera = *World().Module<Cameras>().Main();
            EXPECT_FALSE(box.Overlaps(Rect::FromMinMax(camera.WorldToScreen(body.Min()).XY(),
                                                       camera.WorldToScreen(body.Max()).XY())))
                << item->Object().Path();
        }
        if (const SceneObject* counter = TryFind("ShopPanel/SellSlot"))
            EXPECT_FALSE(box.Overlaps(ScreenRect(*counter)));
    }

    Rect PopupBox() { return ScreenRect(Current()->FindModule<PopupModule>()->View()->Object()); }
    // Neither it nor the popup covers the other.
    void ExpectWhole(const SceneObject* thing) {
        if (thing && thing->IsActive())
            EXPECT_FALSE(PopupBox().Overlaps(ScreenRect(*thing))) << thing->Path();
    }
    void ExpectTheSignsForTheEnemiesAreWhole() {
        for (const auto& sign : Find<EnemySpawnPointTipManager>().ActiveTips()) {
            ExpectWhole(&sign->body->Object());
            ExpectWhole(sign->arrowAnchor->FindChild("Picture"));
        }
    }
    void ExpectRoomForTheTipOfEachSkill() {
        const Aim before = Aim::OnScreen(Input::Shared().Pointer());
        for (const SkillItemUI* slot : World().FindAll<SkillItemUI>()) {
            MoveTo(*slot);
            Run(0.6);
            ExpectWhole(slot->tooltip.Get());
            ExpectWhole(slot->skillBondHintPanel.Get());
        }
        MoveTo(before);
        Run(0.6);
    }

    // The popup is whole on the screen and clear of the tooltip, and the arrow leads to what its text speaks
    // of.
    void JudgeTheScreen() {
        SCOPED_TRACE(CurrentStep());
        // A tooltip comes once the pointer has rested.
        Run(0.6);
        const Rect screen{0, 0, static_cast<float>(options_.width), static_cast<float>(options_.height)};
        const auto& popup = dynamic_cast<TutorialPopupUI&>(*Current()->FindModule<PopupModule>()->View());
        const Rect box = ScreenRect(popup.Object());
        EXPECT_TRUE(screen.Contains(box.Min()) && screen.Contains(box.Max()));
        EXPECT_GT(popup.contentText->Text().size(), 20u);
        // Whoever buys looks at the coins.
        EXPECT_FALSE(box.Overlaps(ScreenRect(Find("Wallet/Coins"))));
        if (TooltipTrigger::CanShowTooltipByHover()) ExpectNothingIsHiddenBy(box);
        if (const TooltipDisplayer* tip = TooltipManager::Instance()->CurrentTooltipDisplayer();
            tip && tip->IsShown())
            EXPECT_FALSE(box.Overlaps(ScreenRect(*tip->UIPanel)));

        ExpectTheSignsForTheEnemiesAreWhole();
        ExpectWhole(TryFind("SkipTutorial"));
        ExpectRoomForTheTipOfEachSkill();

        const auto* arrow = Current()->FindModule<ArrowModule>();
        if (!arrow) return;
        const engine::Transform& view = arrow->View()->Transform();
        const Vector2 tail = Aim(view.Object()).Pixel(World()),
                      way = follower_.Target().Pixel(World()) - tail;
        const Vector2 heading =
            (WorldToScreen(CameraOf(view), view.PointToWorld({0, 48})) - tail).Normalized();
        EXPECT_TRUE(screen.Contains(tail));
        EXPECT_GT(Dot(heading, way.Normalized()), 0.9f);
        EXPECT_LT(way.Length(), screen.height * 0.3f);
    }

    PlayOptions options_;

private:
    void GoOnUnguided() {
        const auto state = LevelManager::CurrentState();
        if (state == LevelState::Shop) return StartFight(*this);
        if (state == LevelState::Combat) {
            WinFight(*this);
            if (LevelManager::Instance()->Round() == 2) return OpenChest(*this, true);
        }
        if (!OfferedCards(*this).empty()) TakeCard(*this);
        PlayToNextShop(*this);
    }

    GuideFollower follower_{*this};
    bool hasSavedRun_ = false;
};

TEST_F(FirstRun, WhatThePrincessSaysBesideAPageCanBeRead) {
    Begin();
    FollowTo("移动玩家");
    Run(3);
    PlayerController& princess = *PlayerController::MainPlayer();
    const Camera& camera = *World().Module<Cameras>().Main();
    for (const Vector2 place : {Vector2{0.5f, -0.2f}, {1.1f, 0.3f}, {1.1f, 0.8f}}) {
        SCOPED_TRACE(Format("{0}, {1}", place.x, place.y));
        const Rect page = PopupBox();
        princess.TeleportTo(camera.ScreenToWorld(Vector3(page.Min() + page.Size() * place)).XY());
        Run(0.5);
        Find<DialoguePanel>().StopAllTracks();
        Find<DialoguePanel>().ShowLine("Test", "I don't need rescuing, thank you!", princess.Object(), {});
        Run(2);
        ExpectWhole(&Find("Bubble_Test/Body/Bounce/Plate"));
    }
    SavePicture("tutorial_speech");
}

class FirstRunOnScreens : public FirstRun, public ::testing::WithParamInterface<PlayOptions> {};

TEST_P(FirstRunOnScreens, WhoeverFollowsTheScreenGetsToTheFourthFight) {
    Begin(GetParam());
    const std::map<std::string, std::string> firstOffers{
        {"商店介绍", "T_Pistol"}, {"放置道具", "P_AlloyArmorPlate"}, {"储藏箱提示", "P_HandGrenade"}};
    int count = 0;
    const Names shown = Follow([&] {
        JudgeTheScreen();
        if (const auto offer = firstOffers.find(CurrentStep()); offer != firstOffers.end())
            EXPECT_EQ(ShopSlotAt(0).ShopItem()->ID(), offer->second);
        for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots())
            EXPECT_EQ(slot->tutorialMark->IsActive(),
                      CurrentStep() == "锁定商店物品" && slot->ShopItem() && !slot->HasDiscount());
        if (LevelManager::CurrentState() != LevelState::Combat && CurrentStep() != "信物介绍")
            EXPECT_EQ(CanFight(), CurrentStep() == "开始战斗") << CurrentStep();
        if (LongTests() || options_.width == PlayOptions().width)
            SavePicture(Format("tutorial_{0}_{1}_{2:D2}", options_.language, options_.width, ++count));
    });
    EXPECT_EQ(shown, kAllSteps);
    EXPECT_EQ(LevelManager::Instance()->Round(), 3);
    EXPECT_TRUE(GuideSystemToggleResolver::IsGuideTutorialCompleted());
    // What the two gifts made, and the connector.
    EXPECT_EQ(Stored().size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(, FirstRunOnScreens,
                         ::testing::Values(PlayOptions{},
                                           PlayOptions{.width = 1024, .height = 768, .language = "zh-Hans"},
                                           PlayOptions{.width = 1680, .height = 720}),
                         [](const auto& row) { return "Width" + std::to_string(row.param.width); });

TEST_F(FirstRun, WhoeverHasNoGunIsOfferedOneBesideTheCharms) {
    Begin();
    FollowTo("商店介绍");
    LevelManager::Instance()->SkipRound(1);
    FollowTo("放置道具");
    EXPECT_EQ(ShopSlotAt(0).ShopItem()->ID(), "P_AlloyArmorPlate");
    EXPECT_EQ(ShopSlotAt(1).ShopItem()->ID(), "T_Pistol");
}

TEST_F(FirstRun, WhoeverSpendsEveryCoinIsLetThrough) {
    Begin();
    Follow([&] { CoinManager::Instance()->SetCoin(0); });
}

TEST_F(FirstRun, WhoeverOpensWindowsIsLetThrough) {
    Begin();
    Follow([&] {
        for (const std::int32_t key : {key::kTab, key::kEscape}) {
            PressKey(key);
            Run(0.5);
            if (TimeManager::Instance()->IsPaused()) PressKey(key::kEscape);
            Run(0.5);
        }
    });
    EXPECT_EQ(TimeManager::Instance()->TimeScale(), 1);
}

TEST_F(FirstRun, WhoeverQuitsAtEveryStepIsLetThrough) {
    Begin();
    Follow([&] {
        QuitAndContinue();
        Run(1.2);
    });
    // Neither the connector nor the two gifts are given twice.
    EXPECT_EQ(Stored().size(), 2u);
}

TEST_F(FirstRun, AWindowHidesTheGuidesThatItCoversAndItsClicksTurnNoPage) {
    Begin();
    const auto isShown = [] { return Current()->FindModule<PopupModule>()->View()->Object().IsActive(); };
    for (const char* step : {"前景提要", "商店介绍"}) {
        FollowTo(step);
        for (const std::int32_t key : {key::kEscape, key::kTab}) {
            PressKey(key);
            Run(0.5);
            ASSERT_TRUE(TimeManager::Instance()->IsPaused());
            EXPECT_FALSE(isShown());
            Click(Aim::OnScreen({20, 600}));
            PressKey(key::kEscape);
            Run(0.5);
            EXPECT_TRUE(isShown());
            EXPECT_EQ(CurrentStep(), step);
        }
    }
}

TEST_F(FirstRun, ThePopupSpeaksOfKeysOrOfFingersAsThePlayerChanges) {
    Begin();
    FollowTo("旋转物品指引");
    const auto text = [] {
        return dynamic_cast<TutorialPopupUI&>(*Current()->FindModule<PopupModule>()->View())
            .contentText->Text();
    };
    const std::string ofKeys = text();
    Tap(Aim::OnScreen({20, 600}));
    Step();
    EXPECT_NE(text(), ofKeys);
    MoveTo(Aim::OnScreen({40, 600}));
    Step();
    EXPECT_EQ(text(), ofKeys);
}

struct KeyboardLayout {
    const char* name;
    // At the places of W, A, S, D and R.
    std::u32string_view printed;
    Names named;
};
const KeyboardLayout kKeyboardLayouts[] = {
    {"American", U"wasdr", {"W", "A", "S", "D", "R"}}, {"French", U"zqsdr", {"Z", "Q", "S", "D", "R"}},
    {"German", U"wasdr", {"W", "A", "S", "D", "R"}},   {"Dvorak", U",aoep", {"\",\"", "A", "O", "E", "P"}},
    {"Hebrew", U"'שדגר", {"W", "ש", "ד", "ג", "ר"}},   {"Russian", U"цфывк", {"Ц", "Ф", "Ы", "В", "К"}}};

TEST_F(FirstRun, TheFourKeysAtTheLeftHandWalkAndHaveTheirOwnNamesOnEveryLayout) {
    Begin();
    const auto text = [] {
        return PlainText(dynamic_cast<TutorialPopupUI&>(*Current()->FindModule<PopupModule>()->View())
                             .contentText->Text());
    };
    const auto use = [](const KeyboardLayout& layout) {
        KeyLayout::Signs signs;
        for (std::size_t i = 0; i < layout.printed.size(); ++i)
            signs[std::string_view("wasdr")[i]] = layout.printed[i];
        KeyLayout::Shared().Set(std::move(signs));
    };
    FollowTo("旋转物品指引");
    for (const KeyboardLayout& layout : kKeyboardLayouts) {
        use(layout);
        EXPECT_NE(text().find("press " + layout.named[4] + " while"), std::string::npos) << text();
    }
    FollowTo("移动玩家");
    const engine::Transform& princess = PlayerController::MainPlayer()->Transform();
    for (const KeyboardLayout& layout : kKeyboardLayouts) {
        SCOPED_TRACE(layout.name);
        use(layout);
        const Names& keys = layout.named;
        EXPECT_NE(text().find(Format("Walk with {0}, {1}, {2} and {3}.", keys[0], keys[1], keys[2], keys[3])),
                  std::string::npos)
            << text();
        for (const auto& [place, way] : {std::pair{'w', Vector2{0, 1}}, {'s', {0, -1}}}) {
            const Vector2 before = princess.Position().XY();
            HoldKey(place);
            Run(0.2);
            ReleaseKey(place);
            EXPECT_GT(Dot(princess.Position().XY() - before, way), 0.1f) << place;
        }
    }
    for (const auto& [place, way] : {std::pair{'a', Vector2{-1, 0}}, {'d', {1, 0}}}) {
        const Vector2 before = princess.Position().XY();
        HoldKey(place);
        Run(0.2);
        ReleaseKey(place);
        EXPECT_GT(Dot(princess.Position().XY() - before, way), 0.1f) << place;
    }
}

TEST_F(FirstRun, EachPageStaysUntilASlowReaderIsThrough) {
    Begin();
    Follow([&] {
        const std::string step = CurrentStep();
        const auto& popup = dynamic_cast<TutorialPopupUI&>(*Current()->FindModule<PopupModule>()->View());
        Run(SecondsToRead(popup.contentText->Text()));
        EXPECT_EQ(CurrentStep(), step);
    });
}

TEST_F(FirstRun, NoPageTurnsWhileThePlayerLooksAway) {
    Begin();
    std::string last;
    Follow([&] {
        const std::string step = CurrentStep();
        // A fight goes on, and its second page comes again in the next one.
        const bool isFight = LevelManager::CurrentState() == LevelState::Combat;
        if (std::exchange(last, step) == "移动玩家") return;
        Run(isFight ? 18 : 60);
        EXPECT_EQ(CurrentStep(), step);
    });
}

TEST_F(FirstRun, WhoeverHasReadAPageNeedNotDoWhatItSays) {
    Begin();
    Follow([&] {
        const SceneObject* button = TryFind("ButtonRow/Confirm");
        if (!button) return;
        const std::string step = CurrentStep();
        Click(*button);
        Run(0.5);
        EXPECT_NE(CurrentStep(), step);
    });
    EXPECT_TRUE(GuideSystemToggleResolver::IsGuideTutorialCompleted());
}

TEST_F(FirstRun, ThePageOnTokensGoesWithTheChoice) {
    Begin();
    FollowTo("信物介绍");
    Click(*OfferedCards(*this).at(0));
    Run(0.5);
    EXPECT_FALSE(ScreenRect(Current()->FindModule<PopupModule>()->View()->Object())
                     .Overlaps(ScreenRect(Find("Content/Confirm"))));
    Click(Find("Content/Confirm"));
    Run(0.5);
    EXPECT_EQ(CurrentStep(), "");
}

TEST_F(FirstRun, ANewPlayerSeesWhatEachGunDoesUntilHeSwitchesItOff) {
    using Settings = ItemStatusBarDamageDisplaySettings;
    Begin();
    EXPECT_TRUE(Settings::ShowRoundDamage());
    FollowTo("查看伤害数字");
    Run(0.5);
    SavePicture("tutorial_ranking");
    Click(*Find<RankingPanel>().RoundDamageToggle);
    QuitAndContinue();
    EXPECT_FALSE(Settings::ShowRoundDamage());
    // A profile from before, whose player has never touched the switch.
    Preferences::Shared().Delete(Settings::PrefShowRoundDamage);
    QuitAndContinue();
    EXPECT_FALSE(Settings::ShowRoundDamage());
}

TEST_F(FirstRun, TheSecondShopsGuideCanBeSkipped) {
    Begin();
    FollowTo("关闭图鉴");
    EXPECT_EQ(TryFind("SkipTutorial"), nullptr);
    FollowTo("点击排行榜");
    SavePicture("tutorial_skip");
    EXPECT_FALSE(CanFight());
    Click(Find("SkipTutorial"));
    EXPECT_EQ(CurrentStep(), "");
    EXPECT_EQ(TryFind("SkipTutorial"), nullptr);
    EXPECT_TRUE(RunUntil([&] { return CanFight(); }));
}

TEST_F(FirstRun, WhoeverSkipsTheGuideIsAskedAgainOnlyForWhatIsNew) {
    Begin();
    FollowTo("商店介绍");
    EXPECT_EQ(TryFind("SkipTutorial"), nullptr);
    const auto skip = [&] {
        SCOPED_TRACE(CurrentStep());
        ASSERT_FALSE(CanFight());
        Run(0.5);
        SavePicture(Format("tutorial_skip_{0}", LevelManager::Instance()->Round() + 1));
        Click(Find("SkipTutorial"));
        EXPECT_EQ(CurrentStep(), "");
        EXPECT_EQ(TryFind("SkipTutorial"), nullptr);
    };
    const auto skipShop = [&](std::int32_t round) {
        ASSERT_TRUE(RunUntil([&] { return CurrentStep() != ""; }));
        EXPECT_EQ(LevelManager::Instance()->Round(), round);
        ASSERT_NO_FATAL_FAILURE(skip());
        EXPECT_TRUE(RunUntil([&] { return CanFight(); }));
    };
    // The same run, continued.
    QuitAndContinue();
    ASSERT_NO_FATAL_FAILURE(skipShop(0));

    const auto lose = [&] {
        Hurt(DragonUnit().Get<TowerBase>(), 100'000);
        WaitForState(*this, LevelState::Settlement);
        Quit();
    };
    const auto skipStory = [&] {
        Begin();
        ASSERT_TRUE(RunUntil([&] { return CurrentStep() != ""; }));
        ASSERT_NO_FATAL_FAILURE(skip());
    };
    // One no is enough for all that he has seen; what is new is still shown to him.
    const auto expectNoGuide = [&] {
        ASSERT_TRUE(RunUntil([&] { return CanFight(); }));
        Run(1);
        EXPECT_EQ(CurrentStep(), "");
    };
    StartFight(*this);
    ASSERT_TRUE(RunUntil([&] { return CurrentStep() != ""; }));
    lose();
    ASSERT_NO_FATAL_FAILURE(skipStory());
    ASSERT_NO_FATAL_FAILURE(expectNoGuide());
    for (std::int32_t round = 1; round < 4; ++round) {
        LevelManager::Instance()->SkipRound(round);
        ASSERT_NO_FATAL_FAILURE(skipShop(round));
    }
    // Not into the fourth fight, which ends the guide for good.
    Quit();
    ASSERT_NO_FATAL_FAILURE(skipStory());
    ASSERT_NO_FATAL_FAILURE(expectNoGuide());
    StartFight(*this);
    Run(4);
    EXPECT_EQ(CurrentStep(), "");
    for (std::int32_t round = 1; round < 4; ++round) {
        LevelManager::Instance()->SkipRound(round);
        ASSERT_NO_FATAL_FAILURE(expectNoGuide());
    }
    EXPECT_EQ(Stored().size(), 3u) << "Its gifts come all the same.";
}

TEST_F(FirstRun, WhoeverSkipsTheThirdShopsGuideHasItsGiftsAllTheSame) {
    Begin();
    FollowTo("商店介绍");
    // From now on he may skip.
    QuitAndContinue();
    LevelManager::Instance()->SkipRound(2);
    for (const char* step : {"储藏箱提示", "合成物品", "合成储物箱物品"}) {
        SCOPED_TRACE(step);
        FollowTo(step);
        Click(Find("SkipTutorial"));
        Run(2);
        std::vector<std::string> gifts;
        for (const StorageBoxItem* item : Stored()) gifts.push_back(item->ID());
        EXPECT_THAT(gifts, testing::UnorderedElementsAre("P_TransparentCrystal", "P_SparkleFiber"));
        // Back to the beginning of this shop.
        QuitAndContinue();
    }
}

TEST_F(FirstRun, ASoldGiftComesBack) {
    Begin();
    FollowTo("合成储物箱物品");
    Run(3);
    Drag(*Stored().at(0), Find("SellSlot"));
    Run(2);
    EXPECT_EQ(Stored().size(), 2u);
    EXPECT_EQ(CurrentStep(), "合成储物箱物品");
    Drag(*Stored().at(0), *Stored().at(1));
    EXPECT_EQ(CurrentStep(), "锁定商店物品");
}

TEST_F(FirstRun, AGiftThatIsJoinedWithSomethingElseComesBack) {
    Begin();
    FollowTo("合成储物箱物品");
    Run(3);
    CoinManager::Instance()->SetCoin(3);
    StockShop(*this, {"P_GlassBottle"});
    Drag(*ShopSlotAt(0).ShopItem(), *Stored().at(0));
    Run(3);
    EXPECT_EQ(CurrentStep(), "合成储物箱物品");
    std::map<std::string, StorageBoxItem*> stored;
    for (StorageBoxItem* item : Stored()) stored[item->ID()] = item;
    ASSERT_THAT(stored, testing::UnorderedElementsAre(testing::Key("P_CrystalGlass"),
                                                      testing::Key("P_TransparentCrystal"),
                                                      testing::Key("P_SparkleFiber")));
    Drag(*stored["P_TransparentCrystal"], *stored["P_SparkleFiber"]);
    EXPECT_EQ(CurrentStep(), "锁定商店物品");
}

TEST_F(FirstRun, ThePopupMakesWayForTheTooltipOfEveryOffer) {
    Begin();
    FollowTo("放置道具");
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots()) {
        MoveTo(*slot->ShopItem());
        Run(1);
        ASSERT_TRUE(TooltipManager::Instance()->CurrentTooltipDisplayer());
        JudgeTheScreen();
        if (slot == &ShopSlotAt(1)) SavePicture("tutorial_tooltip");
    }
}

TEST_F(FirstRun, ThePopupMakesWayForTheRecipesOfAnItem) {
    Begin();
    FollowTo("规划防线");
    const auto& recipes = Find<HoverCombineRecipePanel>();
    for (const TowerBase* gun : World().FindAll<TowerBase>()) {
        if (gun->IsBasement()) continue;
        MoveTo(*gun);
        Run(0.6);
        HoldKey(key::kLeftAlt);
        Run(0.8);
        ASSERT_TRUE(recipes.IsShowing());
        ExpectWhole(recipes.panelVisualRoot.Get());
        SavePicture("tutorial_recipes");
        ReleaseKey(key::kLeftAlt);
    }
}

TEST_F(FirstRun, ThePopupMakesWayForWhatTheTwoGiftsMake) {
    Begin();
    FollowTo("合成储物箱物品");
    Run(3);
    BeginDrag(*Stored().at(0));
    DragTo(*Stored().at(1));
    Run(1);
    SavePicture("tutorial_combine");
    const auto& preview = Find<QuickCombinePreviewPanel>();
    ASSERT_TRUE(preview.IsShowing());
    ExpectWhole(preview.panelRect.Get());
    ExpectWhole(TooltipManager::Instance()->geneTooltipDisplayer->UIPanel.Get());
    Drop();
    Run(1);
}

TEST_F(FirstRun, TheButtonThatSkipsHidesNothingOfWhatADragWouldMake) {
    Begin();
    FollowTo("点击排行榜");
    StockShop(*this, {"T_Pistol"});
    const Vector2 spot = FreeSpot();
    BuyOnto(*this, "T_Pistol", spot);
    StockShop(*this, {"T_Pistol"});
    BeginDrag(*ShopSlotAt(0).ShopItem());
    DragTo(Aim::InWorld(spot));
    Run(1);
    ASSERT_TRUE(Find<QuickCombinePreviewPanel>().IsShowing());
    SavePicture("tutorial_preview");
    const Rect card = ScreenRect(*Find<QuickCombinePreviewPanel>().panelRect);
    const Bitmap beside = Picture();
    Find("SkipTutorial").SetActive(false);
    const Bitmap alone = Picture();
    ASSERT_NE(beside, alone);
    int changed = 0;
    for (int y = static_cast<int>(card.y) + 8; y < card.YMax() - 8; ++y)
        for (int x = static_cast<int>(card.x) + 8; x < card.XMax() - 8; ++x)
            changed += beside.At(x, y) != alone.At(x, y);
    EXPECT_EQ(changed, 0);
}

// Whoever clicks page after page has read none of them, and the shop comes up under his pointer.
TEST_F(FirstRun, AClickThatGoesOnBuysNoRerollAndKeepsNoOffer) {
    Begin();
    bool isFirstAtPrice = false;
    for (const char* step : {"商店介绍", "规划防线", "储藏箱提示"}) {
        SCOPED_TRACE(step);
        FollowTo(step);
        Run(0.5);
        CoinManager& wallet = *CoinManager::Instance();
        wallet.SetCoin(5);
        const Aim price = *ShopSlotAt(0).costButton, reroll = *ShopController::Instance()->RefreshBtn();
        isFirstAtPrice = !isFirstAtPrice;
        Click(isFirstAtPrice ? price : reroll);
        EXPECT_NE(CurrentStep(), step);
        Click(price);
        Click(reroll);
        EXPECT_FALSE(ShopSlotAt(0).Locked());
        EXPECT_EQ(wallet.Coin(), 5);
        Run(0.5);
        Click(reroll);
        EXPECT_EQ(wallet.Coin(), 4);
    }
}

TEST_F(FirstRun, ThePopupLeavesTheStickToTheFinger) {
    PlayByFinger(true);
    const ScopeExit putDown([] { PlayByFinger(false); });
    Begin();
    int count = 0;
    Follow([&] {
        SCOPED_TRACE(CurrentStep());
        if (!InputHelper::IsTouchInUse() || GameplayInputGate::IsLocked()) return;
        // The last page is too tall to stand above it.
        if (CurrentStep() != kAllSteps.back()) ExpectWhole(Find<VirtualJoystick>().bg.Get());
        ++count;
    });
    EXPECT_GE(count, 12);
}

// And of its own arrow, and of the storage box, where the gifts lie, also when the board beside it is full.
TEST_F(FirstRun, ThePopupStandsClearOfWhereverTheEnemiesComeFrom) {
    Begin();
    for (const std::string step : {"商店介绍", "规划防线", "储藏箱提示", "连接道具与枪械"}) {
        SCOPED_TRACE(step);
        FollowTo(step);
        if (step == kAllSteps.back())
            for (const Vector2 way : {Vector2{1.5f, 0}, {0, -1.5f}, {1.5f, -1.5f}, {2, -2.5f}})
                PutUnitNear(*this, "T_AK47", DragonUnit().Transform().Position().XY() + way);
        EnemySpawnPointTipUI& sign = *Find<EnemySpawnPointTipManager>().ActiveTips().front();
        for (int degrees = 0; degrees < 360; degrees += 4) {
            SCOPED_TRACE(degrees);
            sign.Initialize(static_cast<float>(degrees), {});
            Run(0.5);
            ExpectTheSignsForTheEnemiesAreWhole();
            ExpectWhole(TryFind("StoragePanel"));
            for (const TutorialArrowUI* arrow : World().FindAll<TutorialArrowUI>())
                ExpectWhole(&arrow->arrowImage->Object());
        }
    }
}

TEST_F(FirstRun, NoTooltipOfAUnitCoversThePopup) {
    Begin();
    FollowTo("旋转物品指引");
    for (int column = 0; column < Board().mapSize.x; ++column)
        for (const int row : {2, 5}) {
            const GridTile* tile = Board().GetTileByGridPos({column, row});
            if (tile && !tile->gridUnit) PutUnit(*this, "T_Pistol", {column, row});
            if (!UnitOnCell({column, row}) || !UnitOnCell({column, row})->TryGet<TowerBase>()) continue;
            MoveTo(AimAtCell({column, row}));
            JudgeTheScreen();
        }
    EXPECT_GE(World().FindAll<TowerBase>().size(), 6u);
}

// The pointer still rests on what was bought, whose tooltip goes to the other side for the new page.
// The last one has sent the popup away, which is about to come back.
TEST_F(FirstRun, ATooltipStandsAtOnceWhereItLeavesThePopupItsPlace) {
    Begin();
    FollowTo("储藏箱提示");
    PutUnit(*this, "P_Spring", {1, 5});
    const auto left = [&] {
        const TooltipDisplayer* tip = TooltipManager::Instance()->CurrentTooltipDisplayer();
        return tip && tip->IsShown() ? ScreenRect(*tip->UIPanel).x : 0;
    };
    for (const Ref<ShopSlot>& slot : ShopController::Instance()->Slots())
        for (const FieldItem* item : World().FindAll<FieldItem>()) {
            if (!slot->ShopItem() || item->gridUnit->UnitType() == GridUnitType::Basement) continue;
            MoveTo(*slot->ShopItem());
            Run(0.7);
            MoveTo(Aim::InWorld(item->gridUnit->CellsGroup()->GetValidWorldPos()));
            Step(2);
            const float first = left();
            Run(0.7);
            EXPECT_NEAR(left(), first, 2) << slot->ShopItem()->ID() << ", then " << item->Object().Name();
        }
}

TEST_F(FirstRun, ThePopupDoesNotStayOverTheBoardForATooltipThatHasMadeWay) {
    Begin();
    for (const char* step : {"旋转物品指引", "规划防线"}) {
        SCOPED_TRACE(step);
        FollowTo(step);
        Run(1);
        ASSERT_TRUE(TooltipManager::Instance()->CurrentTooltipDisplayer());
        const Rect box = PopupBox();
        MoveTo(Aim::OnScreen({1, 1}));
        Run(1);
        EXPECT_NEAR(box.x, PopupBox().x, 2);
    }
}

TEST_F(FirstRun, ASurvivorRunBeginsWithoutTheStory) {
    StartAtTitle(*this, {}, true);
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    ASSERT_TRUE(GameBlackBoard::Instance()->GuideSystemEnabled);
    WaitForState(*this, LevelState::Shop);
}

TEST_F(FirstRun, ATutorialWithoutItsPopupNeverTakesTheFightSign) {
    Begin();
    FollowTo("商店介绍");
    Find<ConnectorTutorialLogic>().Get<TutorialRunner>().config->phases[0].steps[0].modules.clear();
    TutorialManager::Instance()->StopTutorial();
    LevelManager::Instance()->SkipRound(3);
    EXPECT_TRUE(RunUntil([&] { return CanFight(); }));
    EXPECT_EQ(CurrentStep(), "");
}

ALSO_BY_FINGER(FirstRun, ASoldGiftComesBack);
ALSO_BY_FINGER(FirstRun, AClickThatGoesOnBuysNoRerollAndKeepsNoOffer);
LONG_ALSO_BY_FINGER(FirstRun, WhoeverSpendsEveryCoinIsLetThrough);
LONG_ALSO_BY_FINGER(FirstRun, WhoeverOpensWindowsIsLetThrough);
LONG_ALSO_BY_FINGER(FirstRun, TheSecondShopsGuideCanBeSkipped);

}  // namespace
}  // namespace game
