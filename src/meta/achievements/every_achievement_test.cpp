// Each achievement is earned by what happens in a real run, and only once.

#include "catalog/black_board/game_black_board.h"
#include "combat/statuses/frozen_effect_service.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/spike_target_registry.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "engine/base/test_mode.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/entities/player_controller.h"
#include "field/grid/grid_map_manager.h"
#include "meta/achievements/achievement_database.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/achievements/game_achievement_rules.h"
#include "run/hud/endless_victory_long_press.h"
#include "run/loop/level_manager.h"
#include "run/waves/round_runtime_data.h"
#include "run/waves/wave_manager.h"
#include "save/achievement_save_manager.h"
#include "skills/skill_manager.h"
#include "testing/machine_player.h"
#include "testing/play_camp.h"
#include "testing/play_mechanisms.h"
#include "testing/play_next_run.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using enum AchievementKey;
using testing::UnorderedElementsAre;
using Saved = AchievementSaveManager;

class EveryAchievement : public MechanismFixture {
protected:
    struct Deed {
        AchievementKey key;
        std::function<void()> perform;
    };

    void SetUp() override {}

    void Listen() {
        earned_.clear();
        completions_ = Find<AchievementManager>().OnAchievementCompleted.Subscribe(
            [this](AchievementKey key) { earned_.push_back(key); });
    }
    void TearDown() override {
        completions_ = {};
        MechanismFixture::TearDown();
    }

    // Each deed is done twice, and nothing that came before it may have earned its achievement.
    void Perform(std::initializer_list<Deed> deeds) {
        for (const Deed& deed : deeds) {
            SCOPED_TRACE(EnumName(deed.key));
            EXPECT_EQ(std::ranges::count(earned_, deed.key), 0);
            for (int time = 0; time < 2; ++time) {
                ClearField();
                deed.perform();
                EXPECT_EQ(std::ranges::count(earned_, deed.key), 1);
            }
            EXPECT_TRUE(AchievementManager::IsAchievementCompleted(deed.key));
        }
    }

    void Combine(const std::string& result) {
        CombinationManager& recipes = *CombinationManager::Instance();
        recipes.LoadRecipes({{{"T_Pistol", "P_Spring"}, result}});
        auto& main = PutUnit(*this, "T_Pistol", {2, 2}).Get<CombinableUnit>();
        CombinableUnit* const spring = &PutUnit(*this, "P_Spring", {3, 2}).Get<CombinableUnit>();
        recipes.Combine(&main, {&spring, 1});
        Step(6);
    }

    std::vector<EnemyBase*> Crowd(int count) {
        std::vector<EnemyBase*> crowd;
        for (int i = 0; i < count; ++i)
            crowd.push_back(&PutEnemy(
                *this, "Common", {5 + 0.3f * static_cast<float>(i % 6), 0.3f * static_cast<float>(i / 6)}));
        return crowd;
    }

    void Blast(Vector3 place, std::int32_t damage) {
        SceneObject& source = Plain().Object();
        BulletInfo blast{
            .standPoint = UnitStandPoint::Gun, .damage = damage, .sourceObj = &source, .PenetrationNum = -1};
        BulletRuntimeSpawnUtility::SpawnAreaBullet(
            {.objectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion").Get(),
             .info = &blast,
             .sourceObject = &source,
             .position = place,
             .scale = 3,
             .isExplosion = true});
        Run(1.5);
    }

    void Shoot(float attack) {
        TowerBase& gun = Tower({"T_TestGun"});
        TowerDataSO& record = const_cast<TowerDataSO&>(*gun.Data());
        record.Atk = static_cast<decltype(record.Atk)>(attack);
        gun.LoadData(&record);
        const EnemyBase& enemy = DummyNear(gun);
        EXPECT_TRUE(RunUntil([&] { return HealthLost(enemy) > 0; }));
    }

    void SetOutWith(const char* weapon, EGameMode mode = EGameMode::Standard) {
        const RunChoice choice{.weapon = weapon, .mode = mode};
        StartInCamp(*this, {}, [&] { UnlockForChoice(choice, true); });
        SetOut(*this, choice);
        WaitForShop(*this);
        Listen();
        LevelManager::Instance()->SetRound(LevelManager::Instance()->MaxRound() - 1);
    }
    void Win() {
        WinFight(*this);
        WaitForState(*this, LevelState::Settlement, 20);
        MachinePlayer(*this, 1).LeaveSettlement();
    }

    // A run of two rounds, which ends with the last one or after it in endless play. Answers what it has
    // earned.
    struct Way {
        bool isSpoiled = false, isContinued = false, isEndless = false;
    };
    std::vector<std::string> PlayToItsEnd(const Way& way) {
        StartOnOpenBoard(*this);
        Saved::Reset();
        StartOnOpenBoard(*this);
        LevelManager::Instance()->SkipRound(LevelManager::Instance()->MaxRound() - 2);
        WaitForOpenShop(*this);
        if (way.isSpoiled) {
            Click(*ShopController::Instance()->RefreshBtn());
            PutTower(*this, "T_Gatling", {1, 1});
        }
        StartEmptyFight(*this);
        if (way.isSpoiled) {
            PlayerController::MainPlayer()->TeleportTo({-6, 0});
            Step(3);
            HurtDragon();
        }
        WinFight(*this);
        PlayToNextShop(*this);
        if (way.isContinued) SaveAndContinueInShop(*this);
        StartEmptyFight(*this);
        Run(1);
        WinFight(*this);
        WaitForState(*this, LevelState::Settlement, 20);
        if (way.isEndless) {
            EXPECT_TRUE(MachinePlayer(*this, 1).ContinueEndless());
            if (way.isContinued) SaveAndContinueInShop(*this);
            MoveTo(Find<EndlessVictoryLongPress>());
            HoldKey(key::kMouse0);
            WaitForState(*this, LevelState::Settlement, 20);
            ReleaseKey(key::kMouse0);
        }
        Step();
        return Saved::GetCompletedAchievements();
    }
    void HurtDragon() {
        TowerBase& dragon = DragonUnit().Get<TowerBase>();
        while (dragon.Hp() == dragon.MaxHp()) Hurt(dragon, 1);
    }

    std::vector<AchievementKey> earned_;
    Subscription completions_;
};

TEST_F(EveryAchievement, ThoseOfShopsAndOfAllRuns) {
    StartOnOpenBoard(*this);
    // What earlier runs have left, one short of each goal.
    Saved::AddGoldSpent(999);
    Saved::AddCombineCount(49);
    Saved::AddSellLowDurabilityCount(9);
    Saved::AddKillCount(4999);
    Saved::AddWallAbsorbDamage(4999);
    StartOnOpenBoard(*this);
    WaitForShop(*this);
    Listen();
    const auto sell = [&](std::int32_t wound) {
        TowerBase& gun = Tower({"T_TestGun"});
        gun.SetHp(gun.MaxHp() - wound);
        ShopController::Instance()->Sell(gun.gridUnit.Get());
    };
    sell(50);
    Perform({
        {Spend1000Gold, [&] { Click(*ShopController::Instance()->RefreshBtn()); }},
        {SellLowDurability, [&] { sell(51); }},
        {TotalCombine50, [&] { Combine("T_Revolver"); }},
        {CraftLegendary, [&] { Combine("T_BloodyReaper"); }},
    });
    Fight();
    Perform({
        {WallAbsorb5000,
         [&] {
             TowerBase& wall = Plain();
             Strike(wall, DummyNear(wall));
         }},
        {Kill5000Enemies, [&] { HitEnemy(*Crowd(1).front(), 10'000); }},
        {Has10Skills,
         [&] {
             const SkillManager& skills = *SkillManager::Instance();
             const std::size_t wanted = std::max<std::size_t>(11, skills.PassiveSkills().size() + 1);
             for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill"))
                 if (skills.PassiveSkills().size() < wanted && skill->SkillType == ESkillType::Passive &&
                     !skills.HasSkillById(skill->ID))
                     GrantSkill(*this, skill->ID);
         }},
    });
}

TEST_F(EveryAchievement, ThoseOfFights) {
    StartOnOpenBoard(*this);
    Listen();
    GrantSkill(*this, "S_Wrench");
    StartQuietFight(*this);
    Perform(
        {{WrenchRepair1000, [&] {
              TowerBase& wall = Plain();
              TowerDataSO& record = const_cast<TowerDataSO&>(*wall.Data());
              record.Hp = 100'000;
              wall.LoadData(&record);
              wall.SetHp(1);
              PlayerController::MainPlayer()->TeleportTo(wall.Transform().Position().XY() + Vector2{0, 0.6f});
              EXPECT_TRUE(RunUntil([&] { return wall.Hp() > 1000; }, 5));
          }}});
    CeaseFire(*this);

    // An enemy's shot is nobody's deed.
    const Ref<TowerBase> target = &Plain();
    EnemyBase& archer = PutEnemy(*this, "Archer", target->Transform().Position().XY() + Vector2{2, 0});
    SkillStage::Boost(archer, EUnitProperty::Atk, 5000);
    EXPECT_TRUE(RunUntil([&] { return !target || target->IsDead(); }));

    Perform({
        {HighArmor999, [&] { Plain().AddArmor(1000); }},
        {HighPoison200,
         [&] {
             Services().PoisonRuntime()->TryApplyPoison(&DummyNear(Plain()), nullptr, nullptr, 201);
             Step();
         }},
        {ThornDamage1000OneTime,
         [&] {
             TowerBase& wall = Plain();
             SpikeHostCommands::Apply(&wall.Object(), 1001);
             Strike(wall, DummyNear(wall));
         }},
        {FreezeMany30,
         [&] {
             TowerBase& wall = Plain();
             for (EnemyBase* enemy : Crowd(30)) Freeze(*enemy, &wall);
         }},
        {OneShotTenKills,
         [&] {
             Crowd(10);
             Blast({5.7f, 0.6f, 0}, 900);
         }},
        {ExplosionKills15,
         [&] {
             Crowd(15);
             Blast({5.7f, 0.6f, 0}, 900);
         }},
        {HighDamage1000, [&] { Shoot(1001); }},
        {HighDamage3000, [&] { Shoot(3001); }},
        {ManyBullets150,
         [&] {
             TowerBase& gun = Tower({"T_TestGun"});
             TowerDataSO& record = const_cast<TowerDataSO&>(*gun.Data());
             record.BulletNum = 50;
             record.BulletSpeed = 1;
             gun.LoadData(&record);
             DummyNear(gun, {-3.5f, 0});
             EXPECT_TRUE(RunUntil([] { return Bullets().size() >= 150; }));
         }},
    });

    const auto slayBossAfter = [&](double seconds) {
        EnemyBase& boss = PutEnemy(*this, "B_SwordHero", {40, 0});
        Run(seconds);
        while (!boss.IsDead() && HitEnemy(boss, 1'000'000) > 0) continue;
    };
    slayBossAfter(10.5);
    Perform({{FastKillBoss10s, [&] { slayBossAfter(1); }}});

    EndFight();
    Perform({{FirstPassNight, [&] {
                  for (bool wasNight = false; !wasNight; EndFight()) {
                      wasNight = LevelManager::Instance()->CurrentRoundData()->Night();
                      Fight();
                      EXPECT_TRUE(RunUntil([&] { return Find<WaveManager>().IsWaveRunning(); }));
                  }
              }}});
}

TEST_F(EveryAchievement, ThoseOfVictories) {
    // Everything that a clean victory forbids.
    SetOutWith("MagicWand");
    Click(*ShopController::Instance()->RefreshBtn());
    PutTower(*this, "T_DoublePistol", Board().WorldPosToGridPos(FreeSpot(2) - Vector2{0.5f, 0}));
    std::vector<Ref<TowerBase>> guns;
    for (int index = 0; index < Board().mapSize.x * Board().mapSize.y; ++index)
        if (const Vector2Int cell = Board().IndexToGridPos(index); !UnitOnCell(cell))
            guns.emplace_back(PutTower(*this, "T_Pistol", cell));
    ASSERT_GT(guns.size(), 10u);
    StartEmptyFight(*this);
    PlayerController::MainPlayer()->TeleportTo({-6, 0});
    Step(3);
    HurtDragon();
    for (const Ref<TowerBase>& gun : guns) gun->Dead();
    Win();
    std::erase(earned_, FirstPassNight);
    EXPECT_THAT(earned_,
                UnorderedElementsAre(FirstVictory, MagicWandVictory, NoEmptySpace, BrokenItemsClear));

    completions_ = {};
    SetOutWith("SwordAndShield");
    PutTower(*this, "T_Pistol", Board().WorldPosToGridPos(FreeSpot()));
    StartEmptyFight(*this);
    Run(1);
    Win();
    EXPECT_THAT(earned_, UnorderedElementsAre(SwordVictory, NoDamageVictory, NeverLeaveDragon,
                                              NoRerollVictory, SingleWeaponLastWave, CommonOnlyVictory));
}

TEST_F(EveryAchievement, ASurvivorWinsWithoutTheWeaponThatSheLeftAtHome) {
    SetOutWith("SwordAndShield", EGameMode::Survivor);
    StartEmptyFight(*this);
    Win();
    EXPECT_THAT(earned_, testing::Contains(FirstVictory));
    EXPECT_THAT(earned_, testing::Not(testing::Contains(SwordVictory)));
}

TEST_F(EveryAchievement, TheSameRunEarnsTheSameByEveryWayToItsEnd) {
    for (const bool isSpoiled : {true, false}) {
        if (!isSpoiled && !LongTests()) continue;
        const std::vector<std::string> straight = PlayToItsEnd({isSpoiled});
        EXPECT_EQ(std::ranges::count(straight, "NoDamageVictory"), isSpoiled ? 0 : 1);
        for (const auto& [isContinued, isEndless] :
             {std::pair(true, true), std::pair(true, false), std::pair(false, true)}) {
            if (!(isContinued && isEndless) && !LongTests()) continue;
            EXPECT_THAT(PlayToItsEnd({isSpoiled, isContinued, isEndless}),
                        testing::UnorderedElementsAreArray(straight))
                << "spoiled " << isSpoiled << ", continued " << isContinued << ", endless " << isEndless;
        }
    }
}

TEST_F(EveryAchievement, HasARowThatAgreesWithItsTextsAndTheTutorialIsAMilestone) {
    StartAtTitle(*this, {.language = "zh-Hans"});
    EXPECT_TRUE(GameAchievementRules::IsUnlocked(GameAchievementRules::AchievementIDs::CompleteTutorial));
    const AchievementDatabase& rows = Find<AchievementDatabase>();
    const auto records = GameBlackBoard::Instance()->GetAllAchievements();
    EXPECT_EQ(rows.Achievements().size(), records.size());
    for (const Ref<AchievementDataSO>& record : records) {
        const AchievementData* row = rows.FindByKey(AchievementHandlerRegistry::Find(record->Key)->key);
        ASSERT_TRUE(row && row == rows.GetAchievementByID(record->ID)) << record->ID;
        EXPECT_EQ(row->CnName, AchievementTexts::Name(*record));
        EXPECT_EQ(row->Description, AchievementTexts::Description(*record));
    }
}

}  // namespace
}  // namespace game
