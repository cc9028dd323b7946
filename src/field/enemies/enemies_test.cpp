#include "engine/base/random.h"
#include "engine/base/test_mode.h"
#include "engine/render/particle_system.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

class Enemies : public PlayFixture {
protected:
    void SetUp() override {
        StartOnOpenBoard(*this);
        StartEmptyFight(*this);
        CeaseFire(*this);
        Dragon().SetMaxHp(100000);
        Dragon().SetHp(100000);
    }

    static TowerBase& Dragon() { return DragonUnit().Get<TowerBase>(); }
    static float DistanceToDragon(const EnemyBase& enemy) {
        return enemy.Transform().Position().XY().Length();
    }
};

TEST_F(Enemies, EachFighterComesAndHurtsTheDragonFromItsOwnDistance) {
    const struct {
        const char* id;
        bool isRanged;
    } fighters[] = {{"Common", false},   {"Strong", false},       {"Knight", false},      {"Armor", false},
                    {"Assassin", false}, {"Wolf", false},         {"GhostEnemy", false},  {"Rider", false},
                    {"Priest", false},   {"B_ShieldHero", false}, {"B_SwordHero", false}, {"Archer", true},
                    {"Mage", true},      {"Wizard", true},        {"B_BowHero", true},    {"Sheep", false}};
    for (const auto& fighter : fighters) {
        SCOPED_TRACE(fighter.id);
        const std::int32_t before = Dragon().Hp();
        EnemyBase& enemy = PutEnemy(*this, fighter.id, {5.5f, 0.3f});
        EXPECT_TRUE(RunUntil([&] { return Dragon().Hp() < before; }, 20));
        EXPECT_EQ(DistanceToDragon(enemy) > 2.5f, fighter.isRanged) << DistanceToDragon(enemy);
        enemy.Recycle();
        Run(1);
    }
}

TEST_F(Enemies, EachKindIsSeenWhereShotsHitIt) {
    const auto trial = [&](const std::string& id) -> std::string {
        EnemyBase& enemy = PutEnemy(*this, id, {-4, 0});
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        // Some hover, up and down.
        float farthest = 0;
        for (int i = 0; i < 10; ++i) {
            Run(0.1);
            const Vector2 middle = enemy.Sr()->Bounds().center.XY();
            farthest = std::max(farthest, Distance(middle, enemy.lifecycleTriggerCollider->WorldCenter()));
        }
        const float radius = enemy.lifecycleTriggerCollider->WorldRadius();
        for (EnemyBase* each : EnemiesOnField()) each->Recycle();
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        return farthest < 0.8f * radius ? "" : Format("its middle is {0} away", farthest);
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Enemies), trial), "");
}

// From every cell of the field's edge, one at a time.
TEST_F(Enemies, EveryKindReachesTheDragonFromEverySide) {
    static constexpr float kLongestSeconds = 60;
    const Vector2Int size = Board().mapSize;
    std::vector<Vector2> places;
    for (int x = 0; x < size.x; ++x)
        for (int y = 0; y < size.y; ++y)
            if (x == 0 || y == 0 || x == size.x - 1 || y == size.y - 1)
                places.push_back(Board().GridPosToWorldPos({x, y}) * 1.2f);
    const auto comeFrom = [&](const std::string& id, Vector2 place) {
        const std::int32_t before = Dragon().Hp();
        PutEnemy(*this, id, place);
        const bool hasArrived = RunUntil([&] { return Dragon().Hp() < before; }, kLongestSeconds);
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        Step();
        return hasArrived;
    };
    const auto trial = [&](const std::string& id) -> std::string {
        for (const Vector2 place : places) {
            if (!comeFrom(id, place)) return Format("never comes from {0}, {1}", place.x, place.y);
            Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        }
        return {};
    };
    const FamilyException exceptions[] = {{"BombSheep", "it only waits for its own blast"},
                                          {"EnemyBody", "it is a corpse"}};
    EXPECT_EQ(FaultsAmong(SomeOf(MembersOf(Family::Enemies), 1, {"Engineer"}), trial, exceptions), "");

    // Those that come after many engineers, and along the border of two rows.
    for (int i = 0; i < 12; ++i)
        EXPECT_TRUE(comeFrom("Engineer", {-7, 0.4f * static_cast<float>(i % 5 - 2)}));
    // Somebody else's stones shut the way in, then the whole side.
    const std::vector<Vector2Int> walls[] = {
        {{0, 3}}, {{0, 4}}, {{0, 0}, {0, 1}, {0, 2}, {0, 3}, {0, 4}, {0, 5}, {0, 6}, {0, 7}}};
    for (const std::vector<Vector2Int>& wall : walls)
        for (const char* kind : {"Common", "Engineer"}) {
            Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
            for (const Vector2Int stone : wall) PutObstacle(*this, "O_Stone", stone);
            EXPECT_TRUE(comeFrom(kind, {-9, 0}))
                << kind << " before " << wall.size() << " from " << wall[0].y;
        }
}

TEST_F(Enemies, LargeOnesDontHoldEachOtherUpBeforeAGapInTheStones) {
    const struct {
        std::vector<Vector2Int> stones;
        const char* kind;
        Vector2 place, placeOfShieldHero;
    } cases[] = {{{{0, 0}, {0, 2}, {0, 4}, {0, 6}}, "B_SwordHero", {-6.42f, 0}, {-6.385f, -0.837f}},
                 {{{3, 7}, {5, 7}}, "Knight", {-1.168f, 4.139f}, {-1.764f, 4.346f}}};
    for (const auto& one : cases) {
        for (const Vector2Int stone : one.stones) PutObstacle(*this, "O_Stone", stone);
        const Ref<EnemyBase> both[] = {PutEnemy(*this, one.kind, one.place),
                                       PutEnemy(*this, "B_ShieldHero", one.placeOfShieldHero)};
        const auto isIn = [](const Ref<EnemyBase>& enemy) { return DistanceToDragon(*enemy) < 3.7f; };
        EXPECT_TRUE(RunUntil([&] { return std::ranges::all_of(both, isIn); }, 60)) << one.kind;
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    }

    // A gap beside the dragon has room for one, who then strikes him.
    for (int x = 4; x <= 7; ++x)
        for (int y = 2; y <= 5; ++y)
            if (!UnitOnCell({x, y}) && Vector2Int{x, y} != Vector2Int{4, 3})
                PutObstacle(*this, "O_Stone", {x, y});
    const std::int32_t before = Dragon().Hp();
    PutEnemy(*this, "B_SwordHero", {-2.42f, 0});
    PutEnemy(*this, "B_ShieldHero", {-2.38f, -0.83f});
    EXPECT_TRUE(RunUntil([&] { return Dragon().Hp() < before; }, 30));
}

// Mirrors throw shots back, but whoever must break one isn't kept out by it for ever.
TEST_F(Enemies, ShootersBreakTheMirrorThatBarsTheLastWay) {
    for (const char* kind : {"Archer", "Mage", "Wizard", "B_BowHero"}) {
        for (const Ref<GridTile>& tile : Board().gridTiles)
            if (!tile->gridUnit)
                Find<ObstacleSpawner>().TrySpawnObstacleOnTile(tile.Get(), "O_MirrorCrystal");
        const std::size_t before = World().FindAll<ObstacleBase>().size();
        const EnemyBase& enemy = PutEnemy(*this, kind, {-9, 0.5f});
        EXPECT_TRUE(RunUntil([&] { return World().FindAll<ObstacleBase>().size() < before; }, 120))
            << kind << " at " << enemy.Transform().Position().x;
        for (EnemyBase* each : EnemiesOnField()) each->Recycle();
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Step(2);
    }
}

// Nobody who stands still for ever, and no two who hold each other up.
TEST_F(Enemies, ACrowdFindsItsWayThroughAnyStones) {
    std::vector<std::string> kinds = MembersOf(Family::Enemies);
    // A bomb and a corpse don't come, and of those who are summoned there is no end.
    std::erase_if(kinds, [](const std::string& id) {
        return id == "BombSheep" || id == "EnemyBody" || id == "B_SummonerHero";
    });
    for (RandomTest test(100); test.Next();) {
        Random& lot = test.Source();
        const std::string stone = lot.Pick(MembersOf(Family::Obstacles));
        const float share = lot.Range(0.1f, 0.6f);
        for (const Ref<GridTile>& tile : Board().gridTiles)
            if (lot.Unit() < share) Find<ObstacleSpawner>().TrySpawnObstacleOnTile(tile.Get(), stone);

        // Whoever has struck the dragon makes room for the next.
        std::vector<Ref<EnemyBase>> arrived;
        SubscriptionBag blows;
        for (const std::string& kind : kinds) {
            const float angle = lot.Range(0.0f, 6.28f);
            const EnemyBase& enemy = PutEnemy(*this, kind, {11 * std::cos(angle), 7 * std::sin(angle)});
            blows += enemy.AttackController()->OnAttackPerformed.Subscribe([&](const auto& attack) {
                if (attack.PrimaryTarget.Get() == &Dragon().Object()) arrived.push_back(attack.Attacker);
            });
        }
        const auto isOver = [&] {
            for (const Ref<EnemyBase>& enemy : std::exchange(arrived, {}))
                if (!enemy->IsDead()) enemy->Recycle();
            return EnemiesOnField().empty();
        };
        ASSERT_TRUE(RunUntil(isOver, 600))
            << stone << ", run " << test.Run() << ": " << EnemiesOnField()[0]->Data()->ID << " is left";
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Step(2);
    }
}

TEST_F(Enemies, NobodyStandsBeforeTheCornerOfAStone) {
    PutObstacle(*this, "O_Stone", {1, 4});
    const Vector2 stone = Board().GridPosToWorldPos({1, 4});
    for (const char* id : {"Common", "Knight", "B_ShieldHero"})
        for (const float height : {-0.4f, -0.1f, 0.2f}) {
            const Ref<EnemyBase> enemy = PutEnemy(*this, id, stone + Vector2{-2, height});
            const double walk = 3 / enemy->Data()->MoveSpeed;
            const auto isPast = [&] { return enemy->Transform().Position().x > stone.x + 1; };
            EXPECT_TRUE(RunUntil(isPast, 1.5 * walk)) << id << " from " << height;
            enemy->Recycle();
            Step();
        }
}

TEST_F(Enemies, StepOutFromUnderStonesThatAreRaisedOverThem) {
    const Vector2 corner = Board().GridPosToWorldPos({1, 4});
    for (const char* id : {"Common", "Knight", "B_ShieldHero", "Assassin"}) {
        for (int i = 0; i < 24; ++i)
            PutEnemy(*this, id,
                     corner + Vector2{0.25f * static_cast<float>(i % 8), 0.6f * static_cast<float>(i / 8)});
        for (int x = 1; x <= 3; ++x)
            for (int y = 4; y <= 7; ++y) PutObstacle(*this, "O_Stone", {x, y});
        Run(1.5);
        for (EnemyBase* enemy : EnemiesOnField()) {
            Vector2Int cell;
            if (Board().TryWorldPosToGridPosNoClamp(enemy->Transform().Position().XY(), cell))
                EXPECT_FALSE(Board().CheckHasObstacle(cell)) << id << " in " << cell.x << ", " << cell.y;
            enemy->Recycle();
        }
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Step();
    }
}

// The stone pushes it into the gun, and the gun back under the stone.
TEST_F(Enemies, StepOutFromBetweenAGunAndTheStoneThatIsRaisedBesideIt) {
    for (const char* id : {"Common", "Priest", "Knight"})
        for (const Vector2Int side : {Vector2Int{1, 0}, {0, 1}, {0, -1}}) {
            SCOPED_TRACE(Format("{0}, {1}, {2}", id, side.x, side.y));
            GridUnit& gun = PutUnit(*this, "T_Pistol", {8, 4});
            EnemyBase& enemy =
                PutEnemy(*this, id, NearestPlaceToStand(*this, gun.GetPosition(), side.ToFloat()));
            enemy.FillHpTo(1'000'000);
            Step(2);
            PutObstacle(*this, "O_EngineerStatue", Vector2Int{8, 4} + side);
            Run(1);
            float farthest = 0;
            for (int frame = 0; frame < 20; ++frame) {
                const Vector2 before = enemy.Transform().Position().XY();
                Step();
                farthest = std::max(farthest, Distance(enemy.Transform().Position().XY(), before));
            }
            EXPECT_LT(farthest, 0.1f);
            enemy.Recycle();
            World().Destroy(gun.Object());
            Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
            Step();
        }
}

TEST_F(Enemies, NobodyIsSoLightThatABlowThrowsHimThroughAStone) {
    PutObstacle(*this, "O_Stone", {9, 3});
    const Vector2 stone = Board().GridPosToWorldPos({9, 3});
    for (const char* id : {"Sheep", "Wolf", "Common"})
        for (const float strength : {10.0f, 16.0f, 25.0f, 100.0f}) {
            EnemyBase& enemy = PutEnemy(*this, id, stone + Vector2{0.9f, 0});
            enemy.MovementController()->ApplyKnockback({-1, 0}, strength);
            Run(0.3);
            EXPECT_GT(enemy.Transform().Position().x, stone.x) << id << ", " << strength;
            enemy.Recycle();
        }
}

TEST_F(Enemies, ABomberDiesOfItsOwnBlast) {
    PutEnemy(*this, "Suicider", {3, 0});
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().empty(); }));
    EXPECT_EQ(Dragon().Hp(), 100000 - 15);
}

TEST_F(Enemies, AnEnemyAttacksTheWallInItsWay) {
    auto& wall = PutUnit(*this, "T_SapphireWall", {7, 3}).Get<TowerBase>();
    const std::int32_t before = wall.Hp() + wall.Armor();
    PutEnemy(*this, "Common", {wall.Transform().Position().x + 1.2f, wall.Transform().Position().y});
    EXPECT_TRUE(RunUntil([&] { return wall.Hp() + wall.Armor() < before; }));
}

TEST_F(Enemies, SupportersHealBuildAndSummon) {
    EnemyBase& patient = PutEnemy(*this, "Knight", {11, 0});
    HitEnemy(patient, 100);
    PutEnemy(*this, "Priest", {11, 1});
    EXPECT_TRUE(RunUntil([&] { return patient.Health() > 80; }, 4));

    PutEnemy(*this, "Engineer", {-7, 0});
    EXPECT_TRUE(RunUntil([&] { return World().FindFirst<ObstacleBase>() != nullptr; }, 20));

    const std::size_t before = EnemiesOnField().size() + 1;
    PutEnemy(*this, "B_SummonerHero", {0, 7});
    ASSERT_TRUE(RunUntil([&] { return EnemiesOnField().size() > before; }, 15));
    for (const EnemyBase* enemy : EnemiesOnField()) EXPECT_TRUE(enemy->IgnoreWaveClearRequirementKill());
}

TEST_F(Enemies, WhoeverStaysNearASwordHeroStaysStronger) {
    EnemyBase& knight = PutDummy(*this, {8, 0});
    EnemyBase& hero = PutEnemy(*this, "B_SwordHero", {8, 1});
    hero.Rb()->SetBodyType(LightBodyType::Static);
    const auto attack = [&] {
        return knight.AttackController()->GetFinalAttackValue(EnemyAttackType::Melee);
    };
    const float alone = attack();
    ASSERT_TRUE(RunUntil([&] { return attack() > alone; }, 3));
    EXPECT_FALSE(RunUntil([&] { return attack() <= alone; }, 5));
}

TEST_F(Enemies, AWolfLeavesItsWayForASheep) {
    const EnemyLife sheep(&PutEnemy(*this, "Sheep", {9, 2}));
    PutEnemy(*this, "Wolf", {8, 0});
    EXPECT_TRUE(RunUntil([&] { return sheep.Get()->GetHpRatio() < 1; }, 4));
    for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();

    // It also finds its way round stones that lie between them.
    for (const int y : {2, 3, 4, 5}) PutObstacle(*this, "O_Stone", {3, y});
    EnemyBase& hidden = PutEnemy(*this, "Sheep", {-1.8f, 0.3f});
    hidden.FillHpTo(1000);
    PutEnemy(*this, "Wolf", {-6, 0.3f});
    EXPECT_TRUE(RunUntil([&] { return hidden.GetHpRatio() < 1; }, 30));
}

TEST_F(Enemies, AHitIsToldInOrderAndAVetoStopsIt) {
    EnemyBase& enemy = PutEnemy(*this, "Common", {10, 0});
    std::vector<std::string> told;
    bool isAllowed = false;
    SubscriptionBag listeners;
    listeners += enemy.OnCombatDamageBefore.Subscribe([&](DamageInfo&) {
        told.emplace_back("before");
        return isAllowed;
    });
    listeners += enemy.OnHPChanged.Subscribe(
        [&](DamageInfo& hit) { told.push_back(Format("health {0}", hit.damage)); });
    listeners += enemy.OnUnitDead.Subscribe([&] { told.emplace_back("dead"); });
    EXPECT_EQ(HitEnemy(enemy, 7), 0);
    isAllowed = true;
    EXPECT_EQ(HitEnemy(enemy, 7), 7);
    HitEnemy(enemy, 23);
    EXPECT_THAT(told, testing::ElementsAre("before", "before", "health 7", "before", "health 23", "dead"));
}

TEST_F(Enemies, AFlierGoesUpInSmokeWhereHeIsSeen) {
    EnemyBase& flier = PutEnemy(*this, "Common", {8, 1});
    GiveTrait(flier, "GE_ET_Fly");
    Run(0.5);
    const float height = flier.Sr()->Bounds().center.y;
    flier.Dead();
    const std::vector<ParticleSystem*> effects = World().FindAll<ParticleSystem>();
    const auto smoke = std::ranges::find_if(effects, [](const ParticleSystem* effect) {
        return effect->Name().starts_with("Particle_OnEnemyDie(");
    });
    ASSERT_NE(smoke, effects.end());
    EXPECT_NEAR((*smoke)->Transform().Position().y, height, 0.05f);
}

TEST_F(Enemies, APooledObjectBeginsANewLife) {
    EnemyBase& first = PutEnemy(*this, "Knight", {10, 0});
    const EnemyLife firstLife(&first);
    int deaths = 0;
    const Subscription listener = first.OnUnitDead.Subscribe([&] { ++deaths; });
    Step(3);
    first.SwitchStandPoint(UnitStandPoint::Gun);
    HitEnemy(first, 1000);

    EnemyBase& second = *Find<SpawnManager>().SpawnEnemy("Knight", {-10, 0, 0});
    ASSERT_EQ(&second, &first);
    EXPECT_FALSE(firstLife.IsCurrent());
    EXPECT_EQ(second.Health(), 180);
    EXPECT_EQ(second.StandPoint(), UnitStandPoint::Monster);
    EXPECT_FALSE(second.IgnoreWaveClearRequirementKill());
    second.SetIgnoreWaveClearRequirementKill(true);
    Run(1);
    EXPECT_NEAR(second.Transform().Position().x, -9.5f, 0.2f);
    HitEnemy(second, 1000);
    EXPECT_EQ(deaths, 1);
}

TEST_F(Enemies, OneThatIsReusedOnTheSpotAttacksAndIsShotAt) {
    EnemyBase* enemy = &PutEnemy(*this, "Knight", {1.4f, 0});
    PutUnit(*this, "T_Pistol", {7, 6});
    for (int life = 0; life < 3; ++life) {
        SCOPED_TRACE(life);
        const std::int32_t before = Dragon().Hp();
        EXPECT_TRUE(RunUntil([&] { return Dragon().Hp() < before && enemy->GetHpRatio() < 1; }, 4));
        const Vector2 place = enemy->Transform().Position().XY();
        enemy->Recycle();
        ASSERT_EQ(&PutEnemy(*this, "Knight", place), enemy);
    }
}

TEST_F(Enemies, TheHitsOfOneFrameShowAsOneNumber) {
    EnemyBase& knight = PutEnemy(*this, "Knight", {4, 0});
    Step(2);
    std::vector<std::string> shown;
    const Subscription watching = Find<FloatingTextManager>().textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { shown.emplace_back(text); });
    for (const std::int32_t damage : {3, 4, 5}) HitEnemy(knight, damage);
    Step();
    HitEnemy(knight, 6);
    Step();
    // The last blow's number outlives the enemy.
    knight.SetHp(7);
    HitEnemy(knight, 7);
    Step();
    EXPECT_THAT(shown, testing::ElementsAre("12", "6", "7"));
}

TEST_F(Enemies, RangeQueriesFindTheLivingOfOneSide) {
    EnemyBase &near = PutEnemy(*this, "Common", {10, 0}), &edge = PutEnemy(*this, "Common", {10, 2.9f});
    EnemyBase &ally = PutEnemy(*this, "Common", {11, 0}), &dead = PutEnemy(*this, "Common", {9, 0});
    PutEnemy(*this, "Common", {10, -3.2f});
    ally.SwitchStandPoint(UnitStandPoint::Gun);
    HitEnemy(dead, 1000);
    std::vector<EnemyBase*> found;
    Find<SpawnManager>().GetEnemiesInRange(UnitStandPoint::Monster, {10, 0, 0}, 3, found);
    EXPECT_THAT(found, testing::UnorderedElementsAre(&near, &edge));
    Find<SpawnManager>().GetEnemiesInRange(UnitStandPoint::Gun, {10, 0, 0}, 3, found);
    EXPECT_THAT(found, testing::ElementsAre(&ally));
}

TEST_F(Enemies, HealthGoesBeyondThirtyTwoBits) {
    EnemyBase& enemy = PutEnemy(*this, "Common", {10, 0});
    enemy.FillHpTo(5'000'000'000);
    EXPECT_EQ(HitEnemy(enemy, 2'000'000'000), 2'000'000'000);
    EXPECT_EQ(enemy.Hp(), std::numeric_limits<std::int32_t>::max());
    EXPECT_NEAR(enemy.GetHpRatio(), 0.6f, 0.001f);
}

TEST_F(Enemies, AllKindsCanBeSeenTogether) {
    int place = 0;
    for (const char* id :
         {"Common",   "Strong", "Archer",     "Suicider",     "Knight",      "Sheep",     "BombSheep",
          "Assassin", "Wolf",   "GhostEnemy", "Armor",        "Wizard",      "Mage",      "Priest",
          "Engineer", "Rider",  "EnemyBody",  "B_ShieldHero", "B_SwordHero", "B_BowHero", "B_SummonerHero"}) {
        const float angle = static_cast<float>(place++) * 0.299f;
        PutEnemy(*this, id, {7 * std::cos(angle), 3.8f * std::sin(angle)});
    }
    Run(0.6);
    HitEnemy(*EnemiesOnField("Knight").at(0), 24);
    HitEnemy(*EnemiesOnField("B_SwordHero").at(0), 186, DamageType::Fire);
    Step(4);
    SavePicture("enemies");
    Run(3);
    SavePicture("enemies_attacking");
    EXPECT_LT(Dragon().Hp(), 100000);
}

}  // namespace
}  // namespace game
