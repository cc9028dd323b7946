// Plays each row of the table of skills. The rows stand in the files `trials_*_test.cpp`.
#include "engine/base/test_mode.h"
#include "player/weapon_skill_reward_catalog.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_skills.h"
#include "testing/skill_stage.h"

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
};

TEST_P(EverySkill, ActsLevelsUpSurvivesContinuingAndLeavesNothingBehind) {
    StartOnOpenBoard(*this);
    PutUnits();
    const double without = Play();

    StartNextRun();
    GrantSkill(*this, Row().id);
    const double first = Play();
    ExpectOutcome(first, without, 1);
    RecordProperty("without", std::to_string(without));
    RecordProperty("first", std::to_string(first));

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
