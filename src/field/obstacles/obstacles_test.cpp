/*
 * Plays the rules of obstacles in a running game and checks what the player would notice: coins,
 * attack values, items in the box, enemy health and the state of the board. Each fixture test
 * starts its own run, puts obstacles down, and then hits them or passes through combat and shop.
 * The spawner lists what stands on the field while the runtime service keeps its own count, so
 * several tests compare both. Time must be stepped after a change before its effects are read. The
 * last test only validates saved data and needs no run.
 */
#include "catalog/records/obstacle_data.h"
#include "combat/session/combat_session.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/item_tag_manager.h"
#include "economy/shop_item_pool.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/base/log.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/cursed_vault_curse_service.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/obstacles/obstacle_spawner.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

#include <algorithm>
#include <set>

namespace game {
namespace {

using namespace ObstacleIds;

// Shared shortcuts for the tests. Hit and Enter step the game themselves, so their callers can
// read direct results at once; effects that take longer, such as the payout of coins, still need a
// Run.
class Obstacles : public PlayFixture {
protected:
    ObstacleSpawner& Spawner() { return Find<ObstacleSpawner>(); }
    // Asks for the current session at each call, so it may be used only after a run has begun.
    static ObstacleRuntimeService& Service() { return *LevelManager::CurrentSession()->Obstacles(); }
    static std::int32_t Coins() { return CoinManager::Instance()->Coin(); }
    static float AttackOf(const GridUnit& tower) {
        return tower.Get<TowerBase>().ReadPropertyValue(EUnitProperty::Atk);
    }

    void Hit(ObstacleBase& obstacle, std::int32_t damage) {
        DamageInfo hit;
        hit.damage = damage;
        obstacle.TakeDamage(hit);
        Step(2);
    }
    // Deals exactly the health that is left, so the obstacle falls to an ordinary hit and does
    // what it does when broken. The tests do not touch an obstacle again after this.
    void Break(ObstacleBase& obstacle) { Hit(obstacle, obstacle.Hp()); }
    void Enter(LevelState state) {
        LevelManager::Instance()->SwitchState(state);
        Step(2);
    }
    // Goes through a combat that is won at once, into the next shop.
    void PlayRound() {
        Enter(LevelState::Combat);
        Run(1);
        LevelManager::Instance()->CombatWaveClear();
        // A failed ASSERT leaves only this helper, and the calling test goes on.
        ASSERT_TRUE(RunUntil([] { return LevelManager::CurrentState() != LevelState::Combat; }));
        // Combat may lead to a state between it and the shop, which NextRound then ends.
        if (LevelManager::CurrentState() != LevelState::Shop) LevelManager::Instance()->NextRound();
        Run(1);
    }
    std::ptrdiff_t Count(std::string_view id) {
        return std::ranges::count(Spawner().GetAllObstacleSaveData(), id, &ObstacleSaveData::id);
    }
};

// Five is the sum of the spawner's default counts, 3 for open and 2 for locked tiles. The seeds
// vary the draw, which must not change the number.
TEST_F(Obstacles, ARunBeginsWithFiveOnTilesOfTheirOwn) {
    for (const std::uint32_t seed : {1u, 2u, 3u}) {
        StartAtFirstShop(*this, {.seed = seed});
        EXPECT_EQ(Spawner().GetSpawnedObstacleEntities().size(), 5u);
        EXPECT_EQ(Service().Count(), 5);
        EXPECT_EQ(DescribeBoardFaults(), "");
    }
}

TEST_F(Obstacles, AtHalfItsHealthEachLooksBrokenThatCanBe) {
    StartOnOpenBoard(*this);
    for (const Ref<ObstacleDataSO>& record : LoadAll<ObstacleDataSO>("SO/Obstacles")) {
        ObstacleBase& obstacle = PutObstacle(*this, record->ID, {2, 2});
        const Ref<Sprite> whole = obstacle.sr->Sprite();
        // Rounds up, so that at most half is left: of 7 health it takes 4 and leaves 3, where 7 /
        // 2 would take 3 and leave 4, which is still above half.
        Hit(obstacle, (obstacle.Hp() + 1) / 2);
        EXPECT_EQ(obstacle.sr->Sprite() != whole.Get(), ObstacleBase::HasHalfBreakStage(record->ID))
            << record->ID;
        // Frees the cell for the next record.
        Break(obstacle);
    }
}

TEST_F(Obstacles, EveryKindStandsThroughRoundsAndCanBeBroken) {
    StartOnOpenBoard(*this);
    const std::string_view ids[] = {kAetherium,     kAncientTentacle,
                                    kBush,          kCreepSpore,
                                    kCursedVault,   kFrostfiendStone,
                                    kGoldMine,      kLegacyBox,
                                    kLockedSafe,    kMagicStone,
                                    kMagneticVein,  kMineShaft,
                                    kMirrorCrystal, kRedFruitBush,
                                    kRemains,       kSeekerCrystal,
                                    kSilencePillar, kSnowBall,
                                    kSnowman,       kStone,
                                    kTombStone,     kUniversalClay,
                                    kUtopia,        kVineThicket,
                                    kWineBucket,    kWorm,
                                    kWormEggs};
    for (const std::string_view id : ids) EXPECT_TRUE(Spawner().SpawnSpecificObstacle(id)) << id;
    Run(1);
    SavePicture("obstacles");
    EXPECT_TRUE(Service().IsActiveSkillBlocked());

    // Several rounds let those that spread or move do so, and the board must stay consistent
    // throughout.
    for (int round = 0; round < 3; ++round) {
        PlayRound();
        EXPECT_EQ(DescribeBoardFaults(), "");
    }
    // The list is fetched anew each time, because every break changes it and the rounds may have
    // added obstacles that are not in ids.
    while (!Spawner().GetSpawnedObstacleEntities().empty())
        Break(*Spawner().GetSpawnedObstacleEntities().front());
    EXPECT_EQ(Service().Count(), 0);
    EXPECT_FALSE(Service().IsActiveSkillBlocked());
    EXPECT_FALSE(Board().CheckHasObstacle());
}

// What stands beside a gun may spoil the shots that pass it, but not those the other way.
TEST_F(Obstacles, BesideAGunLetItHitWhoStandsOnTheOtherSide) {
    StartOnOpenBoard(*this);
    const TowerBase& gun = PutTower(*this, "T_Pistol", {4, 1});
    StartQuietFight(*this);
    CeaseFire(*this);
    const Vector2 place = gun.Transform().Position().XY();
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Obstacles),
                          [&](const std::string& id) {
                              PutObstacle(*this, id, {5, 1});
                              std::string fault;
                              // The obstacle is to the right of the gun and all three enemies are
                              // to its left, each about 3.8 away: straight left, and 60 degrees to
                              // either side of that.
                              for (const Vector2 aim : {Vector2{-1.9f, 3.3f}, {-3.8f, 0}, {-1.9f, -3.3f}}) {
                                  EnemyBase& enemy = PutDummy(*this, place + aim);
                                  if (!RunUntil([&] { return enemy.GetHpRatio() < 1; }, 3))
                                      fault += Format("No shot hits at {0}, {1}. ", aim.x, aim.y);
                                  // Leaves the gun a single target for the next direction.
                                  enemy.Recycle();
                              }
                              // The next id needs the same cell.
                              Spawner().ClearAllSpawnedObstacles();
                              Step(2);
                              return fault;
                          }),
              "");
}

TEST_F(Obstacles, AGoldMinePaysAtHalfAndAtTheEnd) {
    StartOnOpenBoard(*this);
    ObstacleBase& mine = PutObstacle(*this, kGoldMine, {2, 2});
    const std::int32_t before = Coins();
    // The second number is the total earned so far, not the pay for that hit. With 10 health, the
    // first hit leaves 5 and pays nothing, the next leaves 4 and pays 2, the third pays nothing
    // more, and 1000 breaks the mine for another 2.
    for (const auto& [damage, earned] : {std::pair{mine.Hp() / 2, 0}, {1, 2}, {1, 2}, {1000, 4}}) {
        Hit(mine, damage);
        Run(3);
        EXPECT_EQ(Coins() - before, earned);
    }
    EXPECT_EQ(UnitOnCell({2, 2}), nullptr);
}

TEST_F(Obstacles, ALegacyBoxDeliversInTheNextShop) {
    StartOnOpenBoard(*this);
    Break(PutObstacle(*this, kLegacyBox, {2, 2}));
    // Breaking the box gives nothing yet; the delivery has to wait for the shop that PlayRound
    // reaches.
    EXPECT_TRUE(StorageBoxController::Instance()->Items().empty());
    PlayRound();
    EXPECT_FALSE(StorageBoxController::Instance()->Items().empty());
}

TEST_F(Obstacles, ALockedSafeHoldsAnItemOfTheRarityThatItsTextNames) {
    StartOnOpenBoard(*this);
    Break(PutObstacle(*this, kLockedSafe, {2, 2}));
    Run(1);
    const auto items = StorageBoxController::Instance()->Items();
    ASSERT_EQ(items.size(), 1u);
    // The rarity comes from the item really given, and its handbook name must occur in the
    // description of the safe. This ties the text to the rule in both languages, so a change to
    // one needs the other.
    const EItemRarity rarity = ShopItemPool::TryGetItemTag(items[0]->ID())->rarity;
    for (const char* language : {"en", "zh-Hans"}) {
        Language::Shared().Select(Language::Shared().FindLocale(language));
        const std::string name = LocalizationKit::GetLocalizedText("UI_Handbook", EnumName(rarity)),
                          text = LocalizationKit::GetLocalizedText("Obstacle", "O_LockedSafe_Desc");
        EXPECT_NE(ToLower(text).find(ToLower(name)), text.npos) << text;
    }
}

TEST_F(Obstacles, ASporeSpreadsByOneTileEachCombat) {
    StartOnOpenBoard(*this);
    PutObstacle(*this, kCreepSpore, {1, 1});
    PlayRound();
    // The first spore and one new one, after a single combat.
    EXPECT_EQ(Count(kCreepSpore), 2);
}

TEST_F(Obstacles, AShrineOfPromiseDrawsItsShareFromHoweverManySidesTheWaveComes) {
    StartOnOpenBoard(*this);
    const ObstacleBase& shrine = PutObstacle(*this, kUtopia, {1, 1});
    const std::string& numbers = shrine.Data()->MechParams;
    // The share is the last number after a comma, in percent: "5,30" gives 0.3. Without a comma
    // rfind gives npos, and adding 1 wraps to 0, so the whole text is read.
    const float promised = std::stof(numbers.substr(numbers.rfind(',') + 1)) / 100;
    const WaveManager& waves = Find<WaveManager>();
    const Vector2 way = (shrine.Transform().Position() - waves.Transform().Position()).XY();
    const auto shareFromItsSide = [&] {
        constexpr int kEnemies = 4000;
        int count = 0;
        for (int i = 0; i < kEnemies; ++i) {
            const Vector2 from = waves.GetRandomPosition().XY();
            // Counts a spawn position as on the shrine's side when the cosine of the angle between
            // them exceeds 0.98, which is within about 11 degrees.
            count += Dot(from, way) > 0.98f * from.Length() * way.Length();
        }
        return static_cast<float>(count) / kEnemies;
    };
    std::set<std::size_t> sides;
    for (int round = 0; round < 12; ++round) {
        LevelManager::Instance()->SetRound(round);
        Enter(LevelState::Shop);
        // Night waves are left out of the comparison.
        if (waves.CurrentWaveData()->Night()) continue;
        sides.insert(waves.CurrentWaveData()->DistributionList().size());
        // Measured in the shop, this is the share that falls on that side without the shrine's
        // pull.
        const float others = shareFromItsSide();
        Enter(LevelState::Combat);
        // The shrine takes its promised share, and the rest spreads as before: with 0.5 promised
        // and 0.2 otherwise, 0.5 + 0.5 * 0.2 = 0.6 is expected. With 4000 samples the standard
        // error of a share is at most 0.008, so 0.04 leaves ample room for chance.
        EXPECT_NEAR(shareFromItsSide(), promised + (1 - promised) * others, 0.04) << "round " << round + 1;
    }
    // Makes sure that the loop really met waves with at least three different numbers of sides.
    EXPECT_GE(sides.size(), 3u);
}

TEST_F(Obstacles, ABushShieldsAndWeakensItsNeighbourWhileItStands) {
    StartOnOpenBoard(*this);
    const GridUnit& tower = PutUnit(*this, "T_SniperGun", {2, 1});
    const float attack = AttackOf(tower);
    // The cell just left of the first one the tower holds, so that the two touch.
    ObstacleBase& bush = PutObstacle(*this, kBush, CellsHeldBy(tower).front() - Vector2Int{1, 0});
    EXPECT_LT(AttackOf(tower), attack);
    DamageInfo hit;
    hit.damage = 1;
    EXPECT_TRUE(Service().ReduceIncomingDamage(&tower.Object(), hit));

    Break(bush);
    // Compared exactly: the penalty must go without a trace.
    EXPECT_EQ(AttackOf(tower), attack);
}

TEST_F(Obstacles, TowersAtAMagicStoneShareTheirMeanAttack) {
    StartOnOpenBoard(*this);
    const GridUnit& strong = PutUnit(*this, "T_SniperGun", {2, 0});
    const GridUnit& weak = PutUnit(*this, "T_Pistol", {1, 1});
    const float strongAttack = AttackOf(strong), mean = (strongAttack + AttackOf(weak)) / 2;
    // The stone at (1, 0) touches the cell to its right, (2, 0), and the one above it, (1, 1), so
    // both towers are its neighbours.
    ObstacleBase& stone = PutObstacle(*this, kMagicStone, {1, 0});
    EXPECT_NEAR(AttackOf(strong), mean, 0.5);
    EXPECT_NEAR(AttackOf(weak), mean, 0.5);

    // The change is announced from inside a state command, where the stones' own changes are only queued.
    SkillStage::Boost(weak.Get<TowerBase>(), EUnitProperty::Atk, 20);
    Step(2);
    // 20 more on one of two towers raises their mean by 20 / 2 = 10, and both must show it.
    EXPECT_NEAR(AttackOf(strong), mean + 10, 0.5);
    EXPECT_NEAR(AttackOf(weak), mean + 10, 0.5);

    Break(stone);
    // Only the strong tower returns to its first value, since the weak one keeps its boost.
    EXPECT_EQ(AttackOf(strong), strongAttack);
}

TEST_F(Obstacles, ACurseRaisesEnemyHealthForTwoCombats) {
    StartOnOpenBoard(*this);
    // Each call uses up one combat, so the order and number of the calls below matter.
    const auto healthInNextCombat = [&] {
        Enter(LevelState::Combat);
        const auto health = SpawnManager::Instance()->SpawnEnemy("Strong", {15, 0, 0})->MaxHp();
        Enter(LevelState::Shop);
        return health;
    };
    const std::int32_t plain = healthInNextCombat();
    int timesTold = 0;
    const Subscription telling = FloatingTextManager::Instance()->textShown.Subscribe(
        [&](std::string_view text, EFloatingTextType) { timesTold += text.starts_with("Cursed!"); });
    Break(PutObstacle(*this, kCursedVault, {2, 2}));
    Step(2);
    EXPECT_EQ(timesTold, 1);
    // 100 health would become 130 in this combat and the next, and the third must give the plain
    // value again.
    EXPECT_NEAR(healthInNextCombat(), plain * 1.3, 1);
    EXPECT_NEAR(healthInNextCombat(), plain * 1.3, 1);
    EXPECT_EQ(healthInNextCombat(), plain);
}

TEST_F(Obstacles, ComeBackFromTheirSavedForm) {
    StartAtFirstShop(*this);
    // Damages one obstacle first, so that the saved form must carry its lost health too.
    Hit(*Spawner().GetSpawnedObstacleEntities().front(), 7);
    const std::vector<ObstacleSaveData> saved = Spawner().GetAllObstacleSaveData();
    // Puts a different set on the board, so that the restored one cannot match merely because
    // nothing changed.
    Spawner().RespawnObstaclesByRule(9);
    Step(2);
    // Read after the respawn has settled, so that the last check covers only the restoring:
    // replacing the nine must not pay as breaking them would.
    const std::int32_t coins = Coins();

    Spawner().SyncObstacles(saved);
    Run(3);
    EXPECT_EQ(Spawner().GetAllObstacleSaveData(), saved);
    EXPECT_EQ(Service().Count(), 5);
    EXPECT_EQ(Coins(), coins);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Obstacles, ADamagedSaveDeletesNothingThatStands) {
    StartOnOpenBoard(*this);
    const GridUnit& gun = PutUnit(*this, "T_Pistol", {1, 1});
    const auto on = [](std::string_view id, Vector2Int cell) {
        return ObstacleSaveData{.id = std::string(id), .position = Board().GridPosToWorldPos(cell), .hp = 5};
    };
    engine::LogCapture log;
    // Each entry is bad in its own way: an unknown id, a stone on the gun's cell, and a stone on a
    // cell of the dragon. All must be dropped, and whatever stands there stays.
    Spawner().SyncObstacles(std::vector{on("O_Unknown", {1, 1}), on(kStone, {1, 1}),
                                        on(kStone, CellsHeldBy(DragonUnit()).front())});
    Step(2);
    EXPECT_EQ(UnitOnCell({1, 1}), &gun);
    EXPECT_EQ(CellsHeldBy(DragonUnit()).size(), 4u);
    EXPECT_EQ(Service().Count(), 0);
}

TEST_F(Obstacles, AWormPushesWhatIsInItsWayIntoTheBox) {
    StartAtFirstShop(*this);
    // Removes the random obstacles, so that the worm put down below is the only one and any eggs
    // are its own.
    Spawner().ClearAllSpawnedObstacles();
    Step(2);
    bool hasWorm = false;
    for (int i = 0; i < std::ssize(Board().gridTiles); ++i) {
        const Vector2Int cell = Board().IndexToGridPos(i);
        if (UnitOnCell(cell)) continue;
        // The exchange gives false just once, so the first free cell gets the worm and the others
        // get scopes. With no cell left free, the worm can move only by pushing something out.
        if (std::exchange(hasWorm, true))
            PutUnit(*this, "P_Scope", cell);
        else
            PutObstacle(*this, kWorm, cell);
    }
    LevelManager::Instance()->SetRound(1);
    Enter(LevelState::Combat);
    Enter(LevelState::Shop);
    // One unit in the box and one clutch of eggs show that the worm moved exactly once.
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
    EXPECT_EQ(Count(kWormEggs), 1);
    EXPECT_EQ(DescribeBoardFaults(), "");
}

TEST_F(Obstacles, TheDifficultyChangesThePoolAndFullTilesOverflow) {
    Start();
    // Spaces around the bars are ignored. O_SnowBall is added without a minus and yet must stay
    // out of the pool for these arguments of ResolvePool.
    Spawner().ApplyPoolChange("O_CursedVault | -O_Stone|O_SnowBall");
    const std::vector<std::string> pool = Spawner().ResolvePool("Forest", false);
    EXPECT_EQ(std::ranges::count(pool, kCursedVault), 1);
    EXPECT_EQ(std::ranges::count(pool, kStone) + std::ranges::count(pool, kSnowBall), 0);

    // The default proportion of 3 to 2 splits 10 into 6 and 4. When one kind has too few tiles,
    // the other takes the rest: 2 open ones leave 8 for the locked. With 2 and 1 tiles only 3 can
    // be placed, and the remaining 7 are dropped.
    EXPECT_EQ(Spawner().SplitSpawnCount(10, 20, 20), std::pair(6, 4));
    EXPECT_EQ(Spawner().SplitSpawnCount(10, 2, 20), std::pair(2, 8));
    EXPECT_EQ(Spawner().SplitSpawnCount(10, 20, 1), std::pair(9, 1));
    EXPECT_EQ(Spawner().SplitSpawnCount(10, 2, 1), std::pair(2, 1));
}

TEST(Curses, ADamagedCheckpointIsRefused) {
    using Saved = CursedVaultCurseService::SavedCurses;
    // A value with nothing in it, and two with a single bad entry each; validation must throw for
    // all three.
    for (const Saved& saved : {Saved{}, Saved(std::in_place, 1, PendingCurseSaveData{0, 2}),
                               Saved(std::in_place, 1, PendingCurseSaveData{1, 1})})
        EXPECT_THROW(CursedVaultCurseService::ValidateCheckpoint(saved), Error);
}

}  // namespace
}  // namespace game
