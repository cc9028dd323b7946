/*
 * Tries the links between ability code and the running game: input waits, authored catalogs,
 * projectiles, target queries, movement and pooled cues. The input and catalog cases need no game;
 * the rest run in a play fixture, where physics and time move on through Run, RunUntil or Step.
 * Handles and scene objects are matched through an entity map, so an object must be registered
 * there before a hit or a query can name it. One case joins shot, search and movement in a single
 * ability, in a world built beside the session's own.
 */
#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/test_world.h"
#include "combat/adapters/catalog_authoring.h"
#include "combat/adapters/physics_adapters.h"
#include "combat/adapters/pooled_cues.h"
#include "combat/adapters/projectile_service.h"
#include "combat/adapters/signals.h"
#include "combat/session/combat_session.h"
#include "combat/session/gameplay_combat_service.h"
#include "combat/session/gameplay_entity_map.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_unit.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

template <class T>
std::string FailureOf(Task<T> task) {
    // Reads the failure without waiting, so it suits tasks that are refused at once. A task that
    // is still open or has succeeded gives an empty text.
    return task.Failure() ? ToError(task.Failure()).Message() : "";
}

TEST(GameplayInput, WaitsEndNewestFirstAndOneBegunMeanwhileStays) {
    struct Waiter {
        // What it needs comes in as parameters, which are kept in the coroutine's own frame and so
        // last across each wait.
        static Task<> Twice(GameplayInputSource* source, char name, std::string* order,
                            CancellationToken token) {
            for (int turn = 0; turn < 2; ++turn) {
                co_await source->WaitInputAsync({1, 0, 1}, GameplayInputId(3), token);
                *order += name;
            }
        }
    };
    GameplayInputSource source;
    CancellationSource cancellation;
    std::string order;
    Waiter::Twice(&source, 'a', &order, {}).Detach();
    Waiter::Twice(&source, 'b', &order, cancellation.Token()).Detach();
    // Differs from what is waited for in the last number, so it wakes neither waiter.
    source.Publish({1, 0, 2}, GameplayInputId(3));
    // Wakes b and then a. Each begins its second wait while this call is still running, and those
    // waits must not be answered by the same input, or the order would hold four letters.
    source.Publish({1, 0, 1}, GameplayInputId(3));
    EXPECT_EQ(order, "ba");
    // Ends the second wait of b without a letter, so the next input adds one more a and nothing
    // else.
    cancellation.Cancel();
    source.Publish({1, 0, 1}, GameplayInputId(3));
    EXPECT_EQ(order, "baa");
}

TEST(CatalogAuthoring, AllProblemsAreToldAtOnce) {
    GameplayCatalogAuthoringAsset asset;
    asset.gameplayTags = {"State.Slow"};
    asset.cueAssetIds = {"Spark"};
    // The same asset builds while it is sound, so the refusal further down is due to the four
    // entries added next.
    EXPECT_TRUE(asset.BuildCatalogs()->IsSealed());
    asset.gameplayTags.push_back(" ");
    asset.cueAssetIds.push_back("Spark");
    asset.attributes.push_back({"Speed", 2, 1});
    asset.effects.emplace_back();
    std::vector<std::string> problems;
    asset.Validate(problems);
    // One message for each added fault: the blank tag at index 1, the repeated cue, the minimum of
    // 2 above the maximum of 1, and the empty effect at index 0.
    EXPECT_EQ(problems, (std::vector<std::string>{"Gameplay Tag[1] 为空。", "重复的 Gameplay Cue：Spark",
                                                  "Attribute Speed 的 Minimum 大于 Maximum。",
                                                  "Effect[0] 资产为空。"}));
    EXPECT_THROW(asset.BuildCatalogs(), Error);
}

class AdaptersInPlay : public PlayFixture {
protected:
    static CombatSession& Session() { return *LevelManager::CurrentSession(); }
    static GameplayEntityMap& Map() { return *Session().EntityMap(); }

    // Out of everybody's reach.
    void MeetAnEnemy() {
        StartOnOpenBoard(*this);
        StartFight(*this);
        enemy_ = SpawnManager::Instance()->SpawnEnemy("Strong",
                                                      DragonUnit().Transform().Position() + Vector3{9, 0});
        Run(1);
        target_ = Map().GetEntity(&enemy_->Object());
        dragon_ = Map().GetEntity(&DragonUnit().Object());
        ASSERT_TRUE(target_.IsValid() && dragon_.IsValid());
    }
    Vector2 EnemyPosition() { return enemy_->Transform().Position().XY(); }

    Ref<EnemyBase> enemy_;
    EntityHandle target_, dragon_;
};

TEST_F(AdaptersInPlay, AProjectileIsAwaitedToItsHitAndItsEnd) {
    MeetAnEnemy();
    ProjectileCatalogAsset catalog;
    catalog.entries = {
        {1, Load<BulletTemplateAsset>("SO/BulletRuntime/Templates/Projectile/Bullet_RuntimeTemplate"),
         UnitStandPoint::Player, -1, "Test"}};
    const auto service = std::make_shared<ProjectileService>(*Session().World(), Map(), catalog);
    GameplayProjectileSpawnRequest shot{.projectileId = ProjectileId(2),
                                        .source = dragon_,
                                        .target = target_,
                                        .position = EnemyPosition() - Vector2{2, 0},
                                        .direction = {1, 0},
                                        .speed = 10,
                                        .baseDamage = 3};
    // The catalog knows projectile 1 alone. An unknown number gives an invalid handle and doesn't
    // throw.
    EXPECT_FALSE(service->Spawn(shot).IsValid());
    shot.projectileId = ProjectileId(1);
    const ProjectileHandle first = service->Spawn(shot);
    Task<GameplayProjectileHit> hit = service->WaitHitAsync(first, {});
    const Task<> end = service->WaitEndAsync(first, {});
    // The second waiter is refused through its own task; the first keeps waiting and gets its
    // result below.
    EXPECT_EQ(FailureOf(service->WaitHitAsync(first, {})), "同一子弹只允许一个命中等待者。");
    ASSERT_TRUE(RunUntil([&] { return end.IsCompleted(); }));
    EXPECT_EQ(hit.Result().target, target_);

    const ProjectileHandle second = service->Spawn(shot);
    // The slot is used again, so the index alone can't tell the two shots apart. The old handle
    // must be refused even though its slot is occupied.
    EXPECT_EQ(second.index, first.index);
    EXPECT_EQ(FailureOf(service->WaitEndAsync(first, {})), "ProjectileHandle 已失效。");
    // It is ended from inside its own hit, which frees the slot that the hit is still reading.
    const Task<> interrupted = service->WaitEndAsync(second, {});
    const Subscription hurt = enemy_->OnHPChanged.Subscribe([&](DamageInfo&) { service->Dispose(); });
    ASSERT_TRUE(RunUntil([&] { return interrupted.IsCompleted(); }));
    // Whoever waits for the end of a shot that is cut off by Dispose is cancelled, not left
    // waiting or told of a normal end.
    EXPECT_EQ(interrupted.Status(), TaskStatus::Cancelled);
    EXPECT_FALSE(service->Spawn(shot).IsValid());
}

TEST_F(AdaptersInPlay, ShapesFindAnEnemyOnceAndTheMotorCarriesIt) {
    MeetAnEnemy();
    LightPhysicsTargetQuery2D targets(*Session().ProjectileQueries(), Map(), Session().World()->Options());
    using Shape = TargetQueryShape2D;
    // The enemy stands 1.5 to the right of the centre, within the radius and distance of 2. An
    // upward sector of 90 degrees reaches 45 to each side and misses it, while a sector without a
    // direction finds it. The ray to the right needn't have length 1.
    const struct {
        Shape shape;
        Vector2 direction;
        bool finds;
    } cases[] = {{Shape::Circle, {}, true},      {Shape::Nearest, {}, true}, {Shape::Sector, {}, true},
                 {Shape::Sector, {0, 1}, false}, {Shape::Ray, {2, 0}, true}, {Shape::Ray, {-1, 0}, false}};
    for (const auto& [shape, direction, finds] : cases) {
        TargetQuery2DRequest request{.shape = shape,
                                     .center = EnemyPosition() - Vector2{1.5f, 0},
                                     .direction = direction,
                                     .size = {0, 1.2f},
                                     .radius = 2,
                                     .angle = 90,
                                     .distance = 2,
                                     .layerMask = 1 << enemy_->Object().Layer()};
        std::array<EntityHandle, 4> found;
        EXPECT_EQ(targets.Query(request, found), finds ? 1 : 0) << static_cast<int>(shape);
        // With the enemy itself as the source, the same shapes find nobody: a query leaves out the
        // one who asks.
        request.source = target_;
        EXPECT_EQ(targets.Query(request, found), 0);
    }

    LightBodyMovementMotor2D motor(Map());
    const Vector2 goal = EnemyPosition() + Vector2{0, 3};
    // Begun while nobody is near the goal, which lies 3 above the enemy with a radius of 1. It has
    // to be answered by the enemy's arrival later on.
    Task<EntityHandle> seen = targets.WaitTargetAsync(
        {.center = goal, .radius = 1, .layerMask = 1 << enemy_->Object().Layer()}, {});
    // A speed of 0 would not reach the goal, so the task fails at once.
    EXPECT_EQ(motor.MoveToAsync({target_, goal, 0}, {}).Status(), TaskStatus::Faulted);
    const Task<> move = motor.MoveToAsync({target_, goal, 6, true}, {});
    EXPECT_FALSE(seen.IsCompleted());
    // 3 units at speed 6 take about half a second, well within the limit of 2.
    ASSERT_TRUE(RunUntil([&] { return move.IsCompleted(); }, 2));
    EXPECT_NEAR(EnemyPosition().y, goal.y, 0.1);
    EXPECT_EQ(seen.Result(), target_);
}

// Shoots to the right, waits for the hit, looks for somebody in a sector and carries him off.
class Harpoon final : public GameplayAbility {
public:
    // The dummy is put at (0, 3), so it stands 2 to the right of the shot's start and has 2 to go
    // upwards.
    static constexpr Vector2 kFrom{-2, 3}, kTo{0, 5};
    EntityHandle struck, found;
    // Set after the last wait, so seeing it true means that all three services have answered.
    bool isDone = false;

    Task<> ActivateAsync(AbilityContext context, CancellationToken token) override {
        // No target is named: the shot flies by its direction alone, and the one struck is learnt
        // from the hit.
        const ProjectileHandle shot = context.Tasks().SpawnProjectile({.projectileId = ProjectileId(1),
                                                                       .source = context.Owner(),
                                                                       .position = kFrom,
                                                                       .direction = {1, 0},
                                                                       .speed = 10,
                                                                       .baseDamage = 3});
        struck = (co_await context.Tasks().WaitProjectileHitAsync(shot, token)).target;
        // Searches from the same spot as the shot. The dummy is 2 away, straight ahead, inside the
        // radius of 3 and the 20 degrees to each side.
        const TargetQuery2DRequest ahead{.shape = TargetQueryShape2D::Sector,
                                         .center = kFrom,
                                         .direction = {1, 0},
                                         .radius = 3,
                                         .angle = 40,
                                         .layerMask = 1 << Layers::kEnemy};
        found = co_await context.Tasks().WaitTargetAsync(ahead, token);
        const GameplayMoveRequest2D away{found, kTo, 6};
        co_await context.Tasks().MoveToAsync(away, token);
        isDone = true;
    }
};

TEST_F(AdaptersInPlay, AnAbilityShootsSearchesAndMovesThroughThem) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    CeaseFire(*this);
    EnemyBase& enemy = PutDummy(*this, {0, 3}, 100);

    // The session's catalogs are sealed, so the ability lives in a world of its own.
    const auto harpoon = std::make_shared<Harpoon>();
    const auto catalogs = std::make_shared<GameplayCatalogSet>();
    const AbilityRuntimeId ability = catalogs->abilities.Register(GameplayAbilityDefinitionBuilder{
        .assetId = "Harpoon", .executionPolicy = GameplayAbilityExecutionPolicy::Async, .logic = harpoon}
                                                                      .Build());
    catalogs->Seal();
    const auto services = std::make_shared<GameplayServiceSet>();
    // Nothing advances this clock. Shot and movement progress with the play fixture's own run.
    services->clock = std::make_shared<TestClock>();
    const auto world =
        GameplayAbilitySystemWorld::Create(catalogs, services, std::make_shared<GameplaySystemOptions>());
    // A second map beside the session's. The same scene objects get handles of this world in it,
    // and the adapters below must be given this map to answer with them.
    const auto map = GameplayEntityMap::Create(*world);
    ProjectileCatalogAsset catalog;
    catalog.entries = {
        {1, Load<BulletTemplateAsset>("SO/BulletRuntime/Templates/Projectile/Bullet_RuntimeTemplate"),
         UnitStandPoint::Gun, -1, "Test"}};
    // These services need the world and its map, so they can be put into the set only after the
    // world has been created with it.
    const auto projectiles = std::make_shared<ProjectileService>(*world, *map, catalog);
    services->projectiles = projectiles;
    services->combat = std::make_shared<GameplayCombatService>(*map, 4);
    services->targets =
        std::make_shared<LightPhysicsTargetQuery2D>(*Session().ProjectileQueries(), *map, world->Options());
    services->movement = std::make_shared<LightBodyMovementMotor2D>(*map);
    const auto hunter = world->CreateAbilitySystem(), prey = world->CreateAbilitySystem();
    map->RegisterRoot(&DragonUnit().Object(), hunter->Owner());
    map->RegisterRoot(&enemy.Object(), prey->Owner());

    hunter->ActivateAbility(
        hunter->GrantAbility({.abilityRuntimeId = ability, .source = GameplaySource(hunter->Owner(), 0, 0)}));
    EXPECT_TRUE(RunUntil([&] { return harpoon->isDone; }, 3));
    // The shot's base damage of 3 off the dummy's 100.
    EXPECT_EQ(enemy.Hp(), 97);
    EXPECT_EQ(harpoon->struck, prey->Owner());
    EXPECT_EQ(harpoon->found, prey->Owner());
    EXPECT_NEAR(Distance(enemy.Transform().Position().XY(), Harpoon::kTo), 0, 0.02f);
    // The service set is declared before the world and the map and holds this service beyond them,
    // so its shots are ended here while both still exist.
    projectiles->Dispose();
}

TEST_F(AdaptersInPlay, ACueComesBackAsNewOrGoesWithItsUnit) {
    StartOnOpenBoard(*this);
    engine::World& world = engine::World::Current();
    SceneObject &look = world.Create("Spark"), &unit = world.Create("Bearer");
    look.Add<GameplayCueView>();
    look.Add<SpriteRenderer>();
    GameplayCueCatalog catalog;
    const GameplayCueRequest spark{.cueId = catalog.Register("Spark")};
    const GameplayCuePrefabDefinition definition{"Spark", &look, 1, true};
    TestClock clock;
    PooledGameplayCueService cues(catalog, {&definition, 1}, clock,
                                  [&](EntityHandle) { return &unit.Transform(); });
    cues.Execute(spark);
    const Ref<SpriteRenderer> shown = unit.GetAllBelow<SpriteRenderer>().at(0);
    // Leaves a mark on the shown copy. After its return to the pool and its next use the mark must
    // be gone, as the last two checks of this part show.
    shown->SetFlipX(true);
    clock.Advance(1);
    cues.Tick();
    cues.Execute(spark);
    // The same renderer hangs below the unit again, so the copy was reused and not made anew.
    EXPECT_EQ(shown->Object().Parent(), &unit);
    EXPECT_FALSE(shown->FlipX());

    // The cue hangs below the unit and is destroyed with it. The service must then drop its entry
    // on the next Tick instead of returning a dead object to the pool.
    world.Destroy(unit);
    Step();
    clock.Advance(1);
    cues.Tick();
    EXPECT_EQ(cues.ActiveCount(), 0u);
}

}  // namespace
}  // namespace game
