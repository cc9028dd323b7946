#include "skills/catalogue/skill_dice.h"

#include "economy/shop_item_pool.h"
#include "engine/base/random.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "skills/loot/fate_choice_selection_panel.h"
#include "skills/loot/skill_chest.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/skill_stage.h"

namespace game {
namespace {

class Dice : public PlayFixture {
protected:
    void SetUp() override {
        PlayFixture::SetUp();
        StartOnOpenBoard(*this);
        for (const PlacedUnit& unit : units) PutUnit(*this, unit.id, unit.cell);
        ShopItemPool::TryFind()->tokenSystemEnabled = false;
        dice = &GrantSkill(*this, "S_Dice", 2);
    }
    void Load(std::string id) {
        SkillManager::Instance()->RegisterRuntimeSkillFilter(this, [id](const SkillDataSO& record) {
            return record.SkillType != ESkillType::Active || record.ID == id;
        });
    }
    void Switch(LevelState state) {
        LevelManager::Instance()->SwitchState(state);
        Step(2);
    }

    const std::vector<PlacedUnit> units{{"T_Pistol"}, {"T_StdSentry", {1, 4}}};
    SkillStage stage{*this, units};
    Skill* dice = nullptr;
};

TEST_F(Dice, WhatItHasBecomeAddsToTheSameSkillOfThePlayer) {
    const auto strength = [&] { return stage.Stat() + stage.Stat(EUnitProperty::BulletNum); };
    for (const std::string id : {"S_DoublePop", "S_IronHourglass"}) {
        SCOPED_TRACE(id);
        Skill& own = GrantSkill(*this, id);
        Load(id);
        Switch(LevelState::Combat);
        stage.Touch();
        const float before = strength();
        own.Execute();
        const float once = strength();
        dice->Execute();
        EXPECT_GT(once, before);
        EXPECT_GT(strength(), once);
        Switch(LevelState::Shop);
        own.ResetResources();
        EXPECT_EQ(strength(), before);
    }
}

// By the scenes of the table of skills. The player's own is at its highest level, that of the Dice at its
// first.
TEST_F(Dice, WhatItHasBecomeNeverTakesFromTheSameSkillOfThePlayer) {
    const UnwatchedTime wait(*this);
    const auto outcome = [&](const SkillTrial& row, bool hasDice) {
        StartOnOpenBoard(*this);
        for (const PlacedUnit& unit : row.units) PutUnit(*this, unit.id, unit.cell);
        ShopItemPool::TryFind()->tokenSystemEnabled = false;
        GrantSkill(*this, row.id, SkillRecord(row.id).MaxStack);
        if (hasDice) GrantSkill(*this, "S_Dice");
        Load(row.id);
        Random::Shared() = Random(1);
        SkillStage scene(*this, row.units);
        return row.play(scene);
    };
    // Coal burns like the last one cast. The scenes of the other two look at only one doll, and at no more
    // than double shots.
    const std::set<std::string> others{"S_Dice", "S_Coal", "S_DecoyDoll", "S_DoublePop"};
    for (const SkillTrial& row : SkillTrials::All()) {
        if (others.contains(row.id) || SkillRecord(row.id).SkillType != ESkillType::Active) continue;
        const double alone = outcome(row, false);
        EXPECT_GE(outcome(row, true), alone - row.tolerance) << row.id;
    }
}

TEST_F(Dice, ASecondFeatherWaitsUntilSheHasDashed) {
    GrantSkill(*this, "S_Feather", 3);
    Load("S_Feather");
    stage.Fight();
    stage.StandAt({-4, 3});
    for (const float tiles : {3.5f, 4.0f}) {
        const Vector2 start = SkillStage::Princess().BodyPosition();
        stage.Cast();
        stage.SecondsWhile([] { return SkillStage::Princess().IsDashing(); });
        EXPECT_NEAR(Distance(SkillStage::Princess().BodyPosition(), start), tiles, 0.4f);
    }
}

TEST_F(Dice, EveryActiveSkillCanBeRolledAndCastAndEndsWithTheCombat) {
    for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict()) {
        if (record->SkillType != ESkillType::Active || record->DebugOnly || id == "S_Dice") continue;
        SCOPED_TRACE(id);
        const float attack = stage.Stat(), critical = stage.Stat(EUnitProperty::CriHitRate);
        Load(id);
        Switch(LevelState::Combat);
        ASSERT_EQ(dice->DisplayData(), record.Get());
        const std::weak_ptr<Skill> rolled = dice->GetResourceConsumptionSkill()->weak_from_this();
        EXPECT_EQ(rolled.lock()->Stack(), 2);
        EXPECT_TRUE(dice->CanExecute());
        stage.DummyBeside(0, 1.5f);
        stage.Item().SetHp(stage.Item().MaxHp() - 1);
        stage.Touch();
        stage.Cast();
        Run(0.3);
        Switch(LevelState::Shop);

        EXPECT_EQ(dice->DisplayData(), dice->SkillData());
        // A bomb in the air holds its skill until it lands.
        EXPECT_TRUE(RunUntil([&] { return rolled.expired(); }, 2));
        // The ingot's new numbers are for good.
        if (id == "S_GoldIngot") continue;
        EXPECT_FLOAT_EQ(stage.Stat(), attack);
        EXPECT_FLOAT_EQ(stage.Stat(EUnitProperty::CriHitRate), critical);
    }
}

TEST_F(Dice, WithoutItsTokenASkillIsNeverRolled) {
    ShopItemPool::TryFind()->tokenSystemEnabled = true;
    Load("S_MoonTray");
    Switch(LevelState::Combat);
    EXPECT_EQ(dice->DisplayData(), dice->SkillData());
    stage.Cast();

    Switch(LevelState::Shop);
    GrantSkill(*this, "S_ManaToken");
    Switch(LevelState::Combat);
    EXPECT_EQ(dice->DisplayData()->ID, "S_MoonTray");
}

TEST_F(Dice, TheKeyReachesTheGameOfARolledWhetstone) {
    Load("S_WhetstoneV2");
    stage.Fight();
    for (int presses = 0; presses < 4; ++presses) stage.Cast();
    EXPECT_GT(dice->Cooldown(), 0);
    EXPECT_FLOAT_EQ(stage.Stat(EUnitProperty::CriHitRate), 100);
}

TEST_F(Dice, TheAbacusRefreshesTheRolledSkill) {
    GrantSkill(*this, "S_WoodenAbacus");
    Load("S_Coal");
    stage.Fight();
    for (float casts = SkillRecord("S_WoodenAbacus").GetSkillAttributeValues(1)[0]; casts > 0; --casts) {
        dice->GetResourceConsumptionSkill()->SetCooldown(0);
        stage.Cast();
        EXPECT_EQ(dice->CanExecute(), casts == 1);
    }
}

TEST_F(Dice, UnderTheBondOfFateThePlayerMayKeepTheRoll) {
    GrantSkill(*this, "S_LuckyBall");
    Load("S_Coal");
    stage.Fight();
    SkillManager::Instance()->UnregisterRuntimeSkillFilter(this);
    WinFight(*this);
    Run(1.5);
    SavePicture("skills_fate_choice");
    EXPECT_TRUE(GameplayInputGate::IsLocked());
    // The question lies over every window, so none may open beneath it.
    for (const std::int32_t key : {key::kEscape, key::kTab}) {
        PressKey(key);
        Run(0.5);
        EXPECT_FALSE(TimeManager::Instance()->IsPaused());
    }
    Click(*Find<FateChoiceSelectionPanel>().confirmButton);
    Run(1);
    EXPECT_FALSE(GameplayInputGate::IsLocked());

    Switch(LevelState::Combat);
    EXPECT_EQ(dice->DisplayData()->ID, "S_Coal");
}

TEST_F(Dice, ClicksThatGoOnAfterTheFightAnswerNothing) {
    GrantSkill(*this, "S_LuckyBall");
    Load("S_Coal");
    for (const bool keeps : {false, true}) {
        stage.Fight();
        WinFight(*this);
        ASSERT_TRUE(RunUntil([] { return FateChoiceSelectionPanel::IsAsking(); }));
        const auto& panel = Find<FateChoiceSelectionPanel>();
        const Aim button = keeps ? *panel.confirmButton : *panel.skipButton;
        for (int clicks = 0; clicks < 6; ++clicks) {
            Click(button);
            Run(0.2);
        }
        EXPECT_TRUE(FateChoiceSelectionPanel::IsAsking());
        Run(0.5);
        Click(button);
        EXPECT_FALSE(FateChoiceSelectionPanel::IsAsking());
        if (!keeps) PlayToNextShop(*this);
    }
}

TEST_F(Dice, WhoeverLeavesWhileItAsksIsAskedAgainWhenHeContinues) {
    GrantSkill(*this, "S_LuckyBall");
    Load("S_Coal");
    stage.Fight();
    WinFight(*this);
    ASSERT_TRUE(RunUntil([&] { return World().FindFirst<SkillChest>() != nullptr; }));
    ASSERT_TRUE(FateChoiceSelectionPanel::IsAsking());

    Start({.scene = "MainMenu", .seed = 99});
    SaveManager::Instance()->ContinueGame();
    WaitForState(*this, LevelState::Loot);
    ASSERT_TRUE(RunUntil([] { return TransitionManager::Instance()->IsSceneRevealComplete(); }));
    Run(1.5);
    SavePicture("skills_fate_choice_again");
    ASSERT_TRUE(FateChoiceSelectionPanel::IsAsking());
    Click(*Find<FateChoiceSelectionPanel>().confirmButton);
    PlayToNextShop(*this);
    EXPECT_FALSE(FateChoiceSelectionPanel::IsAsking());
    Switch(LevelState::Combat);
    EXPECT_EQ(SkillManager::Instance()->FindSkillById("S_Dice")->DisplayData()->ID, "S_Coal");
}

// That question waits until he goes on without end, and the run is saved just before it opens.
TEST_F(Dice, TheQuestionAfterTheLastWaveOutlastsAnExitToo) {
    GrantSkill(*this, "S_LuckyBall");
    Load("S_Coal");
    LevelManager& level = *LevelManager::Instance();
    level.SkipRound(level.MaxRound() - 1);
    stage.Fight();
    WinFight(*this);
    WaitForState(*this, LevelState::Settlement);
    level.ContinueToEndlessMode();
    Run(1.5);
    ASSERT_TRUE(FateChoiceSelectionPanel::IsAsking());

    Start({.scene = "MainMenu", .seed = 99});
    SaveManager::Instance()->ContinueGame();
    WaitForState(*this, LevelState::Loot);
    EXPECT_TRUE(RunUntil([] { return FateChoiceSelectionPanel::IsAsking(); }, 5));
}

}  // namespace
}  // namespace game
