#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/render/particle_system.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_teleporter.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/tower_base.h"
#include "field/grid/airwall_systems.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/towers/sheep_runtime_integration_service.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_resolver.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

#include <set>

namespace game {
namespace {

EnemySpawnDataPerPoint Point(std::string id, std::int32_t count, float wait, float interval) {
    EnemySpawnDataPerPoint point;
    point.ID = std::move(id);
    point.Count = count;
    point.Wait = wait;
    point.Interval = interval;
    return point;
}

class Waves : public PlayFixture {
protected:
    void SetUp() override { StartOnOpenBoard(*this); }

    RoundRuntimeResolver Resolver() { return RoundRuntimeResolver(Find<LevelManager>().CurrentLevelData()); }
    static bool IsFighting() { return LevelManager::CurrentState() == LevelState::Combat; }
};

TEST_F(Waves, PointsSpawnOnTimeOffTheBoard) {
    StartWaveOf(*this, {Point("Common", 3, 0, 1), Point("Archer", 2, 2.5f, 0)});
    const auto count = [](const char* id) { return EnemiesOnField(id).size(); };
    // The first of a point comes one interval after its wait.
    Run(WaveManager::CombatStartDelay + 0.9);
    EXPECT_EQ(count(""), 0u);
    Run(0.3);
    ASSERT_EQ(count("Common"), 1u);
    EXPECT_GT(EnemiesOnField()[0]->Transform().Position().Length(), 8.5f);
    Run(1);
    EXPECT_EQ(count("Common"), 2u);
    EXPECT_EQ(count("Archer"), 0u);
    Run(1.5);
    EXPECT_EQ(count("Common"), 3u);
    EXPECT_EQ(count("Archer"), 2u);
}

TEST_F(Waves, TheLastCountedDeathEndsTheFightAndSendsTheRestAway) {
    StartWaveOf(*this, {Point("Common", 2, 0, 0)});
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 2; }));
    PutEnemy(*this, "Knight", {10, 0});
    PutEnemy(*this, "Archer", {10, 2}).Dead();
    EnemiesOnField("Common").at(0)->Dead();
    Run(0.5);
    EXPECT_TRUE(IsFighting());
    EnemiesOnField("Common").at(0)->Dead();
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 2));
    EXPECT_TRUE(EnemiesOnField().empty());
}

TEST_F(Waves, AWaveEndsAlthoughItsEnemiesCannotBeSpawned) {
    LogCapture log;
    StartWaveOf(*this, {Point("Nobody", 2, 0, 0.1f)});
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 3));
}

TEST_F(Waves, AWaveWithoutEnemiesEnds) {
    StartWaveOf(*this, {});
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 3));
}

TEST_F(Waves, AWaveEndsWithTheSheepThatItsEnemiesBecame) {
    StartWaveOf(*this, {Point("Knight", 2, 0, 0)});
    CeaseFire(*this);
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 2; }));
    for (EnemyBase* knight : EnemiesOnField())
        SheepGameplayRuntime::BeginSheepTransform(knight, &DragonUnit().Get<TowerBase>(), "");
    Run(1);
    ASSERT_EQ(EnemiesOnField("Sheep").size(), 2u);
    EnemiesOnField().at(0)->Dead();
    Run(1);
    EXPECT_TRUE(IsFighting());
    EnemiesOnField().at(0)->Dead();
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 2));
}

TEST_F(Waves, AWaveEndsWithItsSummonerAndNotWithWhatHeCalled) {
    StartWaveOf(*this, {Point("B_SummonerHero", 1, 0, 0)});
    CeaseFire(*this);
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 3; }, 20));
    EnemiesOnField().back()->Dead();
    Run(1);
    EXPECT_TRUE(IsFighting());
    EnemiesOnField("B_SummonerHero").at(0)->Dead();
    ASSERT_EQ(EnemiesOnField().size(), 1u);
    const Vector3 place = EnemiesOnField()[0]->Transform().Position();
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 2));
    EXPECT_TRUE(std::ranges::any_of(World().FindAll<ParticleSystem>(), [&](const ParticleSystem* puff) {
        return puff->Name().starts_with("Particle_OnEnemyDie(") &&
               Distance(puff->Transform().Position().XY(), place.XY()) < 0.2f;
    })) << "He vanishes into thin air.";
    Run(2);
    EXPECT_TRUE(EnemiesOnField().empty());
}

TEST_F(Waves, AnEnemyThatIsThrownOffTheFieldIsHeldByTheWallsAndCanBeKilled) {
    PutUnit(*this, "T_AK47", {5, 5});
    StartWaveOf(*this, {Point("Common", 1, 0, 0)});
    ASSERT_TRUE(RunUntil([] { return !EnemiesOnField().empty(); }));
    EnemiesOnField()[0]->Rb()->SetPosition({500, -500});
    Run(1.2);
    EXPECT_LT(EnemiesOnField().at(0)->Transform().Position().Length(), 20);
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 40));
    EXPECT_FALSE(Find<LevelManager>().IsInSettlementPhase());
}

TEST_F(Waves, OneThatGetsPastTheWallsIsTeleportedBackToWhereEnemiesEnter) {
    PutUnit(*this, "T_AK47", {5, 5});
    Find<EnemyAirwallSystem>().SetEnabled(false);
    StartWaveOf(*this, {Point("Common", 2, 0, 0)});
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 2; }));
    EnemyBase& stray = *EnemiesOnField()[0];
    const auto distance = [&] { return stray.Transform().Position().Length(); };
    const LogCapture log;
    stray.Rb()->SetPosition({500, -500});
    ASSERT_TRUE(
        RunUntil([&] { return log.Count(LogType::Error) > 0; }, Find<EnemyTeleporter>().checkInterval + 0.1));
    EXPECT_TRUE(log.Has(LogType::Error, "Teleported 1 enemies back into the play area."));
    // Its body has come along, and doesn't pull it out again.
    Run(0.2);
    EXPECT_LT(distance(), 20);
    EXPECT_GT(distance(), 6);
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 40));
    EXPECT_FALSE(Find<LevelManager>().IsInSettlementPhase());
    EXPECT_EQ(log.Count(LogType::Error), 2);
}

TEST_F(Waves, ListenersThatFailNeitherStopNorShortenAWave) {
    LogCapture log;
    const auto fail = [](auto...) { ThrowInvalidOperation("A listener failed."); };
    const Subscription atStart = Find<LevelManager>().OnCombatStart.Subscribe(fail);
    const Subscription atSpawn = Find<SpawnManager>().OnEnemySpawned.Subscribe(fail);
    StartWaveOf(*this, {Point("Common", 2, 0, 0)});
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 2; }));
    Run(1);
    EXPECT_TRUE(IsFighting());
    for (EnemyBase* enemy : EnemiesOnField()) enemy->Dead();
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }, 2));
}

TEST_F(Waves, ABomberWhoTakesTheDragonWithHimWinsInSlowMotion) {
    StartWaveOf(*this, {Point("Suicider", 1, 0, 0)});
    CeaseFire(*this);
    DragonUnit().Get<TowerBase>().SetHp(1);
    LevelManager& level = Find<LevelManager>();
    ASSERT_TRUE(RunUntil([&] { return level.IsInSettlementPhase(); }, 30));
    Step(2);
    EXPECT_TRUE(EnemiesOnField().empty());
    EXPECT_GT(World().Clock().TimeScale(), 0);
    EXPECT_LT(World().Clock().TimeScale(), 0.5f);
    EXPECT_TRUE(RunUntil([] { return !IsFighting(); }));
    EXPECT_EQ(level.State(), LevelState::Settlement);
    EXPECT_FALSE(level.IsVictorySettlementPhase());
}

TEST_F(Waves, TheRoundsTraitsReachItsEnemies) {
    StartWaveOf(*this, {Point("Common", 3, 0, 0)});
    Find<WaveManager>().selectTags = {{.TagID = "GE_ET_Giant", .weight = 1, .Probability = 100}};
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 3; }));
    for (const EnemyBase* enemy : EnemiesOnField())
        EXPECT_TRUE(EnemyTraitQueries::HasTrait(enemy, "GE_ET_Giant"));
}

// The flags have announced it. By chance alone, every 170th night of 23 enemies would bring nobody with it.
TEST_F(Waves, TheRoundsTraitComesHoweverTheDiceFall) {
    StartWaveOf(*this, {Point("Common", 23, 0, 0)});
    Find<WaveManager>().selectTags = {{.TagID = "GE_ET_Giant", .weight = 1, .Probability = 0.001f}};
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() == 23; }));
    const auto isGiant = [](const EnemyBase* enemy) {
        return EnemyTraitQueries::HasTrait(enemy, "GE_ET_Giant");
    };
    EXPECT_EQ(std::ranges::count_if(EnemiesOnField(), isGiant), 1);
}

TEST_F(Waves, TwoGunsWinTheFirstRound) {
    PutUnit(*this, "T_AK47", {5, 5});
    PutUnit(*this, "T_AK47", {5, 2});
    StartFight(*this);
    Run(14);
    SavePicture("first_wave");
    ASSERT_TRUE(RunUntil([] { return !IsFighting(); }, 60));
    EXPECT_FALSE(Find<LevelManager>().IsInSettlementPhase());
}

TEST_F(Waves, EndlessRoundsOnlyGetHarderAndStayFinite) {
    const RoundRuntimeResolver resolver = Resolver();
    ASSERT_EQ(resolver.FiniteRoundCount(), 12);
    EXPECT_EQ(resolver.Resolve(12, false), nullptr);
    EXPECT_EQ(resolver.Resolve(2, false)->RoundDisplayText(), "3/12");
    EXPECT_EQ(resolver.Resolve(13, true)->RoundDisplayText(), "14/∞");
    RoundRuntimeDataPtr last = resolver.Resolve(11, true);
    for (std::int32_t index = 12; index < 400; ++index) {
        const RoundRuntimeDataPtr round = resolver.Resolve(index, true);
        ASSERT_TRUE(round && !round->Points().empty()) << index;
        EXPECT_GE(round->HealthFactor(), last->HealthFactor()) << index;
        EXPECT_GE(round->EnemyAttackFactor(), last->EnemyAttackFactor()) << index;
        EXPECT_TRUE(std::isfinite(round->HealthFactor()) && std::isfinite(round->EnemyMassFactor())) << index;
        EXPECT_EQ(round->IsBossWave(), (index - 11) % RoundRuntimeResolver::EndlessBossCycleLength == 0)
            << index;
        last = round;
    }
}

TEST_F(Waves, TraitsAreChosenBySeedAmongThoseThatTheTokensAllow) {
    const RoundRuntimeDataPtr night = Resolver().Resolve(2, false);
    const RoundRuntimeResolver::OwnedTokenTags none = std::vector<EItemTag>{};
    std::set<std::string> chosen;
    for (std::int32_t seed = 1; seed <= 200; ++seed) {
        const auto tags = RoundRuntimeResolver::CreateSelectedTags(night.get(), 2, seed, none);
        ASSERT_EQ(tags.size(), 1u);
        EXPECT_EQ(tags, RoundRuntimeResolver::CreateSelectedTags(night.get(), 2, seed, none));
        chosen.insert(tags[0].TagID);
    }
    EXPECT_TRUE(chosen.contains("GE_ET_Giant") && chosen.contains("GE_ET_Fly"));
    EXPECT_FALSE(chosen.contains("GE_ET_IceArmor"));
}

}  // namespace
}  // namespace game
