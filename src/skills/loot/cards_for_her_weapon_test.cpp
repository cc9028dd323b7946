/*
 * Measures in simulated fights whether certain cards raise the damage of a weapon. The fixture's
 * helper stages the same fight each time, with one weapon and at most one card, and returns the
 * health that two dummies lose. The test takes a run without a card as its baseline and compares
 * each card that passes the skill filter with it.
 */
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/weight/weight_manager.h"
#include "skills/loot/skill_spawn_kit.h"
#include "testing/family_trial.h"
#include "testing/play_difficulty.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_scenes.h"

namespace game {
namespace {

class CardsForHerWeapon : public PlayFixture {
protected:
    // In some seconds, among all that these cards ask for: wounds, weight, and a dragon that has been healed.
    double DamageOfHerWeapon(const std::string& weapon, const std::string& card) {
        StartOnOpenBoard(*this);
        // Her gun and her bow may kill outright.
        ImposeDifficulty(*this, {{"Enemy_Execute_Resist", "100"}});
        GridUnit& wall = PutUnit(*this, "T_SapphireWall", {0, 0});
        // The full stack makes the card's gain as large as it can be, so that it stands out from
        // the margin.
        if (!card.empty()) GrantSkill(*this, card, SkillRecord(card).MaxStack);
        StartQuietFight(*this, weapon);
        WeightManager::SetBonusWeightContribution(&wall.Object(), "Trial", 100);
        auto& dragon = DragonUnit().Get<TowerBase>();
        // Lowered first, so that there is room for the healing that follows.
        dragon.SetHp(1);
        dragon.RecoverHp(1);
        SkillStage stage(*this, {});
        const Vector2 place = SkillStage::kAside;
        stage.StandAt(place);
        std::vector<EnemyBase*> enemies;
        for (const float x : {0.7f, 1.1f})
            enemies.push_back(&skill_scenes::WoundedDummy(stage, place + Vector2(x, 0), 40));
        // Two dummies that fall from 500 to 450 give 100. The same pointers are read after the
        // run, so the dummies must outlast it.
        double before = 0, after = 0;
        for (const EnemyBase* enemy : enemies) before += enemy->Hp();
        Run(6);
        for (const EnemyBase* enemy : enemies) after += enemy->Hp();
        return before - after;
    }
};

TEST_F(CardsForHerWeapon, HelpEveryWeaponWithWhichChestsOfferThem) {
    const auto check = [&](const std::string& weapon) -> std::string {
        // This run comes first, so the filter below is asked with the weapon already in play. A
        // baseline of zero would make the comparison by ratio meaningless.
        const double without = DamageOfHerWeapon(weapon, "");
        if (without <= 0) return "it strikes nobody";
        std::string useless;
        // A card must beat the baseline by more than 2%: against 200, a result of 203 still counts
        // as nothing.
        for (const char* card : {"S_ArtificialHeart", "S_AtrocityMedal", "S_BloodCollector", "S_ImpactDrill"})
            if (SkillSpawnKit::PassesRuntimeSkillFilters(&SkillRecord(card)) &&
                DamageOfHerWeapon(weapon, card) <= without * 1.02)
                useless += std::string(card) + " gives nothing; ";
        return useless;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Weapons), 1, {"Bow", "MagicWand"}), check), "");
}

}  // namespace
}  // namespace game
