// One scene for each kind of obstacle. It is played in a run that was saved and continued after the obstacle
// had come; the long tests also play it without that.
#include "catalog/records/obstacle_data.h"
#include "catalog/records/tower_data.h"
#include "core/tables/table_row_parser.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_controller.h"
#include "engine/base/test_mode.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "field/bullets/bullet_runtime.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_spawner.h"
#include "run/loop/level_manager.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "skills/skill.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <regex>
#include <set>

namespace game {
namespace {

using namespace ObstacleIds;
using enum EUnitProperty;

// The first unit of a row stands to the right of it.
constexpr Vector2Int kObstacleCell{1, 1}, kBeside{2, 1};
const std::vector<PlacedUnit> kGun{{"T_Pistol", kBeside}};

void Hit(ObstacleBase& obstacle, std::int32_t damage) {
    DamageInfo hit;
    hit.damage = damage;
    obstacle.TakeDamage(hit);
}

void SaveAndContinue(GameDriver& game) {
    const std::vector<ObstacleSaveData> before = game.Find<ObstacleSpawner>().GetAllObstacleSaveData();
    SaveAndDescribeRun();
    StartAtTitle(game, {.seed = 7});
    ContinueFromTitle(game);
    game.Run(1);
    EXPECT_EQ(game.Find<ObstacleSpawner>().GetAllObstacleSaveData(), before);
}

class ObstacleStage : public SkillStage {
public:
    ObstacleStage(GameDriver& driver, std::span<const PlacedUnit> units)
        : SkillStage(driver, units), values_(TableRowParser::ParseMechData(Obstacle().Data()->MechParams)) {}

    static ObstacleBase& Obstacle() { return Ref(UnitOnCell(kObstacleCell))->Get<ObstacleBase>(); }
    static Vector2 Place() { return PlaceOf(Obstacle()); }
    static std::size_t StoredItems() { return StorageBoxController::Instance()->Items().size(); }
    // One of the numbers of the obstacle's record.
    float Value(std::size_t index) const {
        float value = 0;
        values_.at(index).TryToFloat(value);
        return value;
    }
    float UsualAttack() const { return static_cast<float>(Tower().Data()->Atk); }

    void Break() {
        Hit(Obstacle(), Obstacle().Hp());
        game.Step(2);
    }
    void PlayRound() {
        WinWave();
        PlayToNextShop(game);
    }
    std::ptrdiff_t Count(std::string_view id) const {
        return std::ranges::count(game.Find<ObstacleSpawner>().GetAllObstacleSaveData(), id,
                                  &ObstacleSaveData::id);
    }

private:
    std::vector<TableValue> values_;
};
using Stage = ObstacleStage;

struct ObstacleTrial {
    std::string_view id;
    std::vector<PlacedUnit> units;
    void (*play)(Stage& s);
};

void ExpectNoTowerFits(Stage& s) {
    StockShop(s.game, {"T_Pistol"});
    s.game.Drag(ShopSlotAt(0), AimAtCell(kObstacleCell));
    s.game.Run(0.5);
    EXPECT_TRUE(UnitOnCell(kObstacleCell)->TryGet<ObstacleBase>());
    s.Break();
    EXPECT_EQ(UnitOnCell(kObstacleCell), nullptr);
}

const ObstacleTrial kTrials[] = {
    {kStone, {}, &ExpectNoTowerFits},
    {kSnowBall, {}, &ExpectNoTowerFits},
    {"O_EngineerStatue", {}, &ExpectNoTowerFits},
    {kGoldMine,
     {},
     [](Stage& s) {
         const int half = static_cast<int>(s.Value(0)) / 2;
         EXPECT_EQ(s.CoinsFrom([&] { Hit(s.Obstacle(), s.Obstacle().MaxHp() / 2); }), half);
         EXPECT_EQ(s.CoinsFrom([&] { s.Break(); }), half);
     }},
    {kLockedSafe,
     {},
     [](Stage& s) {
         // The scratch from before the save counts toward the first step.
         EXPECT_EQ(s.CoinsFrom([&] { Hit(s.Obstacle(), static_cast<int>(s.Value(0)) - 1); }), s.Value(1));
         s.Fight(true);
         s.StandAt(s.Place() + Vector2{2, 0});
         s.Obstacle().SetHpAndRefreshVisual(1);
         s.game.Click(s.Obstacle());
         s.game.Run(1.5);
         EXPECT_EQ(s.StoredItems(), 1u);
     }},
    {kMineShaft, kGun,
     [](Stage& s) {
         s.Fight();
         EXPECT_EQ(s.CoinsFrom([&] { Hurt(s.Item(), 9999); }), s.Value(0));
     }},
    {kLegacyBox,
     {},
     [](Stage& s) {
         s.Fight();
         s.Break();
         WinFight(s.game);
         WaitForState(s.game, LevelState::Loot);
         s.game.Run(1);
         SaveAndContinue(s.game);
         EXPECT_EQ(s.StoredItems(), 0u);
         PlayToNextShop(s.game);
         EXPECT_EQ(s.StoredItems(), s.Value(0));
         SaveAndContinue(s.game);
         EXPECT_EQ(s.StoredItems(), s.Value(0));
     }},
    {kCursedVault,
     {},
     [](Stage& s) {
         s.Fight();
         const float usual = static_cast<float>(PutEnemy(s.game, "Strong", {15, 0}).MaxHp());
         EXPECT_EQ(s.CoinsFrom([&] { s.Break(); }), s.Value(0));
         LevelManager::Instance()->SwitchState(LevelState::Shop);
         s.game.Run(1);
         SaveAndContinue(s.game);
         s.Fight();
         EXPECT_NEAR(PutEnemy(s.game, "Strong", {15, 0}).MaxHp(), usual * s.Value(2), 1);
     }},
    {kTombStone,
     {},
     [](Stage& s) {
         LevelManager& level = *LevelManager::Instance();
         while (!level.CurrentRoundData()->Night()) level.SetRound(level.Round() + 1);
         level.WaveManager()->SetWaveData(level.CurrentRoundData());
         level.SwitchState(LevelState::Combat);
         s.game.Run(2.8);
         EXPECT_TRUE(EnemiesOnField("GhostEnemy").empty());
         s.game.Run(0.3);
         ASSERT_EQ(EnemiesOnField("GhostEnemy").size(), 1u);
         EXPECT_LT(Distance(s.PlaceOf(*EnemiesOnField("GhostEnemy")[0]), s.Place()), 2);
     }},
    {kUtopia,
     {},
     [](Stage& s) {
         const auto shareFromItsSide = [&] {
             const RoundRuntimeDataSnapshot wave =
                 LevelManager::Instance()->WaveManager()->CurrentWaveData()->CreateSnapshot();
             const DistributionData& last = wave.DistributionList.back();
             const float angle = std::atan2(s.Place().y, s.Place().x) * kRadiansToDegrees;
             return std::abs(DeltaAngle(last.Position, angle)) < 1 ? last.Probability : 0;
         };
         const auto sideOfTheOthers = [] {
             const WaveManager& waves = *LevelManager::Instance()->WaveManager();
             return waves.GetWaveProcessedPosition(waves.CurrentWaveData()->DistributionList().front());
         };
         const float marked = sideOfTheOthers();
         StartFight(s.game);
         EXPECT_FLOAT_EQ(shareFromItsSide(), s.Value(0) / 100);
         EXPECT_EQ(sideOfTheOthers(), marked);
         s.Break();
         EXPECT_EQ(sideOfTheOthers(), marked);
     }},
    {kSilencePillar,
     {},
     [](Stage& s) {
         const Skill& coal = GrantSkill(s.game, "S_Coal");
         s.Fight();
         s.Cast();
         EXPECT_EQ(coal.Cooldown(), 0);
         s.Break();
         s.Cast();
         EXPECT_GT(coal.Cooldown(), 0);
     }},
    {kAncientTentacle, kGun,
     [](Stage& s) {
         const auto tryToMove = [&] {
             s.game.Drag(AimAtCell(kBeside), AimAtCell({4, 1}));
             s.game.Run(0.5);
             return UnitOnCell({4, 1}) != nullptr;
         };
         EXPECT_FALSE(tryToMove());
         s.Break();
         EXPECT_TRUE(tryToMove());
     }},
    {kAetherium, kGun,
     [](Stage& s) {
         const float range = s.Stat(AttackRange), speed = s.Stat(BulletSpeed);
         s.Break();
         EXPECT_FLOAT_EQ(range, s.Stat(AttackRange) * (1 + s.Value(0) / 100));
         EXPECT_FLOAT_EQ(speed, s.Stat(BulletSpeed) * (1 - s.Value(1) / 100));
     }},
    {kMagicStone,
     {{"T_Pistol", kBeside}, {"T_BloodPistol", {1, 2}}},
     [](Stage& s) {
         s.Boost(s.Item(), Atk, 40);
         s.game.Step(2);
         const float shared = s.Stat();
         EXPECT_FLOAT_EQ(s.Stat(Atk, 1), shared);
         s.Break();
         EXPECT_FLOAT_EQ((s.Stat() + s.Stat(Atk, 1)) / 2, shared);
         EXPECT_NE(s.Stat(), shared);
     }},
    {kWineBucket, kGun,
     [](Stage& s) {
         s.Fight();
         EnemyBase& dummy = s.DummyBeside(0, 1.5f);
         std::set<double> hits;
         for (int shot = 0; shot < 8; ++shot) {
             hits.insert(s.FirstHitOn(dummy));
             dummy.FillHpTo(static_cast<std::int32_t>(dummy.MaximumHealth()));
         }
         EXPECT_GT(hits.size(), 3u);
         EXPECT_GE(*hits.begin(), s.Value(0));
         EXPECT_LE(*hits.rbegin(), s.Value(1));
     }},
    {kBush, kGun,
     [](Stage& s) {
         s.Fight();
         EXPECT_FLOAT_EQ(s.Stat(), s.UsualAttack() * (1 - s.Value(1) / 100));
         s.Strike(s.Item(), s.Dummy({6, 3}), 5);
         EXPECT_EQ(s.Item().MaxHp() - s.Item().Hp(), 5 - s.Value(0));
     }},
    {kRemains,
     {{"T_Pistol", kBeside}, {"P_Scope", {3, 1}}},
     [](Stage& s) {
         // It strengthens the gun, but keeps the gene's gift from it.
         EXPECT_FLOAT_EQ(s.Stat(), s.UsualAttack() + s.Value(0));
         const float range = s.Stat(AttackRange);
         s.Break();
         EXPECT_GT(s.Stat(AttackRange), range);
     }},
    {kSeekerCrystal, kGun,
     [](Stage& s) {
         EXPECT_TRUE(s.Tower().GetBulletInfo().isChaseTarget);
         s.Break();
         EXPECT_FALSE(s.Tower().GetBulletInfo().isChaseTarget);
     }},
    {kUniversalClay, kGun,
     [](Stage& s) {
         EXPECT_TRUE(s.Item().HasTag(EItemTag::AllPowerful));
         s.Fight();
         s.Item().SetHp(1);
         s.game.Run(2.5 * s.Value(1));
         EXPECT_EQ(s.Item().Hp(), 1 + 2 * s.Value(0));
     }},
    {kSnowman,
     {},
     [](Stage& s) {
         s.Fight();
         const EnemyBase &near = s.Dummy(s.Place() + Vector2{s.Value(2) - 0.5f, 0}), &far = s.Dummy({6, 3});
         EXPECT_NEAR(s.SecondsWhile([&] { return !near.HasFrozenStatus(); }), s.Value(1), 0.3);
         EXPECT_FALSE(far.HasFrozenStatus());
         s.game.Step(8);
         s.game.SavePicture("obstacle_snowman");
         EXPECT_NEAR(s.SecondsWhile([&] { return near.HasFrozenStatus(); }), s.Value(0), 0.3);
     }},
    {kVineThicket,
     {},
     [](Stage& s) {
         s.Fight();
         s.StandAt(s.Place() + Vector2{0.95f, 0});
         s.game.Run(0.15);
         const Vector2 caught = s.Princess().BodyPosition();
         s.game.HoldKey('d');
         EXPECT_NEAR(s.SecondsWhile([&] { return s.Princess().BodyPosition().x < caught.x + 0.05f; }),
                     s.Value(0), 0.25);
     }},
    {kMagneticVein,
     {{"T_Pistol", {0, 3}}},
     [](Stage& s) {
         s.Fight();
         s.DummyBeside(0, 3.5f);
         const auto sharpestTurn = [&] {
             std::map<std::pair<std::int32_t, std::int32_t>, Vector2> atFirst;
             return s.MostOfBullets(2, [&](const BulletRuntime& shot) {
                 const auto first = atFirst
                                        .try_emplace({shot.Identity.InstanceId, shot.Identity.Version},
                                                     shot.Motion.Direction)
                                        .first;
                 return first->second.y - shot.Motion.Direction.y;
             });
         };
         EXPECT_GT(sharpestTurn(), 0.05);
         s.Break();
         EXPECT_EQ(sharpestTurn(), 0);
     }},
    {kMirrorCrystal,
     {{"T_Pistol", {3, 1}}},
     [](Stage& s) {
         s.Fight();
         s.Boost(s.Item(), Atk, 100 - s.Stat());
         s.Dummy(s.Place() - Vector2{1.2f, 0});
         const auto damageOnWayBack = [](const BulletRuntime& shot) {
             return shot.Motion.Direction.x > 0 ? shot.Combat.Damage : 0;
         };
         EXPECT_NEAR(s.MostOfBullets(2, damageOnWayBack), 100 + s.Value(0), 1);
     }},
    {kRedFruitBush,
     {},
     [](Stage& s) {
         s.PlayRound();
         SaveAndContinue(s.game);
         EXPECT_EQ(s.game.World().FindAll<GeneBase>().size(), s.Value(0));
         EXPECT_FLOAT_EQ(Distance(s.PlaceOf(s.game.Find<GeneBase>()), s.Place()), 1);
     }},
    {kCreepSpore,
     {},
     [](Stage& s) {
         s.PlayRound();
         SaveAndContinue(s.game);
         EXPECT_EQ(s.Count(kCreepSpore), 2);
     }},
    {kFrostfiendStone,
     {},
     [](Stage& s) {
         s.PlayRound();
         // From the game's own checkpoint, which must have been taken after the snow fell.
         s.game.Run(1);
         const std::vector<ObstacleSaveData> before = s.game.Find<ObstacleSpawner>().GetAllObstacleSaveData();
         StartAtTitle(s.game);
         ContinueFromTitle(s.game);
         s.game.Run(1);
         EXPECT_EQ(s.game.Find<ObstacleSpawner>().GetAllObstacleSaveData(), before);
         EXPECT_EQ(s.Count(kSnowBall), s.Value(0));
     }},
    {kWorm,
     {},
     [](Stage& s) {
         s.PlayRound();
         SaveAndContinue(s.game);
         EXPECT_EQ(s.Obstacle().Data()->ID, kWormEggs);
         EXPECT_EQ(s.Count(kWorm), 1);
     }},
    {kWormEggs,
     {},
     [](Stage& s) {
         for (int round = 0; round < s.Value(0); ++round) {
             EXPECT_EQ(s.Count(kWorm), 0);
             s.PlayRound();
             SaveAndContinue(s.game);
         }
         // It stays for one shop where it has hatched.
         EXPECT_EQ(s.Obstacle().Data()->ID, kWorm);
         EXPECT_EQ(s.Count(kWormEggs), 0);
     }},
};

class EveryObstacle : public PlayFixture, public ::testing::WithParamInterface<std::size_t> {
protected:
    void Play(bool isContinued) {
        const ObstacleTrial& row = kTrials[GetParam()];
        StartOnOpenBoard(*this);
        Hit(PutObstacle(*this, row.id, kObstacleCell), 1);
        for (const PlacedUnit& unit : row.units) PutUnit(*this, unit.id, unit.cell);
        if (isContinued) SaveAndContinue(*this);
        ObstacleStage stage(*this, row.units);
        row.play(stage);
        EXPECT_EQ(DescribeBoardFaults(), "");
    }
};

TEST_P(EveryObstacle, ActsInAContinuedRun) {
    Play(true);
}

TEST_P(EveryObstacle, ActsInTheRunThatItCameIn) {
    if (!LongTests()) GTEST_SKIP() << "One of the long tests.";
    Play(false);
}

TEST(ObstacleTable, HasARowForEachRecord) {
    for (const Ref<ObstacleDataSO>& record : LoadAll<ObstacleDataSO>("SO/Obstacles"))
        EXPECT_TRUE(std::ranges::any_of(kTrials, [&](const ObstacleTrial& row) {
            return row.id == record->ID;
        })) << record->ID;
}

TEST(ObstacleTable, ItsWordsNameTheNumbersOfTheRecord) {
    const Language texts;
    for (const Ref<ObstacleDataSO>& record : LoadAll<ObstacleDataSO>("SO/Obstacles")) {
        // 1.3 is told as 30 % more.
        std::set<long> told;
        for (const TableValue& value : TableRowParser::ParseMechData(record->MechParams))
            for (const double number : {value.Number(), (value.Number() - 1) * 100})
                told.insert(std::lround(number * 10));
        for (const Locale& locale : texts.Locales()) {
            const std::string words = texts.Text("Obstacle", record->ID + "_Desc", {}, &locale);
            static const std::regex number("[0-9]+([.][0-9]+)?");
            for (std::sregex_iterator it(words.begin(), words.end(), number), end; it != end; ++it)
                EXPECT_TRUE(told.contains(std::lround(std::stod(it->str()) * 10))) << words;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Table, EveryObstacle, ::testing::Range<std::size_t>(0, std::size(kTrials)),
                         [](const auto& row) { return std::string(kTrials[row.param].id); });

}  // namespace
}  // namespace game
