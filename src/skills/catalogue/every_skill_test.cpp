// Plays each row of the table of skills. The rows stand in the files `trials_*_test.cpp`.
#include "economy/coin_manager.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/test_mode.h"
#include "engine/ui/text/label.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "player/weapon_skill_reward_catalog.h"
#include "run/loop/level_manager.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_chest.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/skill_stage.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class EverySkill : public PlayFixture, public ::testing::WithParamInterface<std::size_t> {
protected:
    static const SkillTrial& Row() { return SkillTrials::All()[GetParam()]; }

    void PutUnits() {
        for (const PlacedUnit& unit : Row().units) PutUnit(*this, unit.id, unit.cell);
    }
    double Play() {
        Random::Shared() = Random(1);
        SkillStage stage(*this, Row().units);
        return Row().play(stage);
    }
    // What the scene has left behind, but for its units and the skill.
    void ClearStage() {
        if (SkillUIManager::Instance()->IsChestOpening()) TakeCard(*this);
        for (SkillChest* chest : World().FindAll<SkillChest>()) World().Destroy(chest->Object());
        for (StorageBoxItem* item : StorageBoxController::Instance()->Items())
            World().Destroy(item->Object());
        for (BulletRuntime* bullet : std::vector(BulletWorldDriver::Current()->ActiveBullets()))
            BulletWorldDriver::RequestEnd(bullet);
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        for (const auto& skill : SkillManager::Instance()->GetAllSkills())
            if (skill->SkillData()->ID != Row().id)
                Find<SkillInventorySystem>().RemoveSkillItem(skill->SkillData(), skill->Stack());
        SkillStage::TakeBoostsBack(*this);
        CoinManager::Instance()->SetCoin(firstCoins_);
    }
    // The round is won, and the next shop opens on the same units, all of them whole.
    void PlayToSecondRound() {
        LevelManager& level = *LevelManager::Instance();
        if (level.State() == LevelState::Shop) level.SwitchState(LevelState::Combat);
        Step(2);
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        if (level.State() == LevelState::Combat) WinFight(*this);
        ClearStage();
        level.SkipRound(level.Round());
        WaitForOpenShop(*this);
        Run(0.5);
        CoinManager::Instance()->SetCoin(firstCoins_);
        for (const PlacedUnit& unit : Row().units) {
            GridUnit* standing = UnitOnCell(unit.cell);
            if (!standing) standing = &PutUnit(*this, unit.id, unit.cell);
            auto& item = standing->Get<FieldItem>();
            item.SetHp(item.MaxHp());
            item.SetArmor(0);
        }
    }
    // What a skill keeps from one fight to the next would show here.
    void ExpectTheSameInSecondRound(double first) {
        if (Row().growsForGood || Row().isSpentWhenSaved) return;
        PlayToSecondRound();
        // Outcomes without a formula hang on the moment in which a gun has loaded.
        constexpr double kShare = 0.2;
        const double tolerance =
            Row().expected ? Row().tolerance : std::max(Row().tolerance, kShare * std::abs(first));
        EXPECT_NEAR(Play(), first, tolerance) << "The second fight goes another way";
    }
    void StartNextRun() {
        StartNextRunOnOpenBoard(*this);
        ASSERT_FALSE(SkillManager::Instance()->HasSkillById(Row().id));
        PutUnits();
    }
    static void ExpectOutcome(double outcome, double without, std::int32_t level) {
        EXPECT_GT(std::abs(outcome - without), Row().tolerance) << "It changes nothing: " << outcome;
        if (!Row().expected) return;
        EXPECT_NEAR(outcome, Row().expected(without, SkillRecord(Row().id).GetSkillAttributeValues(level)),
                    Row().tolerance)
            << "At level " << level << "; without the skill " << without;
    }

    void ExpectHighestLevelInContinuedRun(double without, double first) {
        constexpr std::int32_t kHighestTried = 5;
        const std::int32_t level = std::min(SkillRecord(Row().id).MaxStack, kHighestTried);
        GrantSkill(*this, Row().id);
        if (level > 1) GrantSkill(*this, Row().id, level - 1);
        SaveAndContinueInShop(*this);
        const Skill* skill = SkillManager::Instance()->FindSkillById(Row().id);
        ASSERT_TRUE(skill);
        EXPECT_EQ(skill->Stack(), level);
        EXPECT_EQ(skill->LinkedItemUI()->Stack(), level);

        const double highest = Play();
        RecordProperty("highest", std::to_string(highest));
        if (Row().isSpentWhenSaved) {
            EXPECT_NEAR(highest, without, Row().tolerance);
            return;
        }
        ExpectOutcome(highest, without, level);
        if (Row().isFlat || level == 1) {
            EXPECT_NEAR(highest, first, Row().tolerance);
        } else {
            const double gain =
                Row().expected ? std::abs(highest - first) : (highest - first) * (first > without ? 1 : -1);
            EXPECT_GT(gain, Row().tolerance)
                << "Its levels add nothing: " << without << ", " << first << ", " << highest;
        }
    }

    // The longest that a cast of the scene makes it rest.
    float MeasureRest(double& outcome) {
        float seconds = 0;
        const Subscription casts = SkillManager::OnActiveSkillUsed.Subscribe([&] {
            if (const Skill* skill = SkillManager::Instance()->FindSkillById(Row().id))
                seconds = std::max(seconds, skill->Cooldown());
        });
        outcome = Play();
        return seconds;
    }
    static void ExpectRestIsTold(float seconds) {
        if (seconds <= 0) return;
        const Skill& skill = *SkillManager::Instance()->FindSkillById(Row().id);
        EXPECT_THAT(skill.LinkedItemUI()->tooltipText->Text(),
                    ::testing::HasSubstr("Ready again after <color=red>" + ToText(seconds)))
            << "A cast makes it rest for so long";
    }

    std::int32_t firstCoins_ = 0;
};

TEST_P(EverySkill, ActsLevelsUpSurvivesContinuingAndLeavesNothingBehind) {
    StartOnOpenBoard(*this);
    PutUnits();
    const double without = Play();

    StartNextRun();
    GrantSkill(*this, Row().id);
    firstCoins_ = CoinManager::Instance()->Coin();
    double first = 0;
    ExpectRestIsTold(MeasureRest(first));
    ExpectOutcome(first, without, 1);
    RecordProperty("without", std::to_string(without));
    RecordProperty("first", std::to_string(first));
    ExpectTheSameInSecondRound(first);

    // The rest takes three more scenes, so an ordinary run of the tests takes only some rows through it.
    constexpr std::size_t kEveryNth = 8;
    if (!LongTests() && GetParam() % kEveryNth != 0) return;
    StartNextRun();
    ExpectHighestLevelInContinuedRun(without, first);
    StartNextRun();
    EXPECT_NEAR(Play(), without, Row().tolerance) << "It acts in the next run";
}

INSTANTIATE_TEST_SUITE_P(Table, EverySkill, ::testing::Range<std::size_t>(0, SkillTrials::All().size()),
                         [](const auto& row) { return SkillTrials::All()[row.param].id; });

class SkillTable : public PlayFixture {};

TEST_F(SkillTable, EverySkillHasOneRow) {
    StartAtFirstShop(*this);
    for (const auto& [id, record] : SkillManager::Instance()->SkillDataManager()->SkillDataDict()) {
        if (WeaponSkillRewardCatalog::IsReward(record.Get())) continue;
        EXPECT_EQ(std::ranges::count(SkillTrials::All(), id, &SkillTrial::id), 1) << id;
    }
}

}  // namespace
}  // namespace game
