#include "field/entities/obstacle_base.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_texts.h"

namespace game {
namespace {

class SkillHud : public PlayFixture {
protected:
    SkillInventorySystem& Inventory() { return Find<SkillInventorySystem>(); }
};

TEST_F(SkillHud, AFourthActiveSkillPushesTheOldestOut) {
    StartAtFirstShop(*this);
    for (const char* id : {"S_Coal", "S_Fan", "S_Feather", "S_IceCube", "S_Thorns"}) GrantSkill(*this, id);
    EXPECT_EQ(Inventory().GetActiveSkillCount(), 3);
    EXPECT_FALSE(SkillManager::Instance()->HasSkillById("S_Coal"));

    const SkillItemUI& thorns = *Inventory().GetSkillItemByID("S_Thorns");
    MoveTo(thorns);
    Run(1);
    SavePicture("hud_tooltip");
    EXPECT_TRUE(thorns.tooltip->IsActive());
    EXPECT_EQ(DescribeTextFaults(*this), "");
}

TEST_F(SkillHud, TheButtonCastsInCombat) {
    StartAtFirstShop(*this, {.width = 2520, .height = 1080});
    const Skill& coal = GrantSkill(*this, "S_Coal");
    StartEmptyFight(*this);
    Click(Find("SkillButton"));
    EXPECT_GT(coal.Cooldown(), 0);
}

TEST_F(SkillHud, TheDragonRaisesStonesTwiceInARunAndOnlyInCombat) {
    StartOnOpenBoard(*this);
    const auto stones = [&] { return World().FindAll<ObstacleBase>().size(); };
    PressKey('q');
    EXPECT_EQ(stones(), 0u);
    StartEmptyFight(*this);
    for (const std::size_t expected : {5u, 10u, 10u}) {
        PressKey('q');
        Run(1);
        EXPECT_EQ(stones(), expected);
    }
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(SkillHud, TheGreatHaulTakesSeveralCardsFromTheNextChest) {
    StartAtFirstShop(*this);
    Find<DragonSkillRuntime>().SetDebugSkill("DS_GreatHaul");
    StartEmptyFight(*this);
    Click(*Inventory().DragonSkillItem());
    const std::int32_t owned = SkillManager::Instance()->GetSkillCount();
    SkipToLoot(*this);
    OpenChest(*this);
    Click(*OfferedCards(*this).at(0));
    TakeCard(*this, 1);
    EXPECT_EQ(SkillManager::Instance()->GetSkillCount(), owned + 2);
}

}  // namespace
}  // namespace game
