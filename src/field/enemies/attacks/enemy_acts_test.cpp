/*
 * Plays real fights on a board and checks what particular enemies do, from the warning they give
 * to its effect on towers, the storage box and other enemies. A test places its units, runs the
 * fight until a condition holds or time is up, and then reads the live objects. Rows of similar
 * cases go through a trial that returns its faults as text, where an empty text means success.
 */
#include "combat/statuses/spike_target_registry.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/render/particle_system.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/enemies/presentation/enemy_weapon_view.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "run/loop/level_manager.h"
#include "testing/board_numbers.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

// What each kind of enemy does besides walking and striking, and the warning that it gives.
class EnemyActs : public PlayFixture {
protected:
    static constexpr std::int32_t kHealth = 100000;

    void SetUp() override {
        StartOnOpenBoard(*this);
        StartEmptyFight(*this);
        CeaseFire(*this);
        Toughen(Dragon());
    }

    static TowerBase& Dragon() { return DragonUnit().Get<TowerBase>(); }
    static void Toughen(TowerBase& tower) {
        tower.SetMaxHp(kHealth);
        tower.SetHp(kHealth);
    }
    static EnemyWeaponView& WeaponOf(const EnemyBase& enemy) {
        return *enemy.Object().TryGetBelow<EnemyWeaponView>();
    }
    static Vector2 PlaceOf(const Component& unit) { return unit.Transform().Position().XY(); }
    std::size_t StoredCount() const { return Find<StorageBoxController>().Items().size(); }
};

TEST_F(EnemyActs, ARiderRearsUpAndKnocksOneTowerIntoTheStorageBox) {
    // The place is copied here, because the tower itself is about to leave the board.
    const Vector2 front = PlaceOf(PutTower(*this, "T_Pistol", {9, 3}));
    TowerBase& behind = PutTower(*this, "T_Pistol", {8, 3});
    Toughen(behind);
    EnemyBase& rider = PutEnemy(*this, "Rider", front + Vector2{3, 0});
    rider.FillHpTo(kHealth);
    // Immunity to knockback serves as the sign of a charge, from the rearing up to its end.
    const auto isCharging = [&] { return rider.MovementController()->IsKnockbackImmune(); };
    ASSERT_TRUE(RunUntil(isCharging));
    const float start = PlaceOf(rider).x;
    // Stops 0.05 seconds before the windup ends: the rider has moved back, toward greater x and
    // away from the tower, but nothing has been knocked off yet.
    Run(rider.Data()->ChargeWindupDuration - 0.05);
    EXPECT_GT(PlaceOf(rider).x, start + rider.Data()->ChargeBackDistance * 0.8f);
    EXPECT_EQ(StoredCount(), 0u);
    SavePicture("rider_rears");

    ASSERT_TRUE(RunUntil([&] { return StoredCount() == 1; }, 0.5));
    EXPECT_EQ(UnitOnCell({9, 3}), nullptr);
    EXPECT_LT(Distance(rider.Rb()->Position(), front), 0.9f);
    Run(0.2);
    SavePicture("rider_hits");
    // The charge is spent on the first tower. The second one loses health but stays on the board,
    // so the box still holds one item.
    ASSERT_TRUE(RunUntil([&] { return behind.Hp() < kHealth; }));
    EXPECT_EQ(StoredCount(), 1u);
    EXPECT_FALSE(isCharging());
}

TEST_F(EnemyActs, AHeroCallsNobodyOntoAnItem) {
    Vector2 wall;
    for (const int y : {1, 2, 3, 4, 5}) {
        TowerBase& item = PutTower(*this, "T_SapphireWall", {9, y});
        Toughen(item);
        wall = PlaceOf(item);
    }
    EnemyBase& hero = PutEnemy(*this, "B_SummonerHero", wall + Vector2{1.5f, -2});
    // A static body keeps the hero beside the wall through all ten calls.
    hero.Rb()->SetBodyType(LightBodyType::Static);
    for (int calls = 0; calls < 10; ++calls) {
        // Three are the hero and the two he calls. Those two are recycled below, so that the count
        // can reach three again with the next call.
        ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 3; }, 15));
        for (EnemyBase* called : EnemiesOnField()) {
            EXPECT_NO_THROW(CheckThatItCanStandThere(*called));
            if (called != &hero) called->Recycle();
        }
    }
}

TEST_F(EnemyActs, ARiderDoesNotChargeThroughAStone) {
    for (const float height : {-0.4f, 0.0f, 0.4f}) {
        SCOPED_TRACE(height);
        // Each height gets a new board, as the rider and the stone of the last one would still
        // stand there.
        StartOnOpenBoard(*this);
        PutObstacle(*this, "O_Stone", {9, 3});
        const GridUnit& charm = PutUnit(*this, "P_Spring", {8, 3});
        const Vector2 stone = Board().GridPosToWorldPos({9, 3});
        StartEmptyFight(*this);
        CeaseFire(*this);
        EnemyBase& rider = PutEnemy(*this, "Rider", stone + Vector2{2, height});
        rider.FillHpTo(kHealth);
        float nearest = 2;
        (void)RunUntil(
            [&] {
                // The condition is used to sample the distance as the rider moves. Whether he gets
                // within 1 unit of the charm in 8 seconds does not matter, only how near he came
                // to the stone.
                nearest = std::min(nearest, Distance(PlaceOf(rider), stone));
                return Distance(PlaceOf(rider), charm.GetPosition()) < 1;
            },
            8);
        EXPECT_GT(nearest, 0.6f);
    }
}

TEST_F(EnemyActs, NobodyTouchesWhatIsCoatedWithTheGhost) {
    struct {
        Vector2Int cell;
        Ref<FieldItem> item;
        std::int32_t health = 0;
    } coated[] = {{{9, 3}, PutTower(*this, "T_Pistol", {9, 3})},
                  {{9, 4}, PutTower(*this, "T_SapphireWall", {9, 4})},
                  {{8, 3}, PutGene(*this, "P_Spring", {8, 3})},
                  // Where they stand before the dragon.
                  {{7, 3}, PutGene(*this, "P_Spring", {7, 3})}};
    for (auto& [cell, item, health] : coated) {
        ASSERT_TRUE(item->Coatings()->ApplyCoating(item->gridUnit.Get(), "P_GhostCoating", false).Success);
        // Read after the coating is applied, so that any change it makes is not taken for a wound.
        health = item->Hp();
    }
    constexpr std::int32_t kArmor = 500;
    const auto trial = [&](const std::string& id) {
        const std::int32_t before = Dragon().Hp();
        // Set anew for each enemy, so armor worn off by one is not blamed on the next.
        for (const auto& [cell, item, health] : coated) item->SetArmor(kArmor);
        EnemyBase& enemy = PutEnemy(*this, id, {6.5f, 0.2f});
        enemy.FillHpTo(1000 * kHealth);
        GiveTrait(enemy, "GE_ET_DevilBlade");
        (void)RunUntil([&] { return Dragon().Hp() < before; }, 20);
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        Step();
        std::string faults;
        // An item that is gone is caught first, which keeps the checks after it from following an
        // empty reference.
        for (const auto& [cell, item, health] : coated)
            if (!item || UnitOnCell(cell) != item->gridUnit.Get() || item->Hp() != health ||
                item->Armor() != kArmor)
                faults += Format("touches what stands at {0}, {1}. ", cell.x, cell.y);
        return faults;
    };
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Enemies), 5, {"Rider", "Suicider"}), trial), "");
}

// As its twin, which has stood aside.
TEST_F(EnemyActs, WhatARiderKnocksOffIsTheSameWhenItIsSetBack) {
    // Two units of one kind are set up, one is knocked off and dragged back to its old place, and
    // in the next shop their numbers must agree.
    const auto trial = [&](const std::string& id) -> std::string {
        StartOnOpenBoard(*this);
        // Even the longest stand clear of the dragon here, whose neighbors they'd else count.
        auto& twin = PutUnit(*this, id, {0, 3}).Get<FieldItem>();
        const Vector2 place = PutUnit(*this, id, {8, 3}).GetPosition();
        StartQuietFight(*this);
        CeaseFire(*this);
        EnemyBase& rider = PutEnemy(*this, "Rider", place + Vector2{2.4f, 0});
        rider.FillHpTo(1000 * kHealth);
        if (!RunUntil([&] { return StoredCount() == 1; })) return "stays where it is";
        rider.Recycle();
        WinFight(*this);
        PlayToNextShop(*this);
        Drag(Find<StorageBoxController>().Items().at(0)->Object(), Aim::InWorld(place));
        // The round's coins arrive meanwhile.
        Run(2);
        BoardNumbers aside, setBack;
        for (auto& [unit, numbers] : ReadBoardNumbers()) {
            // The leading space keeps an id from matching the tail of a longer one.
            if (!unit.ends_with(" " + id)) continue;
            // The cells tell the twins apart and are then dropped, as they must differ and would
            // show up as a difference.
            const bool isTwin = numbers["cells"] == ReadNumbers(twin)["cells"];
            numbers.erase("cells");
            (isTwin ? aside : setBack)[id] = numbers;
        }
        return DescribeDifferences(aside, setBack);
    };
    std::vector<std::string> items = MembersOf(Family::Towers);
    std::ranges::copy(MembersOf(Family::Charms), std::back_inserter(items));
    const std::vector<std::string> traps = MembersOf(Family::Traps);
    std::erase_if(items, [&](const std::string& id) { return std::ranges::count(traps, id) > 0; });
    const FamilyException exceptions[] = {{"P_HandGrenade", "it is spent when it is set down"},
                                          {"P_RedFruitTree", "only the twin has borne fruit"}};
    EXPECT_EQ(FaultsAmong(SomeOf(items, 2, {"T_GoldenWall"}), trial, exceptions), "");
}

// The held tower is the nearer one, only 1 unit from the rider, yet the revolver beyond it is what
// lands in the box.
TEST_F(EnemyActs, ARiderLeavesWhatAnAncientTentacleHolds) {
    TowerBase& held = PutTower(*this, "T_Pistol", {9, 3});
    Toughen(held);
    PutObstacle(*this, "O_AncientTentacle", {9, 4});
    PutTower(*this, "T_Revolver", {8, 2});
    PutEnemy(*this, "Rider", PlaceOf(held) + Vector2{1, 0}).FillHpTo(kHealth);
    ASSERT_TRUE(RunUntil([&] { return StoredCount() == 1; }, 5));
    EXPECT_EQ(Find<StorageBoxController>().Items()[0]->ID(), "T_Revolver");
    EXPECT_EQ(UnitOnCell({9, 3}), held.gridUnit.Get());
}

TEST_F(EnemyActs, ARiderWhoFallsWhileRearingUpLeavesTheTowerAndChargesInHisNextLife) {
    const Vector2 place = PlaceOf(PutTower(*this, "T_Pistol", {9, 3})) + Vector2{2, 0};
    EnemyBase& rider = PutEnemy(*this, "Rider", place);
    ASSERT_TRUE(RunUntil([&] { return rider.MovementController()->IsKnockbackImmune(); }));
    Run(rider.Data()->ChargeWindupDuration / 2);
    rider.Dead();
    Run(1.5);
    EXPECT_EQ(StoredCount(), 0u);
    // The pool hands out the same object, so a charge left over from the first life would show in
    // the second.
    ASSERT_EQ(&PutEnemy(*this, "Rider", place), &rider);
    EXPECT_TRUE(RunUntil([&] { return StoredCount() == 1; }, 3));
}

TEST_F(EnemyActs, AWizardsStaffGlowsBeforeTheBoltThatSilencesATower) {
    TowerBase& gun = PutTower(*this, "T_Pistol", {9, 3});
    Toughen(gun);
    EnemyBase& wizard = PutEnemy(*this, "Wizard", PlaceOf(gun) + Vector2{2.5f, 0});
    wizard.FillHpTo(kHealth);
    ASSERT_TRUE(RunUntil([&] { return WeaponOf(wizard).IsEmpoweredGlowFullyVisible(); }, 12));
    // The gun has been hitting the wizard up to now. Without this, a gun that never fires would
    // pass the check for silence below.
    EXPECT_LT(wizard.Health(), kHealth);
    SavePicture("wizard_glows");
    // The charge is spent in the moment the bolt leaves, so the end of readiness marks the shot.
    ASSERT_TRUE(RunUntil([&] { return !wizard.AttackController()->IsDisableProjectileEmpoweredReady(); }, 3));
    const std::int32_t health = gun.Hp();
    ASSERT_TRUE(RunUntil([&] { return gun.Hp() < health; }, 1));
    // The last bullet lands.
    Run(0.5);
    SavePicture("wizard_silences");
    const std::int64_t left = wizard.Health();
    // Counted from the hit on the gun, the wizard stays unhurt from 0.5 to 0.5 + 2.3 = 2.8
    // seconds, and is hurt again before 5.3 have passed.
    EXPECT_FALSE(RunUntil([&] { return wizard.Health() < left; }, 2.3));
    EXPECT_TRUE(RunUntil([&] { return wizard.Health() < left; }, 2.5));
}

TEST_F(EnemyActs, ABombersFuseBurnsAndHeCanBeStoppedUntilItEnds) {
    EnemyBase& bomber = PutEnemy(*this, "Suicider", {3, 0});
    ASSERT_TRUE(RunUntil([&] { return bomber.AttackController()->IsSuicideExploding(); }));
    Run(0.1);
    for (const char* name : {"bomber_fuse_1", "bomber_fuse_2", "bomber_fuse_3"}) {
        Step(5);
        SavePicture(name);
    }
    const auto sparks = bomber.Object().GetAllBelow<engine::ParticleSystem>();
    EXPECT_TRUE(std::ranges::any_of(sparks, [](const auto* spark) { return spark->LiveCount() > 0; }));
    // He dies with the fuse lit. A second later the dragon has lost no health, so death alone sets
    // off no blast.
    bomber.Dead();
    Run(1);
    EXPECT_EQ(Dragon().Hp(), kHealth);
}

TEST_F(EnemyActs, ABombersBlastIsSeenAsFarAsItReaches) {
    const float reach = PutEnemy(*this, "Suicider", {3, 0}).Data()->SuicideAttackRange;
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField("Suicider").empty(); }));
    const auto ball = [&] { return TryFind("Ball"); };
    ASSERT_TRUE(ball());
    // ShowBlast passes the range on as the scale unchanged, so the two can be compared exactly.
    EXPECT_EQ(ball()->Parent()->Transform().LocalScale().x, reach);
    Run(1);
    EXPECT_FALSE(ball());
}

TEST_F(EnemyActs, TheBowHeroShootsAFan) {
    const EnemyBase& hero = PutEnemy(*this, "B_BowHero", {4, 2});
    const std::vector<BulletRuntime*>& arrows = Find<BulletWorldDriver>().ActiveBullets();
    ASSERT_TRUE(RunUntil([&] { return !arrows.empty(); }));
    // LaunchAttack spawns the whole fan within one call, so the first tick with an arrow has them
    // all.
    ASSERT_EQ(std::ssize(arrows), hero.Data()->RangedProjectileCount);
    // A cosine below 0.99 means that the first and last arrows are more than about 8 degrees
    // apart.
    EXPECT_LT(Dot(arrows.front()->Motion.Direction, arrows.back()->Motion.Direction), 0.99f);
    Run(0.2);
    SavePicture("bow_hero");
}

TEST_F(EnemyActs, ArrowsOfAFightThatIsWonHitNobody) {
    LevelManager& level = *LevelManager::Instance();
    for (const std::int32_t round : {0, level.MaxRound() - 1}) {
        SCOPED_TRACE(round);
        level.SkipRound(round);
        StartEmptyFight(*this);
        EnemyBase& hero = PutEnemy(*this, "B_BowHero", {4, 0});
        const std::vector<BulletRuntime*>& arrows = Find<BulletWorldDriver>().ActiveBullets();
        ASSERT_TRUE(RunUntil([&] { return !arrows.empty(); }));
        // With 1 health left any wound would show, and with the hero recycled only arrows already
        // in the air could deal it.
        Dragon().SetHp(1);
        hero.Recycle();
        level.CombatWaveClear();
        Run(2);
        EXPECT_EQ(Dragon().Hp(), 1);
    }
    EXPECT_TRUE(level.IsVictorySettlementPhase());
    DamageInfo late{.damage = 5};
    Dragon().TakeDamage(late);
    EXPECT_EQ(Dragon().Hp(), 1) << "The run may go on from here.";
}

// The object of one that has fallen is soon somebody else.
TEST_F(EnemyActs, SpikesWoundNobodyForAnArrowOfTheFallen) {
    TowerBase& wall = PutTower(*this, "T_SapphireWall", {9, 3});
    Toughen(wall);
    wall.Spikes()->SetNamedStack(&wall.Object(), "Test", 5);
    const std::vector<BulletRuntime*>& arrows = Find<BulletWorldDriver>().ActiveBullets();
    // The first turn is the counterproof: a living archer is wounded by the spikes his arrow
    // meets.
    for (const bool hasFallen : {false, true}) {
        EnemyBase* archer = &PutEnemy(*this, "Archer", PlaceOf(wall) + Vector2{2.5f, 0});
        archer->FillHpTo(kHealth);
        ASSERT_TRUE(RunUntil([&] { return !arrows.empty(); }));
        if (hasFallen) {
            archer->Recycle();
            // The same object now lives as another archer far away, while the arrow in the air
            // still stems from the first one. Full health makes a wound that reaches the wrong
            // archer visible.
            ASSERT_EQ(&PutEnemy(*this, "Archer", {-9, 3}), archer);
            archer->FillHpTo(kHealth);
        }
        const std::int32_t before = wall.Hp();
        ASSERT_TRUE(RunUntil([&] { return wall.Hp() < before; }));
        Step(2);
        EXPECT_EQ(archer->Health() < kHealth, !hasFallen);
        archer->Recycle();
        ASSERT_TRUE(RunUntil([&] { return arrows.empty(); }));
    }
}

TEST_F(EnemyActs, HeroesHeartenThoseBesideThemUntilTheyFall) {
    // One knight stands 1.5 units from either hero, the other about 22 units away as the measure
    // of an unaided attack.
    const EnemyBase &near = PutEnemy(*this, "Knight", {11, 1.5f}), &far = PutEnemy(*this, "Knight", {-11, 0});
    const auto attack = [](const EnemyBase& enemy) {
        return enemy.AttackController()->GetFinalAttackValue(EnemyAttackType::Melee);
    };
    EnemyBase &sword = PutEnemy(*this, "B_SwordHero", {11, 0}),
              &shield = PutEnemy(*this, "B_ShieldHero", {11, 3});
    Run(1.5);
    int heartened = 0;
    // Counts the frames in which both effects hold at once, half as much attack again and immunity
    // to knockback. More than 160 of 180 leaves room for at most 19 without them.
    for (int frame = 0; frame < 180; ++frame, Step())
        heartened += attack(near) == attack(far) * 1.5f && near.MovementController()->IsKnockbackImmune();
    // A pulse waits up to three ticks for its turn.
    EXPECT_GT(heartened, 160);
    EXPECT_FALSE(far.MovementController()->IsKnockbackImmune());
    sword.Dead();
    shield.Dead();
    Run(1.2);
    EXPECT_EQ(attack(near), attack(far));
    EXPECT_FALSE(near.MovementController()->IsKnockbackImmune());
}

TEST_F(EnemyActs, TheSummonerRaisesHisStaffBeforeAnybodyComes) {
    const EnemyBase& hero = PutEnemy(*this, "B_SummonerHero", {9, 0});
    ASSERT_TRUE(RunUntil([&] { return WeaponOf(hero).SummonCastProgress() >= 1; }, 15));
    // At full cast progress the hero is still alone, so the raised staff is a warning ahead of the
    // call.
    EXPECT_EQ(EnemiesOnField().size(), 1u);
    Run(0.2);
    SavePicture("summoner_casts");
    EXPECT_TRUE(
        RunUntil([&] { return std::ssize(EnemiesOnField()) == 1 + hero.Data()->SummonCountPerWave; }, 3));
    EXPECT_TRUE(RunUntil([&] { return WeaponOf(hero).SummonCastProgress() <= 0; }, 1));
}

TEST_F(EnemyActs, AnEngineerBuildsOneStatueUnlessHeIsKilledAtIt) {
    const auto statues = [&] { return World().FindAll<ObstacleBase>().size(); };
    EnemyBase& unlucky = PutEnemy(*this, "Engineer", {4, 2});
    const float seconds = unlucky.Data()->BuildDuration;
    Run(seconds / 2);
    unlucky.Dead();
    // Another whole building time passes, enough for a statue to be finished if the work went on
    // without him.
    Run(seconds);
    EXPECT_EQ(statues(), 0u);
    PutEnemy(*this, "Engineer", {4, 2});
    // Time enough for three statues, yet he builds one.
    Run(seconds * 3);
    EXPECT_EQ(statues(), 1u);
}

}  // namespace
}  // namespace game
