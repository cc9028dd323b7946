// What the modifiers of difficulty do to a real run.

#include "catalog/black_board/game_black_board.h"
#include "combat/unit_state/state/unit_state.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_spawner.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "run/difficulty/difficulty_profile.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/round_runtime_resolver.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "save/save_manager.h"
#include "testing/play_camp.h"
#include "testing/play_difficulty.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using ::testing::UnorderedElementsAre;
using Measures = std::map<std::string, double>;
using Modifiers = DifficultyModifiers;

constexpr Vector2Int kGun{1, 1}, kGene{8, 1}, kObstacle{8, 5};

class Difficulty : public PlayFixture {
protected:
    DifficultyManager& Manager() const { return Find<DifficultyManager>(); }

    void StartWith(const DifficultySelectionState& selection) {
        if (IsRunning()) SaveManager::Instance()->DeleteAutoSave();
        StartInCamp(*this, {}, [] { UnlockForChoice({}, false); });
        GameBlackBoard::Instance()->SetDifficultySelectionState(&selection);
        ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
        WaitForShop(*this);
    }

    void Furnish() {
        Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
        Find<UnlockChunkManager>().OpenAllChunks();
        Run(0.5);
        PutTower(*this, "T_AK47", kGun);
        PutGene(*this, "P_Spring", kGene);
        PutObstacle(*this, "O_TombStone", kObstacle);
    }

    void MeasureRounds(Measures& found) const {
        EndlessLevelManager& rounds = Find<EndlessLevelManager>();
        for (const char* counted : {"archers", "boss points"}) found[counted] = 0;
        for (int index = 0; index < rounds.FiniteRoundCount(); ++index) {
            const RoundRuntimeData& round = *rounds.GetRoundData(index);
            found["health factors"] += round.HealthFactor();
            for (const RandomTagData& tag : round.TagPool())
                found[round.Night() ? "traits by night" : "traits by day"] += tag.Probability;
            for (const EnemySpawnDataPerPoint& point : round.Points()) {
                const bool isBoss = RoundRuntimeResolver::IsBossPoint(point);
                found[isBoss          ? "bosses"
                      : round.Night() ? "enemies by night"
                                      : "enemies by day"] += point.Count;
                found["boss points"] += point.RuntimePointKey.find("|boss:") != std::string::npos;
                if (point.RuntimePointKey.find("|replace:") != std::string::npos && point.ID == "Archer")
                    found["archers"] += point.Count;
            }
        }
    }

    void MeasureEnemy(Measures& found) {
        EnemyBase& enemy = PutEnemy(*this, "Strong", {30, 30});
        found["enemy health"] = enemy.MaxHp();
        found["enemy speed"] = enemy.ReadPropertyValue(EUnitProperty::MoveSpeed);
        found["enemy attack speed"] = enemy.UnitState()->ReadStrategy(EUnitProperty::AttackSpeed, 1, 1, 1);
        found["damage to enemies"] = static_cast<double>(HitEnemy(enemy, 10));
        DamageInfo execution;
        enemy.Executed(execution);
        found["executed"] = enemy.IsDead();
        if (!enemy.IsDead()) enemy.Recycle();
        found["strengthened traits"] = 0;
        for (const auto& [id, trait] : GameBlackBoard::EnemyTagData)
            found["strengthened traits"] +=
                GameBlackBoard::Instance()->GetEnemyTagData(id) == &trait.BuffParams;
    }

    void MeasureBoard(Measures& found) {
        TowerBase& gun = UnitOnCell(kGun)->Get<TowerBase>();
        found["dragon health"] = DragonUnit().Get<TowerBase>().MaxHp();
        found["gun health"] = gun.MaxHp();
        found["gene health"] = UnitOnCell(kGene)->Get<GeneBase>().MaxHp();
        found["obstacle health"] = UnitOnCell(kObstacle)->Get<ObstacleBase>().MaxHp();
        found["gun range"] = gun.ReadPropertyValue(EUnitProperty::AttackRange);
        found["gun attack"] = gun.ReadPropertyValue(EUnitProperty::Atk);
        gun.SetHp(1);
        gun.RecoverHp(10);
        found["repair"] = gun.Hp() - 1;
        gun.SetHp(1);
        for (int i = 0; i < 10; ++i) gun.RecoverHp(1);
        found["small repairs"] = gun.Hp() - 1;
        gun.SetHp(10);
        Hurt(gun, 2);
        found["damage to the gun"] = 10 - gun.Hp();
        gun.SetHp(gun.MaxHp());
    }

    // In a fight, on the furnished board.
    Measures Measure() {
        Step(2);
        Measures found;
        MeasureRounds(found);
        MeasureEnemy(found);
        MeasureBoard(found);
        return found;
    }

    Measures MeasureAFight() {
        StartQuietFight(*this);
        return Measure();
    }

    // They are picked on entering the shop, when nothing stood here yet.
    void PickShopDebuffsAnew() const {
        RunDifficultyState unpicked = Manager().ExportRunState();
        unpicked.RandomState.ResultCache.clear();
        unpicked.ShopState = {};
        Manager().RestoreRunState(&unpicked);
        Manager().NotifyEnterShop();
    }

    // The run is as hard after continuing as it was, and in these measures harder than a plain one.
    void ExpectRulesToLast(const DifficultySelectionState& selection, const std::set<std::string>& changed) {
        StartWith({});
        Furnish();
        const Measures plain = MeasureAFight();

        StartWith(selection);
        Furnish();
        PickShopDebuffsAnew();
        const auto modifiers = Manager().GetActiveModifiers();
        SaveAndDescribeRun();
        Measures before = MeasureAFight();
        for (const std::string& name : changed) EXPECT_NE(before.at(name), plain.at(name)) << name;

        StartAtTitle(*this, {.seed = 99});
        ContinueFromTitle(*this);
        WaitForShop(*this);
        EXPECT_EQ(Manager().GetActiveModifiers(), modifiers);
        Measures after = MeasureAFight();
        // Each enemy has its own luck when it resists an execution.
        after["executed"] = before["executed"];
        EXPECT_EQ(after, before);
    }
};

TEST_F(Difficulty, EachModifierChangesWhatItSaysAndNothingElse) {
    // A measure becomes its plain value times `factor`, plus `added`. Without a factor it only has to rise.
    struct Change {
        std::string measure;
        std::optional<double> factor = {};
        double added = 0;
    };
    struct Row {
        const char *id, *values;
        std::vector<Change> changes;
    };
    const Row kRows[] = {
        {"Enemy_Damage_Resist_Add", "20", {{"damage to enemies", 0.8}}},
        {"Enemy_Allpower_Add", "100", {{"enemy health", 2}, {"enemy speed", 2}, {"enemy attack speed", 2}}},
        {"Enemy_MoveSpeed_Add", "y=50*x", {{"enemy speed", 1.5}}},
        {"Enemy_ATKSpeed_Add", "30", {{"enemy attack speed", 1.3}}},
        {"Enemy_Execute_Resist", "100", {{"executed", 0}}},
        {"Enemy_Tag_Buff", "true", {{"strengthened traits"}}},
        {"Enemy_HP_Add", "y=0.1*x", {{"health factors", 1, 7.8}, {"enemy health"}}},
        {"Enemy_Num_Night_Add", "100", {{"enemies by night", 2}}},
        {"Enemy_Boss_Num_Add", "1", {{"bosses"}}},
        {"New_EnemyBoss", "true", {{"boss points"}}},
        {"EnhanceEnemy_Proportion_Add", "10", {{"traits by night"}}},
        {"New_Enemy", "Common,Archer,20,/", {{"archers"}}},
        {"Obstacle_HP_Add", "100", {{"obstacle health", 2}}},
        {"Shop_Item_Fragile", "2", {{"damage to the gun", 2}}},
        {"Shop_Weapon_Debuff", "1", {{"gun attack", 0.7}}},
        {"Item_Repair_Sub", "30", {{"repair", 0.7}, {"small repairs", 0.7}}},
        {"Item_Durability_Sub", "50", {{"gun health", 0.5}, {"gene health", 0.5}}},
        {"Weapon_Range_Sub", "20", {{"gun range", 0.8}}},
        {"Dragon_MaxHP_Set", "25", {{"dragon health", 0, 25}}},
        {"Event_Limit", "true", {}},
    };
    StartAtFirstShop(*this);
    Furnish();
    const Measures plain = MeasureAFight();
    for (const Row& row : kRows) {
        SCOPED_TRACE(row.id);
        ImposeDifficulty(*this, {{row.id, row.values}});
        Manager().NotifyEnterShop();
        Manager().RefreshLiveDifficultyEffects();
        for (const auto& [measure, value] : Measure()) {
            const auto change = std::ranges::find(row.changes, measure, &Change::measure);
            const double before = plain.at(measure);
            EXPECT_EQ(value != before, change != row.changes.end()) << measure;
            if (change == row.changes.end()) continue;
            if (change->factor)
                EXPECT_NEAR(value, before * *change->factor + change->added,
                            measure.ends_with(" health") ? 0.5 : 1e-3)
                    << measure;
            else
                EXPECT_GT(value, before) << measure;
        }
    }
}

// Each pays a tenth more crystals, so each must be felt.
TEST_F(Difficulty, EachTierAndEachCustomLevelIsHarderThanTheOneBelow) {
    StartAtFirstShop(*this);
    Furnish();
    for (const int x : {3, 5, 7}) PutTower(*this, "T_Pistol", {x, 7});
    StartQuietFight(*this);
    LevelManager::Instance()->SetRound(11);
    const auto measure = [&](const DifficultySelectionState& selection) {
        GameBlackBoard::Instance()->SetDifficultySelectionState(&selection);
        Manager().RebuildFromCurrentSelection();
        PickShopDebuffsAnew();
        // Reads the pool anew.
        Find<ObstacleSpawner>().RespawnObstaclesByRule(0);
        PutObstacle(*this, "O_TombStone", kObstacle);
        Manager().RefreshLiveDifficultyEffects();
        Measures found = Measure();
        // Luck decides whom these strike.
        found.erase("executed");
        found.erase("gun attack");
        found.erase("damage to the gun");
        found["fragile items"] = static_cast<double>(Manager().FragileItems().size());
        for (const char* rule : {"Enemy_Execute_Resist", "Obstacle_Num_Add"})
            found[rule] = Manager().GetResolvedValue(rule);
        for (const Ref<TowerBase>& tower : SpawnManager::Instance()->TowerList())
            found["attack of all guns"] += tower->ReadPropertyValue(EUnitProperty::Atk);
        for (const std::string& id : Find<ObstacleSpawner>().ResolvePool("Forest", true))
            found["obstacle " + id] = 1;
        for (int index = 0; index < Find<EndlessLevelManager>().FiniteRoundCount(); ++index)
            for (const auto& point : Find<EndlessLevelManager>().GetRoundData(index)->Points())
                found["enemies: " + point.ID] += point.Count;
        return found;
    };
    // Enemies are counted. Of all else a twentieth can be felt.
    const auto differ = [](Measures below, Measures above) {
        constexpr double kHandful = 5;
        double enemies = 0;
        for (const auto& [name, value] : below) above.try_emplace(name, 0);
        for (const auto& [name, value] : above) {
            const double change = std::abs(value - below[name]);
            if (name.starts_with("enemies:"))
                enemies += change / 2;
            else if (!name.starts_with("enemies") && change > 0 && change >= std::abs(below[name]) / 20)
                return true;
        }
        return enemies > kHandful;
    };
    const auto profile = DifficultyProfile::LoadRuntimeProfile();
    const Measures plain = measure({});
    Measures below = plain;
    for (std::int32_t tier = 1; tier <= profile->GetMaxLinearTierIndex(); ++tier) {
        const Measures above = measure({.SelectedLinearTierIndex = tier});
        EXPECT_TRUE(differ(below, above)) << "tier " << tier;
        below = above;
    }
    for (const CustomDifficultyModifierDefinition& custom : profile->CustomModifiers()) {
        below = plain;
        for (std::int32_t level = 1; level <= custom.MaxLevel; ++level) {
            const Measures above =
                measure({.Mode = DifficultyMode::Custom,
                         .SelectedModifiers = {{custom.SelectionKey, custom.ModifierId, level}}});
            EXPECT_TRUE(differ(below, above)) << custom.SelectionKey << ", level " << level;
            below = above;
        }
    }
}

// What it adds comes on top of a round's own health factor, so it has to follow those.
TEST_F(Difficulty, EnemiesGainTheHealthThatTheCustomRuleNamesWithEachRound) {
    StartAtFirstShop(*this);
    EndlessLevelManager& rounds = Find<EndlessLevelManager>();
    const auto factors = [&](const DifficultySelectionState& selection) {
        GameBlackBoard::Instance()->SetDifficultySelectionState(&selection);
        Manager().RebuildFromCurrentSelection();
        std::vector<double> found;
        for (int index = 0; index < rounds.FiniteRoundCount(); ++index)
            found.push_back(rounds.GetRoundData(index)->HealthFactor());
        return found;
    };
    const std::vector<double> plain = factors({});
    const CustomDifficultyModifierDefinition rule =
        *DifficultyProfile::LoadRuntimeProfile()->GetCustomModifier("Enemy_HP_Add");
    for (std::int32_t level = 1; level <= rule.MaxLevel; ++level) {
        const std::vector<double> raised =
            factors({.Mode = DifficultyMode::Custom,
                     .SelectedModifiers = {{rule.SelectionKey, rule.ModifierId, level}}});
        const double percent = std::stod(rule.GetLocalizationParam(level));
        for (std::size_t index = 0; index < plain.size(); ++index)
            EXPECT_NEAR(100 * (raised[index] / plain[index] - 1) / static_cast<double>(index + 1), percent,
                        percent / 10)
                << "level " << level << ", round " << index + 1;
    }
}

TEST_F(Difficulty, ObstaclesAreAddedOnceAndDrawnFromTheWiderPool) {
    const auto count = [&] { return Find<ObstacleSpawner>().GetAllObstacles().size(); };
    const auto pool = [&] { return Find<ObstacleSpawner>().ResolvePool("Forest", true); };
    StartWith({});
    const std::size_t plain = count();
    EXPECT_THAT(pool(), ::testing::Not(::testing::Contains("O_CursedVault")));

    StartWith({.SelectedLinearTierIndex = 9});
    const auto added = static_cast<std::size_t>(Manager().GetResolvedValue("Obstacle_Num_Add"));
    ASSERT_GT(added, 0u);
    EXPECT_EQ(count(), plain + added);
    EXPECT_THAT(pool(), ::testing::IsSupersetOf({"O_TombStone", "O_CursedVault"}));

    StartAtTitle(*this);
    ContinueFromTitle(*this);
    WaitForShop(*this);
    EXPECT_EQ(count(), plain + added);
}

TEST_F(Difficulty, RoundsAreRewrittenToTheLastEnemy) {
    struct Row {
        Modifiers modifiers;
        bool isNight;
        std::string expected;
    };
    const Row kRows[] = {
        {{{"Enemy_Num_Night_Add", "20"}}, true, "Common 3, Common 5, Armor 0, B_Any 1, "},
        {{{"Enemy_Num_Night_Add", "20"}}, false, "Common 3, Common 4, Armor 0, B_Any 1, "},
        {{{"Enemy_Boss_Num_Add", "2"}}, false, "Common 3, Common 4, Armor 0, B_Any 3, "},
        {{{"New_Enemy", "Common,Archer,60,/"}},
         false,
         "Common 0, Common 3, Armor 0, B_Any 1, Archer 3, Archer 1, "},
        {{{"New_Enemy", "Common,Archer,60,y=1+floor((x-1)/3)"}},
         false,
         "Common 1, Common 4, Armor 0, B_Any 1, Archer 2, "},
        // Both count from the seven that were planned, and the second takes what the first has left.
        {{{"New_Enemy", "Common,Priest,60,/"}, {"New_Enemy", "Common,Archer,60,/"}},
         false,
         "Common 0, Common 0, Armor 0, B_Any 1, Archer 3, Archer 1, Priest 3, "},
        {{{"New_Enemy", "Common,Archer,0,/"}}, false, "Common 3, Common 4, Armor 0, B_Any 1, "},
    };
    StartAtFirstShop(*this);
    for (const Row& row : kRows) {
        SCOPED_TRACE(row.modifiers[0].second);
        ImposeDifficulty(*this, row.modifiers);
        RoundRuntimeDataSnapshot round;
        round.RoundIndex = 3;
        round.Night = row.isNight;
        round.Points = {{.ID = "Common", .Count = 3},
                        {.ID = "Common", .Count = 4},
                        {.ID = "Armor", .Count = 0},
                        {.ID = "B_Any", .Count = 1}};
        Manager().NotifyRoundBuild(round);
        std::string points;
        for (const EnemySpawnDataPerPoint& point : round.Points)
            points += Format("{0} {1}, ", point.ID, point.Count);
        EXPECT_EQ(points, row.expected);
    }
}

TEST_F(Difficulty, NewcomersAndBossesOfARunAreOfManyKinds) {
    StartAtFirstShop(*this);
    ImposeDifficulty(
        *this,
        {{"New_Enemy", "Armor,Wizard|Priest,20,/"}, {"Enemy_Boss_Num_Add", "1"}, {"New_EnemyBoss", "true"}});
    std::set<std::string> newcomers;
    int pairs = 0, twins = 0;
    const int last = Find<EndlessLevelManager>().FiniteRoundCount();
    for (int round = 1; round <= last; ++round) {
        std::string leader;
        for (const EnemySpawnDataPerPoint& point : Find<WaveManager>().CurrentWaveData()->Points()) {
            if (point.RuntimePointKey.find("|replace:") != std::string::npos) newcomers.insert(point.ID);
            if (point.RuntimePointKey.ends_with("|boss:0")) leader = point.ID;
            if (!point.RuntimePointKey.ends_with("|boss:1")) continue;
            ++pairs;
            twins += point.ID == leader;
        }
        if (round == last) break;
        StartFight(*this);
        WinFight(*this);
        PlayToNextShop(*this);
    }
    EXPECT_THAT(newcomers, UnorderedElementsAre("Priest", "Wizard"));
    // One in four.
    EXPECT_GE(pairs, 5);
    EXPECT_LE(twins, 2);
}

TEST_F(Difficulty, TheHighestTierKeepsAllItsRulesAfterContinuing) {
    ExpectRulesToLast({.SelectedLinearTierIndex = 15},
                      {"damage to enemies", "archers", "enemies by night", "enemy health", "enemy speed",
                       "repair", "strengthened traits", "damage to the gun", "bosses", "boss points"});
    EXPECT_EQ(std::ranges::count(Manager().GetActiveModifiers(), "New_Enemy",
                                 &DifficultyManager::Entry::ModifierId),
              4);
}

TEST_F(Difficulty, SoDoesACustomSetOfEverything) {
    Start({.scene = "MainMenu"});
    DifficultySelectionState all{.Mode = DifficultyMode::Custom};
    for (const auto& modifier : DifficultyProfile::LoadRuntimeProfile()->CustomModifiers())
        all.SelectedModifiers.push_back({modifier.SelectionKey, modifier.ModifierId, modifier.MaxLevel});
    ExpectRulesToLast(all,
                      {"health factors", "enemy speed", "enemy attack speed", "traits by night", "gun health",
                       "gene health", "obstacle health", "gun range", "gun attack", "dragon health"});
    EXPECT_EQ(Manager().GetActiveModifiers().size(), all.SelectedModifiers.size());
}

}  // namespace
}  // namespace game
