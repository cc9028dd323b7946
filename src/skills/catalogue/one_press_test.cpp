// One press casts all active skills. What it does must not depend on things that no player thinks of.
#include "catalog/records/skill_data.h"
#include "economy/coin_manager.h"
#include "economy/shop_item_pool.h"
#include "engine/base/random.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "skills/skill_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Plays whole fights on an open board, presses the key for the active skills once and checks what
// changed. One test builds the same board twice with two skills granted in opposite order and
// compares all the numbers read afterwards. The other walks the princess over a trap against a gun
// and checks that only the gun is affected. Boards are rebuilt for each run, and the values to
// compare are read at fixed points around the press.
class OnePress : public PlayFixture {};

// With the Invisible Hand she touches all that stands on the field.
TEST_F(OnePress, DoesTheSameWhicheverOfTwoSkillsWasTakenFirst) {
    const auto boardAfter = [&](std::initializer_list<std::string> skills) {
        StartOnOpenBoard(*this);
        FieldItem& gun = PutTower(*this, "T_Pistol", {1, 1});
        PutUnit(*this, "P_Scope", {1, 2});
        PutUnit(*this, "T_SapphireWall", {9, 5});
        for (const std::string& skill : skills) GrantSkill(*this, skill);
        // The dice becomes the hand.
        ShopItemPool::TryFind()->tokenSystemEnabled = false;
        // Of the active skills only the hand passes, so the dice has no other active skill to
        // become.
        SkillManager::Instance()->RegisterRuntimeSkillFilter(this, [](const SkillDataSO& record) {
            return record.SkillType != ESkillType::Active || record.ID == "S_InvisibleHand";
        });
        StartQuietFight(*this);
        // Coins, armor and a wound give skills something to spend, use up or heal, so that a
        // difference in order can show.
        CoinManager::Instance()->SetCoin(50);
        gun.AddArmor(7);
        Hurt(gun, 12);
        PlayerController::MainPlayer()->TeleportTo({0, 2.5f});
        Run(0.5);
        // Seeded right before the press, so both orders draw the same numbers whatever the setup
        // drew before.
        Random::Shared() = Random(1);
        PressKey(key::kSpace);
        Run(0.3);
        BoardNumbers numbers = ReadBoardNumbers();
        // The purse joins the board's numbers, so a skill that pays differently in the two orders
        // is found too.
        numbers["purse"]["coins"] = Format("{0}", CoinManager::Instance()->Coin());
        return numbers;
    };
    const auto trial = [&](const std::string& skill) -> std::string {
        std::string faults;
        // The skill is paired with the hand itself and with the dice that turns into it, but not
        // with itself.
        for (const char* hand : {"S_InvisibleHand", "S_Dice"})
            if (skill != hand)
                faults += DescribeDifferences(boardAfter({skill, hand}), boardAfter({hand, skill}));
        return faults;
    };
    EXPECT_EQ(
        FaultsAmong(SomeOf(MembersOf(Family::ActiveSkills), 3, {"S_FirstAidKit", "S_TurtleShell"}), trial),
        "");
}

TEST_F(OnePress, ReachesTheGunThatSheLeansOnAndNotTheTrapUnderHerFeet) {
    for (const char* skill : {"S_CursedBlade", "S_GoldIngot"})
        for (const char* trap : {"T_RustySpikes", "T_MartyrSpikes"}) {
            SCOPED_TRACE(std::string(skill) + " on " + trap);
            StartOnOpenBoard(*this);
            GridUnit& spikes = PutUnit(*this, trap, {2, 1});
            TowerBase& gun = PutTower(*this, "T_Pistol", {2, 2});
            GrantSkill(*this, skill);
            StartQuietFight(*this);
            CoinManager::Instance()->SetCoin(50);
            // Reads the attack through the field item, so the trap and the gun are measured in the
            // same way.
            const auto attackOf = [](const GridUnit& unit) {
                return unit.Get<FieldItem>().ReadPropertyValue(EUnitProperty::Atk);
            };
            const std::int32_t health = spikes.Get<FieldItem>().Hp();
            const float attack = attackOf(spikes), before = attackOf(*gun.gridUnit);
            // She starts one unit below the trap, in line with the gun, and walks up across the
            // trap.
            PlayerController::MainPlayer()->TeleportTo(
                {gun.Transform().Position().x, spikes.GetPosition().y - 1});
            // The key stays down during the press, so she keeps leaning on the gun while the
            // skills act.
            HoldKey('w');
            Run(1);
            PressKey(key::kSpace);
            Run(0.5);
            ReleaseKey('w');
            EXPECT_EQ(spikes.Get<FieldItem>().Hp(), health);
            // Exact equality is meant: nothing may have touched the trap's attack.
            EXPECT_EQ(attackOf(spikes), attack);
            EXPECT_NE(attackOf(*gun.gridUnit), before);
        }
}

}  // namespace
}  // namespace game
