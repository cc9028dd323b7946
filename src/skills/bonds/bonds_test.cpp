#include "combat/statuses/poison_runtime_service.h"
#include "field/grid/grid_unit.h"
#include "skills/bonds/bond_kit.h"
#include "skills/bonds/skill_bond_data.h"
#include "skills/catalogue/skill_dice.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/skill_ui_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"

namespace game {
namespace {

using skill_kit::Bonds;

class SkillBonds : public PlayFixture {
protected:
    void Link(std::string_view bondId) {
        for (const std::string& id : SkillBondDataCatalog::GetSkillBondData(bondId)->SkillIDs) GrantSkill(*this, id);
    }
    // The princess's own weapon would spoil what is measured.
    EnemyBase& FoeBesidePrincess(float distance) {
        CeaseFire(*this);
        Find<PlayerController>().TeleportTo({-3, 0});
        return PutEnemy(*this, "Armor", {-3 - distance, 0});
    }
};

TEST_F(SkillBonds, EachFreeBondIsActiveExactlyWhileBothItsSkillsAreOwned) {
    StartEmptyFight(*this);
    for (const Ref<SkillBondDataSO>& bond : SkillBondDataCatalog::GetAllSkillBondDatas()) {
        SCOPED_TRACE(bond->ID);
        EXPECT_EQ(bond->GetDescription().find('<'), std::string::npos);
        Link(bond->ID);
        EXPECT_EQ(Bonds::IsActive(bond->ID), bond->UnlockCost == 0);
        PressKey(key::kSpace);
        Step(3);
        for (const std::string& id : bond->SkillIDs) {
            SkillUIManager::Instance()->RemoveSkill(&SkillRecord(id));
            EXPECT_FALSE(Bonds::IsActive(bond->ID));
        }
    }
}

TEST_F(SkillBonds, ThornsCircleThePrincessAfterADashAndHurtWhatTheyMeet) {
    StartEmptyFight(*this);
    Link("B_ThornRush");
    CeaseFire(*this);
    PressKey(key::kSpace);
    Run(0.5);
    const Vector3 place = Find<PlayerController>().VisualCenterPosition();
    const EnemyBase& enemy = PutEnemy(*this, "Armor", place.XY() + Vector2{1.3f, 0});
    Run(0.5);
    SavePicture("bond_thorns");
    EXPECT_LT(enemy.Hp(), enemy.MaxHp());
}

TEST_F(SkillBonds, TheFanLeavesACloudThatPoisonsEachSecond) {
    StartEmptyFight(*this);
    Link("B_ToxicAir");
    EnemyBase& enemy = FoeBesidePrincess(0.6f);
    PressKey(key::kSpace);
    Run(0.9);
    EXPECT_EQ(enemy.PoisonRuntime()->GetPoisonStack(&enemy), 0);
    Run(1.3);
    SavePicture("bond_cloud");
    EXPECT_GE(enemy.PoisonRuntime()->GetPoisonStack(&enemy), 3);
}

TEST_F(SkillBonds, ASkillThatWasKeptIsRolledAgain) {
    StartEmptyFight(*this);
    SkipToLoot(*this);
    Link("B_FateChoice");
    PlayToNextShop(*this);
    StartFight(*this);
    const Skill& dice = *SkillManager::Instance()->FindSkillById("S_Dice");
    const SkillDataSO* rolled = dice.DisplayData();
    SkipToLoot(*this);
    SavePicture("bond_fate");
    Click(Find("Content/Keep"));
    PlayToNextShop(*this);
    StartFight(*this);
    EXPECT_EQ(dice.DisplayData(), rolled);
}

TEST_F(SkillBonds, ACardShowsTheBondThatItWouldComplete) {
    StartEmptyFight(*this);
    GrantSkill(*this, "S_Feather");
    GrantSkill(*this, "S_PaperAirplane");
    SkipToLoot(*this);
    Find<SkillChest>().Initialize({&SkillRecord("S_Thorns"), &SkillRecord("S_PaperAirplane"), &SkillRecord("S_ManaTube")},
                                  {}, false);
    OpenChest(*this);
    const SkillOptionUI& card = *OfferedCards(*this).at(0);
    MoveTo(*card.skillBondIndicator);
    Run(0.5);
    SavePicture("bond_card");
    EXPECT_TRUE(card.skillBondHintPanel->IsActive());
    EXPECT_FALSE(OfferedCards(*this).at(2)->skillBondIndicator->IsActive());
}

}  // namespace
}  // namespace game
