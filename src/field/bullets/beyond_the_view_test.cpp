/*
 * Sets guns at the top of the board against an enemy above them and checks that what they fire
 * arrives. FiresInVain does one such trial: it clears the field, places gun and archer, watches
 * both, and gives an empty text or a fault. The tests run it over guns, charms and skills and
 * compare the collected faults with an empty string, so a failure names the culprits. Two further
 * tests, on lenses and on freezing, set up their own scenes. Trials within a test share one field
 * and one fight, so each must clear away what the last one left.
 */
#include "catalog/black_board/game_black_board.h"
#include "engine/base/text.h"
#include "field/grid/grid_map_manager.h"
#include "skills/skill_manager.h"
#include "testing/family_trial.h"
#include "testing/play_mechanisms.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Archers shoot at the upper rows from where the picture ends. Shots bounce and end there, but not on their
// way to whom they are aimed at.
class BeyondTheView : public MechanismFixture {
protected:
    // The base class sets up first, as the dragon is looked up right after it. Its raised health
    // lets it last through many trials in a row.
    void SetUp() override {
        MechanismFixture::SetUp();
        Strengthen(DragonUnit().Get<TowerBase>());
    }
    static void Strengthen(FieldItem& item) {
        item.SetMaxHp(kDummyHealth);
        item.SetHp(kDummyHealth);
    }
    // Without the records that only tell a weapon's damage apart, and those that fire at random.
    static std::vector<std::string> Guns() {
        std::vector<std::string> guns = MembersOf(Family::Guns);
        std::erase_if(guns, [](const std::string& id) {
            return GameBlackBoard::Instance()->GetTowerData(id)->RankLevel == EItemRarity::Unique ||
                   id == "T_DiscoBall" || id == "T_DazzleSphere" || id == "T_ElysianMirage";
        });
        return guns;
    }

    // Empty when the gun hurts the archer, or never fires at him.
    std::string FiresInVain(const std::string& gunId, const std::string& charm = "") {
        ClearField();
        // With its upper edge in the highest row.
        const std::int32_t top =
            Board().WorldPosToGridPos(Board().gridTiles.back()->Transform().Position().XY()).y;
        // The gun is placed twice, first three rows down just to learn how tall it is. With the
        // top row at 9, a gun two cells high is put at 6 and holds 6 and 7, so its height is 1. It
        // is then placed at 8 and ends in row 9.
        TowerBase* gun = &PutTower(*this, gunId, {5, top - 3});
        const std::int32_t height = CellsHeldBy(*gun->gridUnit).back().y - (top - 3);
        Remove(*gun);
        gun = &PutTower(*this, gunId, {5, top - height});
        Strengthen(*gun);
        // The charm goes in the cell right below the gun's first cell, clear of the line up to the
        // archer.
        if (!charm.empty()) PutGene(*this, charm, CellsHeldBy(*gun->gridUnit).front() - Vector2Int{0, 1});
        EnemyBase& archer = PutEnemy(*this, "Archer", gun->Transform().Position().XY() + Vector2{0, 9});
        archer.FillHpTo(kDummyHealth);
        // A Ref and not a bare reference, because isHurt must still be able to ask about the
        // archer after he is gone.
        const Ref<EnemyBase> target = &archer;
        bool isHit = false;
        // Only harm from this gun counts as a hit, whether it is named as tower or as source
        // object.
        const Subscription hits = archer.OnHPChanged.Subscribe([&](const DamageInfo& hit) {
            isHit |= hit.sourceTower == gun || hit.sourceObj == &gun->Object();
        });
        // It may also end him at once, or turn him into something else.
        const auto isHurt = [&] {
            // The order matters: target is tested before anything is read through it.
            return isHit || !target || target->IsDead() || !target->Object().IsActive();
        };
        bool hasFired = false;
        const Subscription attack = gun->OnTowerAttack.Subscribe([&] { hasFired = true; });
        (void)RunUntil([&] { return hasFired || isHurt(); }, 15);
        // A gun that did not fire during the first wait passes, as there was no shot to go astray.
        // One that fired gets a second wait of 12 for the shot to arrive.
        return !hasFired || RunUntil(isHurt, 12) ? "" : "hits nobody";
    }
};

TEST_F(BeyondTheView, EveryGunHitsTheArcherAtWhomItFires) {
    Fight();
    EXPECT_EQ(FaultsAmong(SomeOf(Guns(), 8, {"T_PhotonRifle", "T_BloodLaserRifle", "T_PrismMarshal"}),
                          [&](const std::string& gun) {
                              // Each gun is tried alone and then with the Paddle below it. If just
                              // the second trial fails, the text reads " and beside a Paddle hits
                              // nobody".
                              const std::string alone = FiresInVain(gun),
                                                beside = FiresInVain(gun, "P_TTPaddle");
                              return alone + (beside.empty() ? "" : " and beside a Paddle " + beside);
                          }),
              "");
}

TEST_F(BeyondTheView, NoCharmKeepsAShotFromTheArcher) {
    Fight();
    for (const char* gun : {"T_Pistol", "T_LaserGun"})
        EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Charms), 4, {"P_SagePaddle", "P_ToxicRicochet"}),
                              [&](const std::string& charm) { return FiresInVain(gun, charm); }),
                  "")
            << gun;
}

TEST_F(BeyondTheView, NoSkillKeepsAShotFromTheArcher) {
    Fight();
    const FamilyException exceptions[] = {
        {"S_PocketDimension", "it comes with the Survivor mode, on no card"}};
    EXPECT_EQ(FaultsAmong(
                  SomeOf(MembersOf(Family::Skills), 2, {"S_Boomerang", "S_Skillet"}),
                  [&](const std::string& skill) {
                      // Granted before the trials and removed after them, so that the next skill
                      // is tried without this one.
                      GrantSkill(*this, skill);
                      std::string faults;
                      for (const char* gun : {"T_Pistol", "T_LaserGun"})
                          if (const std::string fault = FiresInVain(gun); !fault.empty())
                              faults += Format("{0} {1}. ", gun, fault);
                      SkillManager::Instance()->RemoveSkill(&SkillRecord(skill));
                      return faults;
                  },
                  exceptions),
              "");
}

// Each leaves one bullet on its way to whom the gun aims at.
TEST_F(BeyondTheView, NoLensKeepsAShotFromALoneEnemy) {
    Fight();
    EXPECT_EQ(FaultsAmong({"P_SplitLens", "P_VeskSplitPrism", "P_ManaSplitter", "T_FissionWall",
                           "T_FissionFort", "T_MyriadMirrors"},
                          [&](const std::string& lens) {
                              ClearField();
                              const TowerBase& gun = PutTower(*this, "T_SniperRifle", {5, 5});
                              // The lens stands right above the gun's top cell, in the column of
                              // its center, so it lies between the gun and the enemy.
                              const std::int32_t above = CellsHeldBy(*gun.gridUnit).back().y + 1;
                              const Vector2 place = gun.Transform().Position().XY();
                              PutUnit(*this, lens, {Board().WorldPosToGridPos(place).x, above});
                              const EnemyBase& enemy = DummyNear(gun, {0, 4});
                              Run(6);
                              // Any loss of health will do, whether it comes from the first bullet
                              // or from one the lens made.
                              return HealthLost(enemy) > 0 ? "" : "is passed by";
                          }),
              "");
}

TEST_F(BeyondTheView, IceAgeFreezesWhomeverItHits) {
    const TowerBase& gun = PutTower(*this, "T_IceAge", {4, 6});
    Fight();
    const EnemyBase& enemy = DummyNear(gun, {0, 4});
    // Ends the test if the enemy is not hit at all, since the check for freezing would then say
    // nothing.
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }));
    // The frozen status may come a moment after the damage, hence the short wait instead of a
    // check at once.
    EXPECT_TRUE(RunUntil([&] { return enemy.HasFrozenStatus(); }, 0.5));
}

}  // namespace
}  // namespace game
