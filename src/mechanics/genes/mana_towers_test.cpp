/*
 * Plays small fights with towers that gain, hold and spend mana, and checks what the mana does to
 * their stats, bullets and neighbours. Most tests follow one path: place a tower with its
 * parameters as text, add mana straight through the service, then read the stat or run the fight
 * until something shows. The parameters fix the thresholds, so the expected numbers can be worked
 * out from them. Whether mana is added before or after Fight matters where a bonus belongs to a
 * single fight.
 */
#include "mechanics/genes/mana_mechanic_runtime_binding.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "testing/play_mechanisms.h"

namespace game {
namespace {

using enum EUnitProperty;

class ManaTowers : public MechanismFixture {
protected:
    static void AddMana(FieldItem& unit, std::int32_t amount) {
        Services().ManaResources()->AddMana(&unit.Object(), amount);
    }
    static std::int32_t ManaOf(const FieldItem& unit) {
        return Services().ManaResources()->GetMana(&unit.Object());
    }
    static std::int32_t Tracks(const TowerBase& tower) {
        return Services().ManaRuntime()->ManaMechanics()->GetOrbitTrackCount(&tower);
    }
};

TEST_F(ManaTowers, BulletsCircleTheTowerOnOneMoreTrackForEachStepOfMana) {
    TowerBase& polestar = Tower({"T_MagPolestar", "3,50,1,3"}, {2, 3});
    TowerBase& neighbour = Plain({2, 4});
    Fight();
    // Only the second track, a cell inside the range, passes through it.
    EnemyBase& enemy = DummyNear(polestar, {-3, 0});
    Run(3);
    EXPECT_EQ(HealthLost(enemy), 0);
    AddMana(polestar, 120);
    // 120 mana holds two full steps of 50, which add two tracks to the first. With 5120 the count
    // stops at 4, three above the start.
    EXPECT_EQ(Tracks(polestar), 3);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }));
    Run(1.7);
    SavePicture("mana_orbits");

    // With one health left, the next hit kills. The tower and its neighbour are then each expected
    // to hold 3 more mana than before.
    enemy.FillHpTo(1);
    ASSERT_TRUE(RunUntil([&] { return ManaOf(polestar) > 120; }));
    EXPECT_EQ(ManaOf(polestar), 123);
    EXPECT_EQ(ManaOf(neighbour), 3);
    AddMana(polestar, 5000);
    EXPECT_EQ(Tracks(polestar), 4);
    DummyNear(polestar, {-3.5f, 0});
    Run(1);
    Remove(polestar);
    Run(3);
}

TEST_F(ManaTowers, TheManaOfOneFightRaisesAttackUntilItEnds) {
    TowerBase& storm = Tower({"T_VeskmanaStorm", "1,2,10,50"});
    AddMana(storm, 100);
    // The 100 mana from before the fight raises nothing. Of the 37 gained in the fight three full
    // tens count, each for 50 percent, so 10 becomes 25.
    EXPECT_FLOAT_EQ(Stat(storm), 10);
    Fight();
    AddMana(storm, 37);
    EXPECT_FLOAT_EQ(Stat(storm), 25);
    EnemyBase& enemy = DummyNear(storm, {-3, 0});
    ASSERT_TRUE(RunUntil([&] { return enemy.HasFrozenStatus(); }));
    Step();
    EXPECT_EQ(ManaOf(storm), 139);
    enemy.Recycle();
    EndFight();
    EXPECT_FLOAT_EQ(Stat(storm), 10);
}

TEST_F(ManaTowers, TheBloodSawEarnsByOverhealAndStopsAtFourAttacksASecond) {
    TowerBase& saw = Tower({"T_ManaBloodSaw", "1,1,10,2,2,25"});
    Fight();
    saw.RecoverHp(35);
    // Nothing has hurt the saw, so all 35 points are overheal: three full tens at 2 mana each make
    // 6.
    EXPECT_EQ(ManaOf(saw), 6);
    EXPECT_FLOAT_EQ(Stat(saw, AttackSpeed), 3.5f);
    saw.RecoverHp(100);
    EXPECT_NEAR(Stat(saw, AttackSpeed), 4, 0.001f);
}

TEST_F(ManaTowers, TheHeavyGunGainsWeightOnlyForNewSteps) {
    TowerBase& gun = Tower({"T_HeavyManaGun", "6,5,2,1,10,1.5,1,1"});
    Plain();
    EXPECT_FLOAT_EQ(Stat(gun), 14);
    Fight();
    // The total runs 8, 31, 0, 31, 41. The second climb to 31 repeats three steps that were
    // already paid for, so only the fourth is new and the weight grows by 4 times 1.5.
    for (const std::int32_t change : {8, 23, -31, 31, 10}) AddMana(gun, change);
    Step(2);
    EXPECT_FLOAT_EQ(WeightManager::GetWeight(&gun.Object()), 6 + 4 * 1.5f);
    EXPECT_FLOAT_EQ(Stat(gun), 16);
    EndFight();
    EXPECT_FLOAT_EQ(Stat(gun), 14);
}

TEST_F(ManaTowers, TheRamsHornDoublesOneVolleyAndMakesSheep) {
    TowerBase& horn = Tower({"T_RamsHornMagicGun", "30"});
    Fight();
    for (const std::int32_t gain : {10, 10}) AddMana(horn, gain);
    EXPECT_FLOAT_EQ(Stat(horn, BulletNum), 1);
    // The gain of 15 brings the progress from 20 to 35 and arms the volley; the 40 comes while it
    // waits and is dropped.
    for (const std::int32_t gain : {15, 40}) AddMana(horn, gain);
    EXPECT_FLOAT_EQ(Stat(horn, BulletNum), 2);
    DummyNear(horn, {-3, 0});
    EXPECT_TRUE(RunUntil([] { return !EnemiesOnField("Sheep").empty(); }));
    EXPECT_FLOAT_EQ(Stat(horn, BulletNum), 1);
}

TEST_F(ManaTowers, TheBlastersGrowWithTheManaThatTheyHold) {
    TowerBase& mutation = Tower({"T_MutationBlaster", "20,3,50,1"}, {1, 5});
    TowerBase& fission = Tower({"T_ArcaneFissionBlaster", "2,10,1,2", "1.5"});
    AddMana(mutation, 65);
    AddMana(fission, 45);
    EXPECT_FLOAT_EQ(Stat(mutation), 19);
    EXPECT_FLOAT_EQ(Stat(fission, BulletNum), 3);
    TowerBase& neighbour = Plain(kBeside, {EItemTag::Mana});
    // 45 mana makes four steps of one bullet. The maximum of 2 held that at 2 before; the
    // neighbour's tag lifts the maximum by 1.5, so 3.5 now counts.
    EXPECT_EQ(Services().ManaRuntime()->TryGetManaThresholdBonus(&fission, BulletNum), 3.5f);

    Remove(mutation);
    Fight();
    PutEnemy(*this, "Sheep", fission.Transform().Position().XY() + Vector2{-2, 0}).FillHpTo(1000);
    ASSERT_TRUE(RunUntil([&] { return ManaOf(neighbour) > 0; }));
    EXPECT_EQ(ManaOf(fission) - 45, ManaOf(neighbour));
}

TEST(ManaOrbits, TracksAreSqueezedWhenThereIsNoRoomForThem) {
    const struct {
        float range;
        std::int32_t tracks, index;
        float radius;
    } cases[] = {{5, 3, 2, 3},       {3, 5, 1, 2.75f},   {3, 5, 4, 2},
                 {1.5f, 4, 3, 1.5f}, {0.2f, 1, 0, 0.5f}, {5, 2, 7, 4}};
    // The table includes the edges: a range of 0.2 still gives a radius of 0.5, and index 7 of two
    // tracks still gets a radius.
    for (const auto& [range, tracks, index, radius] : cases)
        EXPECT_FLOAT_EQ(ManaMechanicRuntimeBinding::TrackRadius(range, tracks, index), radius);
}

}  // namespace
}  // namespace game
