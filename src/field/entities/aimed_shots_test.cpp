/*
 * Plays short fights to check that ranged attacks wound what they are sent at. A trial puts out
 * one shooter, sets targets at chosen distances from it, runs the game until one of them is harmed
 * or patience ends, and clears the field for the next. Failures are gathered as text, so a test
 * passes when the joined text is empty and otherwise tells which kinds stayed unharmed. The last
 * test instead follows shots whose archers are already gone.
 */
#include "catalog/black_board/game_black_board.h"
#include "catalog/records/enemy_data.h"
#include "combat/content/towers/laser_tower_configuration.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_world.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/physics2d/light_body.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "testing/family_trial.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Whoever can be sent at something harms it.
class AimedShots : public MechanismFixture {
protected:
    static constexpr std::string_view kEnemy = "Common", kHero = "B_SwordHero", kObstacle = "O_Stone";
    // Handed to RunUntil for one set of targets. A kind that is tried at two distances can
    // therefore wait twice this long, 120 in all, before it counts as unharmed.
    static constexpr double kPatience = 60;

    // Left empty because the tests begin differently: four call StartOnOpenBoard and one
    // StartInCamp, each before it touches the dragon or the board.
    void SetUp() override {}
    // The enemies mustn't end the run meanwhile.
    static void StrengthenDragon() {
        auto& dragon = DragonUnit().Get<TowerBase>();
        dragon.SetMaxHp(kDummyHealth);
        dragon.SetHp(kDummyHealth);
    }
    // Without the records that only tell a weapon's damage apart.
    static std::vector<std::string> Guns() {
        std::vector<std::string> guns = MembersOf(Family::Guns);
        std::erase_if(guns, [](const std::string& id) {
            return GameBlackBoard::Instance()->GetTowerData(id)->RankLevel == EItemRarity::Unique;
        });
        return guns;
    }

    // It stays where it is put, and lives through anything.
    Ref<SceneObject> PutTarget(std::string_view kind, Vector2 place) {
        // A stone goes to the cell that holds the place, so its distance is only as exact as the
        // grid. It also keeps its own health and may be destroyed, which IsHarmed counts as harm.
        if (kind == kObstacle) return PutObstacle(*this, kind, Board().WorldPosToGridPos(place)).Object();
        EnemyBase& enemy = PutEnemy(*this, kind, place);
        enemy.FillHpTo(kDummyHealth);
        enemy.Rb()->SetBodyType(LightBodyType::Static);
        Step();
        return enemy.Object();
    }
    // A gun may also turn its target into something else, or end it at once.
    static bool IsHarmed(const Ref<SceneObject>& target) {
        // A target that is gone gives a null unit and so counts as harmed. The order of the tests
        // below matters: the target is only dereferenced once the unit is known to be there.
        const auto* unit = target ? target->TryGet<IDamageable>() : nullptr;
        return !unit || !target->IsActive() || unit->IsDead() || unit->Hp() < unit->MaxHp();
    }
    // Fills the free cells around each cell of the dragon, diagonals included. Neighbouring cells
    // share surroundings, so UnitOnCell skips the dragon itself and what was already placed: a
    // dragon of two by two cells on free ground would get 16 - 4 = 12 stones.
    std::vector<Ref<SceneObject>> WallInTheDragon() {
        const std::vector<Vector2Int> dragon = CellsHeldBy(DragonUnit());
        std::vector<Ref<SceneObject>> stones;
        for (const Vector2Int corner : dragon)
            for (int x = -1; x <= 1; ++x)
                for (int y = -1; y <= 1; ++y)
                    if (const Vector2Int cell = corner + Vector2Int{x, y}; !UnitOnCell(cell))
                        stones.emplace_back(PutObstacle(*this, kObstacle, cell).Object());
        return stones;
    }
    // Ends a trial. The steps afterwards let the removal take effect before the next targets are
    // put out, so that leftovers don't draw the shots.
    void Clear() {
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Step(2);
    }
    // Where a gun's beams go anywhere, whoever stands alone may be missed for long: there are five around it.
    static std::vector<float> SidesFor(const std::string& shooter) {
        // The straight direction comes first in both lists, because HarmsWithinReach aims at the
        // first target.
        const LaserTowerConfiguration* laser = LaserTowerConfiguration::Table().TryFindFixed(shooter);
        if (laser && laser->useRandomDirection) return {0, -90, -45, 45, 90};
        return {0};
    }
    // What circles its gun only meets those who stand at the edge of its range.
    std::string HarmsWithinReach(
        const std::string& shooter, std::string_view kind, Vector2 origin,
        std::initializer_list<float> distances, FunctionRef<void(SceneObject&)> aim = [](SceneObject&) {}) {
        // One harmed target at one distance is enough. The distances are tried in turn, with the
        // field cleared between them, and the rest are skipped after a success.
        bool isHarmed = false;
        for (const float distance : distances) {
            if (isHarmed) break;
            std::vector<Ref<SceneObject>> targets;
            for (const float degrees : SidesFor(shooter))
                targets.emplace_back(
                    PutTarget(kind, origin + BulletWorld::RotateOffset({distance, 0}, degrees)));
            // Aiming comes after the whole set is placed and before time runs. By default it does
            // nothing, which suits towers that pick their own targets; the princess and the
            // survivor pass a click.
            aim(*targets[0]);
            isHarmed = RunUntil([&] { return std::ranges::any_of(targets, &IsHarmed); }, kPatience);
            Clear();
        }
        return isHarmed ? "" : Format("{0} stays unharmed. ", kind);
    }
};

TEST_F(AimedShots, OfTowersHurtEnemiesAndHeroes) {
    StartOnOpenBoard(*this);
    StrengthenDragon();
    StartQuietFight(*this);
    CeaseFire(*this);
    // A sample keeps the run short, as each tower may wait out its patience several times. Two
    // traps join the guns.
    std::vector<std::string> towers = SomeOf(Guns(), 10);
    std::ranges::copy(SomeOf(MembersOf(Family::Traps), 2), std::back_inserter(towers));
    const auto trial = [&](const std::string& id) {
        TowerBase& tower = PutTower(*this, id, {1, 3});
        const Vector2 place = tower.Transform().Position().XY();
        // Whatever isn't a gun gets range 0, and both distances below then come to 0, so the
        // target stands right on the trap. A gun with range 5 is tried at 2.4 and at 4.9 to the
        // left, one with range 2 at 2 and at 1.9.
        const float range = tower.Data()->IsGun() ? Stat(tower, EUnitProperty::AttackRange) : 0;
        std::string fault;
        // To the left, where nothing else stands, and clear of the longest gun.
        for (const std::string_view kind : {kEnemy, kHero})
            fault +=
                HarmsWithinReach(id, kind, place, {-std::min(range, 2.4f), -std::max(0.0f, range - 0.1f)});
        // Frees the cell, since the next tower is put on the same one.
        Remove(tower);
        return fault;
    };
    EXPECT_EQ(FaultsAmong(towers, trial), "");
}

TEST_F(AimedShots, OfThePrincessHurtEnemiesHeroesAndObstacles) {
    StartOnOpenBoard(*this);
    StrengthenDragon();
    StartQuietFight(*this);
    const Vector2 place = Board().GridPosToWorldPos({1, 5});
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Weapons),
                          [&](const std::string& id) {
                              GivePrincess(*this, id);
                              std::string fault;
                              for (const std::string_view kind : {kEnemy, kHero, kObstacle}) {
                                  // The targets are laid out from this place and not from where
                                  // the princess is, so she is put back for each kind.
                                  PlayerController::MainPlayer()->TeleportTo(place);
                                  fault += HarmsWithinReach(id, kind, place, {1},
                                                            [&](SceneObject& target) { Click(target); });
                              }
                              return fault;
                          }),
              "");
}

TEST_F(AimedShots, OfASurvivorHurtEnemiesHeroesAndObstacles) {
    StartInCamp(*this);
    // The mode is set before the scene changes, so that the gameplay scene starts with it.
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    Clear();
    StrengthenDragon();
    StartEmptyFight(*this);
    SurvivorWeaponSlot& slot = *Ref(SurvivorWeaponSlot::Current());
    std::vector<std::string> guns = Guns();
    // Guns that the slot refuses are dropped before the sample is taken, so that they don't use up
    // its six places.
    std::erase_if(guns, [&](const std::string& id) { return !slot.CanEquip(id); });
    const Vector2 place = Board().GridPosToWorldPos({1, 5});
    EXPECT_EQ(FaultsAmong(SomeOf(guns, 6),
                          [&](const std::string& id) {
                              GridUnit* unit = GridUnitManager::Instance()->SpawnUnit(nullptr, id, {}, false);
                              slot.Attach(&unit->Get<TowerBase>());
                              // Read from the tower that the slot holds, so it has to follow
                              // Attach. With a range of 5 the targets stand at 2 and then at 4.9.
                              const float range = Stat(*slot.HeldTower(), EUnitProperty::AttackRange);
                              std::string fault;
                              for (const std::string_view kind : {kEnemy, kHero, kObstacle}) {
                                  PlayerController::MainPlayer()->TeleportTo(place);
                                  Step(2);
                                  fault += HarmsWithinReach(id, kind, place, {2, range - 0.1f},
                                                            [&](SceneObject& target) { Click(target); });
                              }
                              return fault;
                          }),
              "");
}

TEST_F(AimedShots, OfEnemiesHurtUnitsAndBreakTheStonesInTheirWay) {
    StartOnOpenBoard(*this);
    StrengthenDragon();
    StartEmptyFight(*this);
    CeaseFire(*this);
    const Vector2 right{6.5f, 0.4f};
    std::vector<std::string> shooters = MembersOf(Family::Enemies);
    // Keeps an enemy that has at least one of the two attack types, even if it also has others.
    std::erase_if(shooters, [](const std::string& id) {
        const auto& attacks = GameBlackBoard::Instance()->GetEnemyData(id)->AttackType;
        return std::ranges::count(attacks, EnemyAttackType::Ranged) == 0 &&
               std::ranges::count(attacks, EnemyAttackType::DisableProjectile) == 0;
    });
    // An empty list would yield no faults and pass the check below, so the number of shooters is
    // checked by itself.
    EXPECT_GE(shooters.size(), 4u);
    EXPECT_EQ(FaultsAmong(shooters,
                          [&](const std::string& id) {
                              std::string fault;
                              for (const std::string unit : {"T_Pistol", "P_Spring"}) {
                                  const Ref<SceneObject> target = PutUnit(*this, unit, {9, 4}).Object();
                                  PutEnemy(*this, id, right);
                                  if (!RunUntil([&] { return IsHarmed(target); }, kPatience))
                                      fault += Format("{0} stays unharmed. ", unit);
                                  // The unit may have been destroyed by the shots, and then there
                                  // is nothing left to remove.
                                  if (target) Remove(target->Get<FieldItem>());
                                  Clear();
                              }
                              // Built after the unit trials, as the stones would stand in the way
                              // of those shots. Harm to any one stone is enough, and the wait is
                              // 10 instead of the usual patience.
                              const std::vector<Ref<SceneObject>> stones = WallInTheDragon();
                              PutEnemy(*this, id, right);
                              if (!RunUntil([&] { return std::ranges::any_of(stones, &IsHarmed); }, 10))
                                  fault += "The stones in its way stay unharmed.";
                              Clear();
                              return fault;
                          }),
              "");
}

// Walls under this skill wound whoever strikes them.
TEST_F(AimedShots, ThatOutliveTheirArcherAreAnsweredByNothing) {
    StartOnOpenBoard(*this);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {9, 3});
    GrantSkill(*this, "S_SeaUrchin");
    StartEmptyFight(*this);
    CeaseFire(*this);
    // Several, as a wall shrugs off one hit in five.
    for (const float y : {-1.0f, -0.5f, 0.0f, 0.5f, 1.0f})
        PutEnemy(*this, "Archer", wall.Transform().Position().XY() + Vector2{3, y});
    // Asserted, because without shots in the air the rest would prove nothing.
    ASSERT_TRUE(RunUntil([] { return Bullets().size() >= 5; }));
    for (EnemyBase* archer : EnemiesOnField()) archer->Recycle();
    // Measured once the archers are gone, so a later loss comes from shots that outlived them.
    // Armor is added in, so a hit that it soaks up counts as well.
    const std::int32_t before = wall.Hp() + wall.Armor();
    EXPECT_TRUE(RunUntil([&] { return wall.Hp() + wall.Armor() < before; }));
}

}  // namespace
}  // namespace game
