#include "skills/skill_manager.h"

#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/skill_registry.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"

namespace game {
namespace {

class Skill_ThatThrows : public ActiveSkill {
public:
    using ActiveSkill::ActiveSkill;
    void LogicUpdate() override { throw Error(ErrorKind::InvalidOperation, "Out of order"); }
};
REGISTER_SKILL(Skill_ThatThrows);

class OwnedSkills : public PlayFixture {
protected:
    void SetUp() override {
        PlayFixture::SetUp();
        StartAtFirstShop(*this);
    }
    static SkillManager& Skills() { return *SkillManager::Instance(); }
    SkillInventorySystem& Inventory() { return Find<SkillInventorySystem>(); }
};

TEST_F(OwnedSkills, OneThatThrowsIsLoggedOnceAndStopsNoOther) {
    const LogCapture log;
    const std::string proper = std::exchange(SkillRecord("S_Fan").SkillClassName, "Skill_ThatThrows");
    GrantSkill(*this, "S_Fan");
    SkillRecord("S_Fan").SkillClassName = proper;
    const Skill& coal = GrantSkill(*this, "S_Coal");
    StartEmptyFight(*this);
    PressKey(key::kSpace);
    const float cooldown = coal.Cooldown();
    Run(1);

    EXPECT_NEAR(coal.Cooldown(), cooldown - 1, 0.05);
    EXPECT_EQ(log.Count(LogType::Error) + log.Count(LogType::Exception), 1);
}

TEST_F(OwnedSkills, AStoredLevelIsKeptWithinBoundsAndAnUnknownIdIsPassedOver) {
    const LogCapture log;
    SkillNumbers stored;
    stored["S_Thorns"] = std::numeric_limits<std::int32_t>::max();
    stored["S_NoSuchSkill"] = 1;
    stored["S_Coal"] = -5;
    Skills().LoadSkillsFromDict(stored);

    EXPECT_EQ(Skills().FindSkillById("S_Thorns")->Stack(), SkillInventorySystem::kHighestLevel);
    EXPECT_EQ(Skills().FindSkillById("S_Coal")->Stack(), 1);
    EXPECT_EQ(GrantSkill(*this, "S_Fan").Stack(), 1);
}

TEST_F(OwnedSkills, ASkillGoesOnlyWithItsLastLevel) {
    GrantSkill(*this, "S_Thorns", 3);
    Inventory().RemoveSkillItem(&SkillRecord("S_Thorns"), 2);
    ASSERT_TRUE(Skills().HasSkillById("S_Thorns"));
    EXPECT_EQ(Skills().FindSkillById("S_Thorns")->Stack(), 1);
    EXPECT_EQ(Inventory().GetSkillItemByID("S_Thorns")->Stack(), 1);

    Inventory().RemoveSkillItem(&SkillRecord("S_Thorns"), 1);
    EXPECT_FALSE(Skills().HasSkillById("S_Thorns"));
    EXPECT_FALSE(Inventory().GetSkillItemByID("S_Thorns"));
}

}  // namespace
}  // namespace game
