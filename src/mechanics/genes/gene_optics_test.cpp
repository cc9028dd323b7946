// Genes that act on the field round them: lenses, laser hubs and the acid queue.

#include "combat/statuses/combat_runtime_utility.h"
#include "combat/statuses/toxic_acid_pool_registry.h"
#include "combat/statuses/wound_runtime_service.h"
#include "economy/coin_manager.h"
#include "economy/virtual_coin_manager.h"
#include "engine/render/line_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "seeds/seed_manager.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Builds small shooting ranges and checks what optical genes do to bullets, laser lines and acid
// pools. In the lens tests a gun at kGun fires to the left through kLens at a dummy, and the
// outcome is read from the damage of the bullets in flight or the health the dummy has lost. A
// plain shot of the test gun does 10, which is the measure for most expected numbers. Hub tests
// use guns that hold their fire, so that only the lines do harm. Acid is put into the queue
// directly, without a shot being fired.
class GeneOptics : public MechanismFixture {
protected:
    static constexpr Vector2Int kGun{3, 4}, kLens{2, 4};

    static Vector2 PlaceOf(const Component& unit) { return unit.Transform().Position().XY(); }
    // It never shoots.
    TowerBase& Idle(Vector2Int cell) {
        // The gun still counts as a tower that hubs can join, but no bullet of its own can blur
        // the damage being measured.
        TowerBase& gun = Tower({"T_TestGun"}, cell);
        gun.attackSolver->SuppressAutomaticAttacks();
        return gun;
    }
    // A gun shoots through kLens at the enemy that this answers.
    EnemyBase& Shoot() { return DummyNear(Tower({"T_TestGun"}, kGun), {-3, 0}); }
    // The damages of the bullets that have left the lens on its far side.
    std::vector<std::int32_t> ShotsBehind(const GeneBase& lens) {
        // Waits until a bullet is more than 0.6 to the left of the lens. Bullets of one split need
        // not get there in the same frame, so another frame passes and the list is read anew. That
        // second reading takes all bullets on the field, so the gun must not have fired again by
        // then.
        std::vector<std::int32_t> damages;
        EXPECT_TRUE(RunUntil(
            [&] {
                for (const BulletRuntime* bullet : Bullets())
                    if (bullet->Motion.Position.x < PlaceOf(lens).x - 0.6f)
                        damages.push_back(bullet->Combat.Damage);
                return !damages.empty();
            },
            3));
        Step();
        damages.clear();
        for (const BulletRuntime* bullet : Bullets()) damages.push_back(bullet->Combat.Damage);
        return damages;
    }
    // In a quarter of a minute's fight.
    std::int32_t MostDamageOfShots(const TowerBase& gun) {
        Fight();
        DummyNear(gun, {-3, 0});
        std::int32_t most = 0;
        // Looks at the bullets every frame, because their damage rises in flight and they may
        // vanish soon after the last bounce.
        for (int frame = 0; frame < 900; ++frame) {
            Step();
            for (const BulletRuntime* bullet : Bullets()) most = std::max(most, bullet->Combat.Damage);
        }
        return most;
    }
    int Lines() const {
        int count = 0;
        // The parent is tested before its name is read, as a renderer may have none. Lines that
        // are switched off do not count.
        for (const auto* line : World().FindAll<LineRenderer>())
            count += line->Object().IsActive() && line->Object().Parent() &&
                     line->Object().Parent()->Name().starts_with("LaserLine");
        return count;
    }
    // Queues so many pools, as a shot of the gun would.
    void Spill(TowerBase& gun, Vector2 place, std::int32_t count) {
        // The shot and the rule exist only during this call, while the pools appear in later
        // ticks. The queue has to take over what it needs before Enqueue returns.
        BulletRuntime shot;
        shot.Refs.SourceTower = &gun;
        shot.Refs.SourceObject = &gun.Object();
        const ProjectileHitRuleSpec rule{
            .Type = ProjectileHitRuleType::ToxicAcidPoolOnFirstHit,
            .Damage = 4,
            .Stacks = 2,
            .SourceTower = &gun,
            .Source = Services().DynamicGenes()->Session().SourceOf(gun.CombatEntity()),
            .ProjectileStatuses = gun.ProjectileStatuses(),
            .Duration = 5};
        Queue().Enqueue(shot, *BulletWorldDriver::Instance()->Bullets(), rule, Vector3(place), 1, 0.5f,
                        count);
    }
    static GeneAcidPoolRuntimeService& Queue() { return *Services().DynamicGenes()->AcidPools(); }
};

// ---- lenses

TEST_F(GeneOptics, LensesChangeTheShotsThatPassThem) {
    // Each row lists the bullets behind the lens. Against the plain 10, three sixes are one shot
    // split into three weaker ones, and a single 13 is one shot made stronger. The same lens with
    // other values gives 12.
    const struct {
        TestUnit lens;
        std::vector<std::int32_t> damages;
    } rows[] = {
        {{"P_SplitLens", "40,3"}, {6, 6, 6}},        {{"P_VeskSplitPrism", "2,20,1"}, {8, 8}},
        {{"P_ManaSplitter", "2,30,10,1,3"}, {7, 7}}, {{"P_KiloweightLens", "37,10,10,100"}, {13}},
        {{"P_KiloweightLens", "80,10,10,20"}, {12}}, {{"P_GildLens", "5,10,10,100"}, {14}},
        {{"P_BloodseaPrism", "50,2"}, {15}},         {{"P_BlossomMirror", "1,1,20,0"}, {12}},
    };
    Fight();
    CoinManager::Instance()->SetCoin(35);
    for (const auto& [unit, damages] : rows) {
        SCOPED_TRACE(unit.id + " " + unit.values);
        GeneBase& lens = Gene(unit, kLens);
        EnemyBase& enemy = Shoot();
        EXPECT_EQ(ShotsBehind(lens), damages);
        // The shots pass through the lens and do not hurt it.
        EXPECT_EQ(lens.Hp(), 100);

        // Pledged, it is plain glass.
        if (unit.id != "P_ManaSplitter") {
            Gene({"P_MortgageContract", "0,0,0,0,0"}, kLens + Vector2Int{0, 1});
            // Bullets that the lens changed before the pledge may still be in flight. They get a
            // second to land before the health is read.
            Run(1);
            const std::int64_t before = HealthLost(enemy);
            ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > before; }, 1));
            // The bloodsea prism also wounds what it hits, so the loss need not be exactly one
            // plain shot.
            if (unit.id != "P_BloodseaPrism") {
                EXPECT_EQ(HealthLost(enemy) - before, 10);
            }
            EXPECT_EQ(VirtualCoinManager::TotalVirtualCoin(), 0);
        }
        ClearField();
    }
}

TEST_F(GeneOptics, PrismsWoundAndFreezeAndTheMirrorRipensSeeds) {
    Fight();
    Gene({"P_BloodseaPrism", "0,2"}, kLens);
    const EnemyBase* enemy = &Shoot();
    ASSERT_TRUE(RunUntil([&] { return HealthLost(*enemy) > 0; }, 3));
    // Read at the first loss of health, so the two stacks come from a single shot.
    EXPECT_EQ(Services().Wounds()->GetWoundStack(enemy), 2);
    ClearField();

    Gene({"P_VeskSplitPrism", "3,0,1"}, kLens);
    enemy = &Shoot();
    EXPECT_TRUE(RunUntil([&] { return enemy->HasFrozenStatus(); }, 3));
    ClearField();

    const Vector2 mirror = PlaceOf(Gene({"P_BlossomMirror", "2,60,0,0"}, kLens));
    // Two seeds lie 1.3 from the mirror and the third lies 3 away. Only the near two may become
    // fruit.
    Sow(mirror + Vector2{0.5f, 1.2f}, 2);
    Sow(mirror + Vector2{0, -3}, 1);
    Shoot();
    ASSERT_TRUE(RunUntil([] { return SeedManager::Instance()->FruitCount() == 2; }, 3));
    Step(4);
    SavePicture("gene_blossom_mirror");
    // A new seed in reach, while shots keep coming. It must stay a seed for now, which together
    // with the far one makes two.
    Sow(mirror + Vector2{0.5f, 1.2f}, 1);
    Run(2);
    EXPECT_EQ(SeedManager::Instance()->SeedCount(), 2) << "The mirror rests between two uses.";
}

TEST_F(GeneOptics, AShadePlateThrowsShotsBackHarder) {
    Fight();
    Gene({"P_ShadePlate", "50,1"}, {1, 4});
    // The plate is 2 to the left of the gun and the enemy 3.8, so a shot can reach the enemy only
    // by passing the plate.
    const EnemyBase& behind = DummyNear(Tower({"T_TestGun"}, kGun), {-3.8f, 0});
    // A direction to the right means that the bullet has already been turned. It then carries 15,
    // half more than the 10 it was fired with.
    ASSERT_TRUE(RunUntil([] { return !Bullets().empty() && Bullets()[0]->Motion.Direction.x > 0; }, 3));
    EXPECT_EQ(Bullets()[0]->Combat.Damage, 15);
    EXPECT_EQ(HealthLost(behind), 0);

    // Pledged, it turns none.
    Gene({"P_MortgageContract", "0,0,0,0,0"}, {1, 5});
    ASSERT_TRUE(RunUntil([&] { return HealthLost(behind) > 0; }, 3));
    EXPECT_EQ(HealthLost(behind), 10);
}

TEST_F(GeneOptics, AShotBetweenManyMirrorsGainsFromNoMoreBouncesThanOneGives) {
    const TowerBase& gun = PutUnit(*this, "T_AK47", {2, 2}).Get<TowerBase>();
    // The plates form a ring: one at each end of the gun's row, two above and two below. A bullet
    // can go on bouncing among them for a long time.
    for (const Vector2Int cell : {Vector2Int{1, 2}, {4, 2}, {2, 1}, {3, 1}, {2, 3}, {3, 3}})
        PutUnit(*this, "P_ShadePlate", cell);
    // 8, and a quarter more three times, rounded up each time.
    EXPECT_EQ(MostDamageOfShots(gun), 17);
}

// There each bounces twice as often, and adds twice as much.
TEST_F(GeneOptics, MirrorsOnFrostRunesGainFromAllTheirBounces) {
    ASSERT_TRUE(GameplayMapThemeController::Instance()->ApplyMap("Snow"));
    Step(2);
    const std::vector<Vector2> mirrors{{1, 2}, {4, 2}, {2, 1}, {3, 1}, {2, 3}, {3, 3}};
    // The runes lie under exactly the cells that the plates are put on next. The list holds float
    // vectors for this call, which is why the cells are cast back below.
    Find<SnowAmplifierTiles>().RestorePositions(mirrors);
    const TowerBase& gun = PutTower(*this, "T_AK47", {2, 2});
    for (const Vector2 cell : mirrors)
        PutGene(*this, "P_ShadePlate", {static_cast<int>(cell.x), static_cast<int>(cell.y)});
    // 8, and half more six times, rounded up each time.
    EXPECT_EQ(MostDamageOfShots(gun), 93);
}

TEST_F(GeneOptics, AManaSplitterSplitsMoreUntilTheFightEnds) {
    GeneBase& splitter = Gene({"P_ManaSplitter", "2,0,10,1,3"}, kLens);
    const TowerBase& gun = Tower({"T_TestGun"}, kGun);
    const auto splits = [&] {
        EnemyBase& enemy = DummyNear(gun, {-3.8f, 0});
        const std::size_t count = ShotsBehind(splitter).size();
        Step(3);
        SavePicture("gene_splitter_" + std::to_string(count));
        // The enemy goes first and the field must then be empty of bullets, or the next count
        // would include some of these.
        enemy.Recycle();
        EXPECT_TRUE(RunUntil([] { return Bullets().empty(); }));
        return count;
    };
    Fight();
    GiveMana(splitter, 25);
    EXPECT_EQ(splits(), 4u);
    GiveMana(splitter, 500);
    // The 25 mana added two bullets, but 500 more add only one, so there is an upper limit. The
    // next fight starts again from two.
    EXPECT_EQ(splits(), 5u);
    EndFight();
    Fight();
    EXPECT_EQ(splits(), 2u);
}

// ---- hubs

TEST_F(GeneOptics, ThreeGunsOnAHubAreJoinedByThreeLinesThatHurt) {
    for (const Vector2Int cell : {Vector2Int{1, 4}, {3, 4}, {2, 5}}) Idle(cell);
    GeneBase& hub = Gene({"P_IRLaser", "50,0.5"}, kLens);
    Fight();
    EXPECT_EQ(Lines(), 3);
    // Each is in reach of one line only.
    const std::vector enemies{&DummyNear(hub, {0, -1.1f}), &DummyNear(hub, {-1.35f, 1.35f}),
                              &DummyNear(hub, {1.35f, 1.35f})};
    // The lines are already burning while the enemies are being placed. Refilling their health
    // lets all three be measured over the same two seconds.
    for (EnemyBase* enemy : enemies) enemy->FillHpTo(kDummyHealth);
    Run(2);
    SavePicture("gene_hub_triangle");
    // Four hits of 5 in two seconds. An enemy in reach of two lines would lose 40.
    for (const EnemyBase* enemy : enemies) EXPECT_EQ(HealthLost(*enemy), 4 * 5);
    Remove(UnitOnCell({2, 5})->Get<TowerBase>());
    // Two guns are left, and these need only one line between them.
    EXPECT_EQ(Lines(), 1);
    Remove(hub);
    EXPECT_EQ(Lines(), 0);
}

TEST_F(GeneOptics, ABlastHubSetsOffExplosionsWhereItHits) {
    for (const Vector2Int cell : {Vector2Int{1, 4}, {3, 4}}) Idle(cell);
    const GeneBase& hub = Gene({"P_BlastLaserHub", "100,2,100,300,2.5"}, kLens);
    Fight();
    const EnemyBase &touching = DummyNear(hub, {0, 0.8f}), &near = DummyNear(hub, {0, -1.6f});
    // The enemy below is out of reach of the line itself, so its first loss shows that an
    // explosion has happened. The one close to the line takes the line's 10 and the explosion's
    // 30.
    ASSERT_TRUE(RunUntil([&] { return HealthLost(near) > 0; }, 3));
    Step(4);
    SavePicture("gene_hub_blast");
    EXPECT_EQ(HealthLost(near), 30);
    EXPECT_EQ(HealthLost(touching), 10 + 30);
}

TEST_F(GeneOptics, ABogHubJoinsItsGunToAsManyPoolsAsItCan) {
    TowerBase& gun = Idle(kGun);
    Gene({"P_BogLaserHub", "70,0.5,2"}, kGun + Vector2Int{0, 1});
    Fight();
    EXPECT_EQ(Lines(), 0);
    // Three pools on different sides of the gun, of which only two are joined. The short wait lets
    // each leave the queue before the next is added.
    for (const Vector2 offset : {Vector2{-5, 0}, {-3, -4}, {3, 3}}) {
        Spill(gun, PlaceOf(gun) + offset, 1);
        Run(0.2);
    }
    EXPECT_EQ(Lines(), 2);
    // Stands halfway between the gun and the pool to its left, so that line hits it: twice in a
    // second for 7 each.
    EnemyBase& enemy = DummyNear(gun, {-2.5f, 0});
    enemy.FillHpTo(kDummyHealth);
    Run(1);
    SavePicture("gene_hub_bog");
    EXPECT_EQ(HealthLost(enemy), 2 * 7);
    EXPECT_TRUE(RunUntil([&] { return Lines() == 0; }));
}

// ---- acid

TEST_F(GeneOptics, QueuedPoolsComeOneAfterTheOtherAndNeverAfterTheFight) {
    TowerBase& gun = Idle(kGun);
    Fight();
    const EnemyBase& enemy = DummyNear(gun, {-3, 0});
    Spill(gun, PlaceOf(enemy), 2);
    // The queue is ticked by hand with no frame in between. The times add up to 0.11, 0.13, 0.23,
    // 0.25 and 1.25, so the first pool comes between 0.11 and 0.13 and the second between 0.23 and
    // 0.25. The long last tick must add none.
    for (const auto& [seconds, pools] :
         {std::pair{0.11f, 0u}, {0.02f, 1u}, {0.1f, 1u}, {0.02f, 2u}, {1.f, 2u}}) {
        Queue().Tick(seconds);
        EXPECT_EQ(Bullets(true).size(), pools);
    }
    EXPECT_EQ(Queue().PendingCount(), 0);
    ASSERT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }, 1));
    EXPECT_EQ(HealthLost(enemy), 2 * 4);
    EXPECT_EQ(CombatRuntimeUtility::GetPoisonStack(&enemy), 2 * 2);

    Spill(gun, PlaceOf(enemy), 2);
    // One long tick has to release both pools that fell due within it. The first two still lie
    // there, which makes four.
    Queue().Tick(0.3f);
    EXPECT_EQ(Bullets(true).size(), 4u);
    // Far more than could come out before the fight is won, so the queue is surely not empty when
    // it has to be cleared.
    Spill(gun, PlaceOf(enemy), 1000);
    WinFight(*this);
    EXPECT_EQ(Queue().PendingCount(), 0);
}

// ---- hand mirrors

class HandMirrors : public PlayFixture {};

// Alone on the field, whatever stands there is what they aim at.
TEST_F(HandMirrors, BearAllThatShootersSendThem) {
    for (const char* shooter : {"Archer", "Mage", "Wizard", "B_BowHero"})
        for (const char* charm : {"P_ShadePlate", "P_Scope"}) {
            StartOnOpenBoard(*this);
            const Ref<GeneBase> target = &PutGene(*this, charm, {1, 3});
            const Vector2 place = target->Transform().Position().XY();
            const std::int32_t health = target->Hp();
            StartQuietFight(*this);
            CeaseFire(*this);
            PutEnemy(*this, shooter, place - Vector2{4, 0});
            Run(14);
            // The charm may have been destroyed, so the reference is tested before its health is
            // read. The name is compared as a string, because two char pointers would compare by
            // address.
            EXPECT_EQ(target && target->Hp() == health, charm == std::string("P_ShadePlate"))
                << shooter << " at " << charm;
        }
}

}  // namespace
}  // namespace game
