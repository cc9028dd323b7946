#include "economy/storage_box_controller.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "mechanics/weight/weight_manager.h"
#include "player/projector_phantom_controller.h"
#include "player/weapon_base.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data_catalog.h"
#include "run/loop/level_manager.h"
#include "skills/skill_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

class Princess : public PlayFixture {
protected:
    static PlayerController& Her() { return *Ref(PlayerController::MainPlayer()); }
    static bool IsHurt(const EnemyBase& enemy) { return enemy.Health() < enemy.MaximumHealth(); }
};

TEST_F(Princess, BeginsWithTheGunAndItsTokenAndWalksUntilAUnitStopsHer) {
    StartOnOpenBoard(*this);
    EXPECT_EQ(PrincessWeapon().weaponName, "Gun");
    EXPECT_TRUE(SkillManager::Instance()->HasSkillById("S_BulletToken"));
    StartQuietFight(*this);
    Her().TeleportTo({-4, 0.5f});
    HoldKey('d');
    Run(0.3);
    EXPECT_GT(Her().BodyPosition().x, -3.2f);
    Run(1.5);
    // The dragon's left edge is at -1.
    EXPECT_NEAR(Her().BodyPosition().x, -1.25f, 0.1f);
}

TEST_F(Princess, ShootsTheNearestEnemyUntilAnotherIsClicked) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    Her().TeleportTo({-3, 0});
    const EnemyBase& near = PutDummy(*this, {-5, 0});
    const EnemyBase& far = PutDummy(*this, {-3, 3});
    Run(1.5);
    EXPECT_TRUE(IsHurt(near));
    EXPECT_FALSE(IsHurt(far));
    Click(far);
    Run(1.2);
    SavePicture("princess_locks_a_target");
    EXPECT_EQ(PrincessWeapon().ManualLockedTarget(), &far.Object());
    EXPECT_TRUE(IsHurt(far));
}

TEST_F(Princess, DashesThroughEnemies) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    Her().TeleportTo({-4, 3});
    PutDummy(*this, {-2.5f, 3});
    HoldKey('d');
    Step(3);
    Her().DashDistance(3, 0.2f, {}, {}, true);
    ReleaseKey('d');
    Run(0.6);
    EXPECT_GT(Her().BodyPosition().x, -1.5f);
}

TEST_F(Princess, AnEnemyBulletThatCrossesHerIsGone) {
    StartOnOpenBoard(*this);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {0, 7});
    StartQuietFight(*this);
    const Vector2 target = wall.Transform().Position().XY();
    const EnemyBase& archer = PutDummy(*this, {5, -3});
    const auto shoot = [&] {
        BulletInfo info;
        info.damage = 5;
        info.standPoint = UnitStandPoint::Monster;
        BulletRuntimeSpawnOptions shot;
        shot.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Enemy_Arrow").Get();
        shot.BulletInfo = &info;
        shot.SourceObject = &archer.Object();
        shot.SpawnPosition = target + Vector2{0, -4};
        shot.Direction = Vector2{0, 1};
        for (int i = 0; i < 8; ++i) ASSERT_TRUE(BulletRuntimeSpawnUtility::Spawn(shot));
        Run(1.2);
    };
    Her().TeleportTo(target + Vector2{0, -2});
    shoot();
    EXPECT_EQ(wall.Hp(), wall.MaxHp());
    Her().TeleportTo({3, 3});
    shoot();
    EXPECT_LT(wall.Hp(), wall.MaxHp());
}

TEST_F(Princess, InThePocketDimensionHerWandIsLinkedToTheDragonsNeighbours) {
    StartOnOpenBoard(*this);
    GivePrincess(*this, "MagicWand");
    const TowerBase& wand = PrincessWeapon().Get<TowerBase>();
    PutGene(*this, "P_Spring", {7, 4});
    EXPECT_EQ(wand.ReadPropertyValue(EUnitProperty::AttackRange), wand.Data()->AttackRange);
    WeaponManager::Instance()->EquipSurvivorSkill();
    Step(2);
    EXPECT_FLOAT_EQ(wand.ReadPropertyValue(EUnitProperty::AttackRange), wand.Data()->AttackRange * 1.15f);
}

TEST_F(Princess, TheProjectorMakesPhantomsAndThePortalRescuesTheFallen) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {3, 5});
    StartQuietFight(*this);
    WeaponManager& weapons = *WeaponManager::Instance();
    weapons.DebugEquipWeaponSkill(WeaponSkillDataCatalog::GetSkillData("WS_Projector"), 1);
    EXPECT_TRUE(RunUntil([&] { return World().FindFirst<ProjectorPhantomController>() != nullptr; }, 11));
    weapons.DebugEquipWeaponSkill(WeaponSkillDataCatalog::GetSkillData("WS_WarpPortal"), 1);
    Hurt(pistol, 10'000);
    Run(0.5);
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
    EXPECT_EQ(UnitOnCell({3, 5}), nullptr);
}

class EachWeapon : public Princess, public ::testing::WithParamInterface<const char*> {};

TEST_P(EachWeapon, KillsAnEnemyNearHer) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, GetParam());
    Her().TeleportTo({-4, 2});
    const EnemyBase& enemy = PutDummy(*this, {-3, 2}, 30);
    ASSERT_TRUE(RunUntil([&] { return IsHurt(enemy) || EnemiesOnField("Common").empty(); }));
    Step(2);
    SavePicture(std::string("princess_") + GetParam());
    EXPECT_TRUE(RunUntil([] { return EnemiesOnField().empty(); }));
}

// She walks up to the nearest enemy, as a player would.
TEST_P(EachWeapon, WinsTheFirstWaveAlone) {
    StartOnOpenBoard(*this);
    GivePrincess(*this, GetParam());
    StartFight(*this);
    for (int second = 0; second < 120 && LevelManager::CurrentState() == LevelState::Combat; ++second) {
        const auto distance = [](const EnemyBase* enemy) {
            return enemy->Transform().Position().XY().Length();
        };
        if (const std::vector<EnemyBase*> enemies = EnemiesOnField(); !enemies.empty()) {
            const Vector2 place = std::ranges::min(enemies, {}, distance)->Transform().Position().XY();
            if (place.Length() < 4) Her().TeleportTo(place + place.Normalized());
        }
        Run(1);
    }
    EXPECT_NE(LevelManager::CurrentState(), LevelState::Combat);
    EXPECT_NE(LevelManager::CurrentState(), LevelState::Settlement);
}

INSTANTIATE_TEST_SUITE_P(, EachWeapon,
                         ::testing::Values("Gun", "Bow", "Laser", "Orb", "MagicWand", "SwordAndShield",
                                           "Shovel", "SledgeHammer"));

TEST_F(Princess, TheShieldGivesArmorAndTheHammerWeightToWhatSheTouches) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 5});
    const float weight = WeightManager::GetWeight(&pistol.Object());
    StartQuietFight(*this, "SwordAndShield");
    Her().TeleportTo(pistol.Transform().Position().XY() + Vector2{0.76f, 0});
    Run(2.5);
    EXPECT_EQ(pistol.Armor(), 2);

    GivePrincess(*this, "SledgeHammer");
    Run(0.1);
    EXPECT_EQ(WeightManager::GetWeight(&pistol.Object()), weight + 20);
    Her().TeleportTo({3, 3});
    Run(0.1);
    EXPECT_EQ(WeightManager::GetWeight(&pistol.Object()), weight);
}

TEST_F(Princess, EveryWeaponSkillRunsThroughAFightAndEndsCleanly) {
    StartOnOpenBoard(*this);
    PutTower(*this, "T_Pistol", {3, 5});
    StartQuietFight(*this, "Gun");
    PutDummy(*this, {-4, 0});
    for (const Ref<WeaponSkillDataSO>& skill : WeaponSkillDataCatalog::GetAllSkillData()) {
        SCOPED_TRACE(skill->ID);
        EXPECT_TRUE(WeaponManager::Instance()->DebugEquipWeaponSkill(skill.Get(), 9));
        EXPECT_EQ(skill->GetDescription(2, false).find_first_of("{<"), std::string::npos);
        Run(1);
    }
    WeaponManager::Instance()->RefreshWeaponSkillLevel();
    EXPECT_EQ(WeaponManager::Instance()->ActiveWeaponSkillRuntime(), nullptr);
    EXPECT_FALSE(LevelManager::Instance()->CanObstacleBeMoved());
}

TEST_F(Princess, APhantomFiresItsTowersShotsFromAfarAndFadesWithIt) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {0, 0});
    StartQuietFight(*this);
    const EnemyBase& enemy = PutDummy(*this, {5, 2});
    const Ref<SceneObject> phantom = World().Create("Phantom");
    phantom->Transform().SetPosition({3, 2, 0});
    phantom->Add<ProjectorPhantomController>().Initialize(&pistol, -1);
    Run(1.5);
    SavePicture("princess_phantom");
    EXPECT_TRUE(IsHurt(enemy));
    Hurt(pistol, 10'000);
    Run(0.4);
    EXPECT_FALSE(phantom);
}

TEST(WeaponSkillData, FormatsValuesAndFallsBackToTheUsualCosts) {
    EXPECT_EQ(WeaponSkillDataSO::FormatAttributeValue(0.25f, "percent"), "25%");
    EXPECT_EQ(WeaponSkillDataSO::FormatAttributeValue(2.5f, "int"), "2");
    EXPECT_EQ(WeaponSkillDataSO::FormatAttributeValue(2.0000001f, "number"), "2");
    WeaponSkillDataSO skill;
    skill.LevelCosts = " 80 | many ;; 120";
    const std::int32_t costs[] = {80, 150, 120, 0};
    for (std::int32_t level = 0; level < 4; ++level)
        EXPECT_EQ(WeaponSkillProgression::GetCostForNextLevel(&skill, level), costs[level]);
}

}  // namespace
}  // namespace game
