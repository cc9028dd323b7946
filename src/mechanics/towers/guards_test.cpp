/*
 * Plays real fights on an open board and checks what guard towers do in them: where their bodies
 * fly, whom they hit and how hard, and when their phantoms come and go. A test usually puts its
 * towers down first, calls Fight to start combat and let the guards reach the princess, and only
 * then adds enemies. It then runs game time, either for a fixed span or until a condition holds
 * within a limit. Damage is read from recorded hits and compared with the tower's current attack,
 * so the tests follow changes of balance.
 */
#include "catalog/black_board/game_black_board.h"
#include "combat/statuses/frozen_effect_service.h"
#include "engine/content/assets.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/guard_runtime_binding.h"
#include "mechanics/towers/guard_runtime_configuration.h"
#include "mechanics/towers/guard_runtime_service.h"
#include "seeds/seed_manager.h"
#include "seeds/seed_world_driver.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"

namespace game {
namespace {

// The fight has to be started by each test itself, since towers and genes are put down before it.
class Guards : public PlayFixture {
protected:
    void SetUp() override { StartOnOpenBoard(*this); }

    TowerBase& Put(const std::string& id, Vector2Int cell) {
        return PutUnit(*this, id, cell).Get<TowerBase>();
    }
    // The body is drawn by its own renderer, which leaves the cell in combat while the tower's own
    // transform stays there. Anything about where a guard flies has to ask here.
    static Vector2 BodyOf(const TowerBase& guard) {
        return guard.BodyVisualRenderer()->Transform().Position().XY();
    }
    // The count is shared by the whole fight, so the dragon's tower can be asked for the phantoms
    // of any guard. A test that needs to know whose phantom it sees must have only one source of
    // them.
    static std::int32_t Phantoms() {
        return DragonUnit().Get<TowerBase>().GuardCombat()->CountActivePhantoms();
    }

    // The last wait gives the guards time to fly from their cells to the princess. Without it,
    // positions and ranges would be measured on the way.
    void Fight(Vector2 princess = {3, 0}) {
        StartEmptyFight(*this);
        Find<PlayerController>().TeleportTo(princess);
        Run(1.5);
    }

    // It stands still and outlasts any hit, until it decays after some seconds.
    EnemyBase& PutDummy(Vector2 position) {
        EnemyBase& dummy = PutEnemy(*this, "EnemyBody", position);
        dummy.FillHpTo(100000);
        return dummy;
    }

    // What the enemy loses to this tower's hits from now on.
    static Subscription Record(EnemyBase& enemy, const TowerBase& tower, std::vector<DamageInfo>& hits) {
        // Hits are matched by content id, so two towers of the same kind can't be told apart,
        // while a tower's phantoms count as the tower. Critical hits are left out because they
        // would spoil comparisons with the plain attack. The list is captured by reference and
        // must outlive the subscription, so tests declare it first.
        return enemy.OnHPChanged.Subscribe([&hits, id = tower.ContentId()](DamageInfo& hit) {
            if (hit.sourceID == id && !hit.isCrit) hits.push_back(hit);
        });
    }
};

TEST_F(Guards, EachFliesAsAFigureAndComesHomeAsAToken) {
    // A tower without guard traits passes at once; only for a guard must the sprite load.
    for (const auto& [id, tower] : GameBlackBoard::TowersSO)
        EXPECT_TRUE(!GuardTraits::Find(id) || Load<Sprite>("Sprites/Guards/" + id)) << id;
    const TowerBase& guard = Put("T_BlastMarshal", {0, 0});
    // Kept so that the end of the test can ask for the very same sprite, not just one of equal
    // size.
    const Ref<Sprite> token = guard.BodyVisualRenderer()->Sprite();
    Fight();
    EXPECT_LT(guard.BodyVisualRenderer()->Sprite()->Size().x, token->Size().x);
    WinFight(*this);
    Run(2);
    EXPECT_EQ(guard.BodyVisualRenderer()->Sprite(), token);
}

TEST_F(Guards, FormAnArcOverThePrincessCloseUpAndWalkHome) {
    TowerBase &left = Put("T_StdSentry", {0, 0}), &middle = Put("T_StdSentry", {2, 0}),
              &right = Put("T_StdSentry", {4, 0});
    const Vector2 home = BodyOf(left);
    // The princess stands at {3, 0}. The three places lie on a circle of radius 1.35 around her,
    // at 150, 90 and 30 degrees: 1.35 * cos 30 is 1.17 and 1.35 * sin 30 is 0.675.
    Fight();
    // They bob by 0.18.
    EXPECT_LT(Distance(BodyOf(left), Vector2{3 - 1.17f, 0.675f}), 0.2f);
    EXPECT_LT(Distance(BodyOf(middle), Vector2{3, 1.35f}), 0.2f);
    EXPECT_LT(Distance(BodyOf(right), Vector2{3 + 1.17f, 0.675f}), 0.2f);
    // Only the body has flown off. The tower itself is still exactly where its body was before the
    // fight.
    EXPECT_EQ(left.Transform().Position().XY(), home);

    // With two guards left the top place is given up, and the middle one moves into the place of
    // the dead one.
    right.Dead();
    Run(1);
    EXPECT_LT(Distance(BodyOf(middle), Vector2{3 + 1.17f, 0.675f}), 0.2f);
    WinFight(*this);
    EXPECT_TRUE(RunUntil([&] { return Distance(BodyOf(left), home) < 0.01f; }, 3));
}

TEST_F(Guards, FireFromWhereTheirBodyIsAndHitHarderOnceTheyHaveMarked) {
    TowerBase& commander = Put("T_Commander", {0, 0});
    Fight({5, 0});
    EnemyBase& dummy = PutDummy({8.5f, 2});
    std::vector<DamageInfo> hits;
    const Subscription recording = Record(dummy, commander, hits);
    // The first hit lands on an unmarked enemy and deals the plain attack; the second finds the
    // mark and deals half as much again. With an attack of 10 that is 10, then 15. Damage is a
    // whole number, hence the tolerance of 0.5.
    ASSERT_TRUE(RunUntil([&] { return hits.size() >= 2; }));
    const float attack = commander.ReadPropertyValue(EUnitProperty::Atk);
    EXPECT_NEAR(static_cast<float>(hits[0].damage), attack, 0.5f);
    EXPECT_NEAR(static_cast<float>(hits[1].damage), attack * 1.5f, 0.5f);
    EXPECT_TRUE(GuardCommanderMarkService::GetMarkRenderer(&dummy)->IsEnabled());
    // The enemy leaves without dying, and its mark must be switched off all the same.
    dummy.Recycle();
    EXPECT_FALSE(GuardCommanderMarkService::GetMarkRenderer(&dummy)->IsEnabled());
}

TEST_F(Guards, PhantomsComeOnTimeFightWhereTheyWereLeftAndGoWithTheFight) {
    TowerBase& sentry = Put("T_ShadowSentry", {0, 0});
    Fight({5, 0});
    EXPECT_EQ(Phantoms(), 0);
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 1; }, 5));
    // The guard follows the princess to the far side while its phantom stays behind. The dummy is
    // put near the phantom, 12 tiles from her, so the hits recorded under the sentry's id come
    // from the phantom.
    Find<PlayerController>().TeleportTo({-5, 0});
    Run(1);
    std::vector<DamageInfo> hits;
    const Subscription recording = Record(PutDummy({7, 2}), sentry, hits);
    EXPECT_TRUE(RunUntil([&] { return !hits.empty(); }, 2));
    EXPECT_TRUE(RunUntil([] { return Phantoms() == 0; }, 3.1));
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 1; }, 3));
    WinFight(*this);
    EXPECT_TRUE(RunUntil([] { return Phantoms() == 0; }, 1.5));
}

TEST_F(Guards, AHauntedEnemyShortensAPhantomOnceForEachTouch) {
    TowerBase& sentry = Put("T_StdSentry", {0, 0});
    Fight();
    ASSERT_TRUE(sentry.GuardCombat()->TrySpawnGuardSkillPhantom(&sentry, 3, 0));
    std::vector<GuardShadowPhantomSnapshot> phantoms;
    GuardTowerRuntimeQuery::AppendActiveShadowPhantomSnapshots(&sentry, phantoms);
    // The dummy stands still right on the phantom, so the touch lasts for as long as the phantom
    // does.
    EnemyBase& haunted = PutDummy(phantoms.at(0).Position);
    GiveTrait(haunted, "GE_ET_ShadowPurge");
    // The phantom must outlive 1.8 and be gone by 2.2. If an unbroken touch shortened it again and
    // again, it would already be missing at the first check.
    Run(1.8);
    EXPECT_EQ(Phantoms(), 1);
    Run(0.4);
    EXPECT_EQ(Phantoms(), 0);
}

TEST_F(Guards, LasersHurtByTheMeanAttackAlsoWhenTheyKillSeveral) {
    TowerBase &overlord = Put("T_SentryOverlord", {0, 0}), &sentry = Put("T_StdSentry", {4, 0});
    Fight();
    std::vector<DamageInfo> hits;
    const Subscription recording = Record(PutDummy({3, 0.9f}), overlord, hits);
    // These two die to the first damage they take, while the sturdy dummy between them survives to
    // have its hits recorded. Only the dummy may be left on the field afterwards.
    for (const float x : {2.3f, 3.7f}) PutDummy({x, 0.7f}).FillHpTo(1);
    Run(1.1);
    EXPECT_EQ(EnemiesOnField().size(), 1u);
    // The overlord's ordinary shots are recorded too; the laser's hits are the ones flagged as
    // damage over time.
    const auto laser = std::ranges::find_if(hits, &DamageInfo::isDotDamage);
    ASSERT_NE(laser, hits.end());
    const float mean =
        (overlord.ReadPropertyValue(EUnitProperty::Atk) + sentry.ReadPropertyValue(EUnitProperty::Atk)) / 2;
    // Each laser hit deals half of the mean attack. With attacks of 10 and 20 the mean is 15 and
    // the hit 7.5, before rounding.
    EXPECT_NEAR(static_cast<float>(laser->damage), mean / 2, 0.5f);
}

TEST_F(Guards, MarshalsAndTheEffigyDoTheirOwn) {
    TowerBase& bastion = Put("T_BastionMarshal", {0, 0});
    TowerBase& blast = Put("T_BlastMarshal", {0, 2});
    Put("T_FrostEffigy", {0, 4});
    Fight({5, -1});
    // One of her own shots in twenty kills outright.
    GivePrincess(*this, "");
    EnemyBase& dummy = PutEnemy(*this, "Knight", {6.5f, 0});
    dummy.FillHpTo(100000);
    std::vector<DamageInfo> hits;
    // Only the blast marshal's hits are recorded, and from the start, so fire damage dealt during
    // the long wait for armor counts as well.
    const Subscription recording = Record(dummy, blast, hits);
    EXPECT_TRUE(RunUntil([&] { return dummy.HasFrozenStatus(); }));
    // The armor comes by chance, so the knight is held in range for a long time.
    const auto isArmored = [&] {
        // RunUntil asks this again and again, and each time the knight is put back before the
        // armor is read.
        dummy.Transform().SetPosition(Vector3{6.5f, 0, 0});
        return bastion.Armor() > 0;
    };
    EXPECT_TRUE(RunUntil(isArmored, 40));
    EXPECT_TRUE(
        RunUntil([&] { return std::ranges::count(hits, DamageType::Fire, &DamageInfo::damageType) > 0; }));
}

TEST_F(Guards, AHuntersPhantomHitsHarderTheFartherItIsLeftBehind) {
    TowerBase& hunter = Put("T_ShadowHunter", {0, 0});
    Fight({5, 0});
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 1; }));
    // She moves 10.5 tiles and the hunter goes with her, while the phantom stays. Ten tiles give 1
    // + 10 * 0.1 = 2 times the attack, and the tolerance leaves room for about one tile more or
    // less.
    Find<PlayerController>().TeleportTo({-5.5f, 0});
    Run(1.5);
    std::vector<DamageInfo> hits;
    const Subscription recording = Record(PutDummy({7, 2}), hunter, hits);
    ASSERT_TRUE(RunUntil([&] { return !hits.empty(); }, 3));
    // A tenth more for each of ten tiles.
    EXPECT_NEAR(static_cast<float>(hits[0].damage) / hunter.ReadPropertyValue(EUnitProperty::Atk), 2, 0.12f);
}

TEST_F(Guards, TheShepherdCalmsSheepWhileTheyAreInRange) {
    // With its attack off the shepherd can't kill the sheep, and the calming must work without it.
    Put("T_CyberShepherd", {0, 0}).attackSolver->SetEnabled(false);
    Fight({5, 0});
    const EnemyAttackController& sheep = *PutEnemy(*this, "Sheep", {7, 2}).AttackController();
    const EnemyAttackController& knight = *PutEnemy(*this, "Knight", {7, 0}).AttackController();
    Step(3);
    EXPECT_TRUE(sheep.IsAttackSuppressed());
    EXPECT_FALSE(knight.IsAttackSuppressed());
    Find<PlayerController>().TeleportTo({-6, 0});
    EXPECT_TRUE(RunUntil([&] { return !sheep.IsAttackSuppressed(); }, 1));
}

TEST_F(Guards, TheEffigyLeavesAPhantomForAFrozenKill) {
    TowerBase& effigy = Put("T_FrostEffigy", {0, 0});
    Fight({6, 0});
    GivePrincess(*this, "");
    // The fixture's own PutDummy hides the free function of that name, so the latter has to be
    // qualified.
    EnemyBase& victim = game::PutDummy(*this, {8, 1});
    ASSERT_TRUE(RunUntil([&] { return victim.HasFrozenStatus(); }));
    // Freezing alone must not leave a phantom; the kill has to follow.
    EXPECT_EQ(Phantoms(), 0);
    victim.SetHp(1);
    bool isFrozen = false;
    victim.FrozenEffects()->TryApply(&victim, &effigy, nullptr, 10, 1, false, isFrozen);
    EXPECT_TRUE(RunUntil([] { return Phantoms() == 1; }, 3));
}

TEST_F(Guards, TheBloodboundSentryDrinksAndGrowsAngryOnceItIsFull) {
    TowerBase& sentry = Put("T_BloodboundSentry", {0, 0});
    Fight({6, 0});
    // Anger may raise attack or attack speed, so their product is compared.
    const auto strength = [&] {
        return sentry.ReadPropertyValue(EUnitProperty::Atk) *
               sentry.ReadPropertyValue(EUnitProperty::AttackSpeed);
    };
    const float calm = strength();
    // A small wound, so that its hits on the dummy can soon fill it up again.
    sentry.SetHp(sentry.MaxHp() - 4);
    game::PutDummy(*this, {8, 1});
    EXPECT_TRUE(RunUntil([&] { return sentry.Hp() == sentry.MaxHp(); }));
    EXPECT_TRUE(RunUntil([&] { return strength() > calm; }));
}

TEST_F(Guards, TheWardenRipensSeedsAndCallsAPhantomForThem) {
    Put("T_GroveWarden", {0, 0});
    Fight({6, 0});
    SeedManager& seeds = Find<SeedManager>();
    std::vector<SeedHandle> sown;
    for (int i = 0; i < 8; ++i) sown.push_back(seeds.PlaceSeed({8, 1, 0}));
    Run(0.8);
    // After their first moments the seeds are gathered at one spot, before the dummy arrives.
    for (const SeedHandle seed : sown) SeedWorldDriver::TryUpdatePosition(seed, {8, 1.5f});
    game::PutDummy(*this, {8, 1});
    EXPECT_TRUE(RunUntil([] { return Phantoms() == 1; }, 3));
    EXPECT_EQ(seeds.SeedCount(), 0);
}

TEST_F(Guards, BulletsSplitAtThePrismAndGainFromAGlassShadow) {
    TowerBase& prism = Put("T_PrismMarshal", {0, 0});
    TowerBase& sentry = Put("T_ShadowSentry", {0, 4});
    PutUnit(*this, "P_ShadowRefraction", {1, 4});
    Fight({6, 0});
    // The damage of each bullet that flies on after one of 100 has passed there.
    const auto shootThrough = [&](Vector2 place) {
        BulletInfo info;
        info.standPoint = UnitStandPoint::Gun;
        info.damage = 100;
        info.speed = 6;
        BulletRuntimeSpawnOptions options;
        options.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet").Get();
        options.BulletInfo = &info;
        options.SourceTower = &DragonUnit().Get<TowerBase>();
        options.SpawnPosition = {place.x, place.y - 1, 0};
        options.Direction = {0, 1};
        BulletRuntimeSpawnUtility::Spawn(options);
        // At speed 6 the bullet covers 1.8 tiles in this time. It starts one tile below the place,
        // so it is then 0.8 beyond it.
        Run(0.3);
        std::vector<std::int32_t> damages;
        // A reference to the live list, so the wait below sees it run empty. That wait also keeps
        // one shot's bullets out of the next count.
        const std::vector<BulletRuntime*>& flying = Find<BulletWorldDriver>().ActiveBullets();
        for (const BulletRuntime* bullet : flying) damages.push_back(bullet->Combat.Damage);
        EXPECT_TRUE(RunUntil([&] { return flying.empty(); }));
        return damages;
    };
    EXPECT_EQ(shootThrough(BodyOf(prism)).size(), 3u);
    // The prism has to go, or it might split the second shot too.
    prism.Dead();
    std::vector<GuardShadowPhantomSnapshot> phantoms;
    ASSERT_TRUE(RunUntil([] { return Phantoms() == 1; }));
    GuardTowerRuntimeQuery::AppendActiveShadowPhantomSnapshots(&sentry, phantoms);
    Run(0.3);
    EXPECT_EQ(shootThrough(phantoms.at(0).Position), std::vector{135});
}

TEST_F(Guards, AThornNestHurtsWhoeverTouchesItsGuard) {
    TowerBase& sentry = Put("T_StdSentry", {0, 0});
    PutUnit(*this, "P_ThornNest", {1, 0});
    Fight({7, 0});
    CeaseFire(*this);
    // With shots stopped, only the touch is left to hurt an enemy.
    sentry.attackSolver->SetEnabled(false);
    Run(2);
    const EnemyBase &touching = game::PutDummy(*this, BodyOf(sentry)),
                    &apart = game::PutDummy(*this, BodyOf(sentry) + Vector2{0, 2});
    touching.AttackController()->AddAttackSuppression();
    EXPECT_TRUE(RunUntil([&] { return touching.GetHpRatio() < 1; }, 2));
    EXPECT_EQ(apart.GetHpRatio(), 1);
}

TEST_F(Guards, NeighboursWithTheTagCount) {
    TowerBase& shepherd = Put("T_CyberShepherd", {1, 1});
    const float range = shepherd.ReadPropertyValue(EUnitProperty::AttackRange);
    std::int32_t state = 0;
    ASSERT_TRUE(shepherd.GuardCombat()->TryGetGuardTagEffectState(&shepherd, 0, state));
    EXPECT_EQ(state, -1);
    Put("T_StdSentry", {0, 1});
    Put("T_StdSentry", {1, 2});
    Put("T_StdSentry", {0, 0});
    // Only the first two sentries share an edge with the shepherd. The one at {0, 0} touches it at
    // a corner and the pistol is no guard, so neither counts.
    Put("T_Pistol", {3, 1});
    shepherd.GuardCombat()->TryGetGuardTagEffectState(&shepherd, 0, state);
    EXPECT_EQ(state, 2);
    EXPECT_FLOAT_EQ(shepherd.ReadPropertyValue(EUnitProperty::AttackRange), range + 1);
}

TEST_F(Guards, GenesHoldThemRewardPatienceAndGivePhantomsToOtherGuns) {
    TowerBase &held = Put("T_StdSentry", {0, 0}), &patient = Put("T_StdSentry", {0, 3});
    // Read before any gene is placed. Both sentries are of one kind, so this is the plain attack
    // of each.
    const float attack = held.ReadPropertyValue(EUnitProperty::Atk);
    const Vector2 home = BodyOf(held);
    PutUnit(*this, "P_MechaNest", {1, 0});
    PutUnit(*this, "P_SuctionCup", {1, 3});
    Put("T_Pistol", {0, 6});
    GridUnit& maker = PutUnit(*this, "P_ShadowMaker", {1, 6});
    Fight();
    Run(2);
    EXPECT_LT(Distance(BodyOf(held), home), 0.01f);
    EXPECT_GT(held.ReadPropertyValue(EUnitProperty::Atk), attack);
    EXPECT_GT(patient.ReadPropertyValue(EUnitProperty::Atk), attack);
    // The patient one's bonus lasts only while she stays put; her move takes it away within three
    // steps.
    Find<PlayerController>().TeleportTo({3, 2});
    Step(3);
    EXPECT_FLOAT_EQ(patient.ReadPropertyValue(EUnitProperty::Atk), attack);

    ASSERT_TRUE(RunUntil([] { return Phantoms() == 1; }));
    // The pistol's phantom depends on the gene and must go soon after it.
    maker.Get<FieldItem>().Dead();
    EXPECT_TRUE(RunUntil([] { return Phantoms() == 0; }, 0.5));
}

TEST_F(Guards, AllTwelveFightTogether) {
    int place = 0;
    for (const char* id : {"T_StdSentry", "T_ShadowSentry", "T_ShadowHunter", "T_Commander",
                           "T_SentryOverlord", "T_CyberShepherd", "T_BlastMarshal", "T_FrostEffigy",
                           "T_BastionMarshal", "T_BloodboundSentry", "T_GroveWarden", "T_PrismMarshal"}) {
        // Two columns, 0 and 2, over rows 1 to 6: the sixth tower has place 5 and stands at {2,
        // 3}.
        Put(id, {place % 2 * 2, place / 2 + 1});
        ++place;
    }
    SavePicture("guards_at_home");
    Fight({3, -1});
    for (const float y : {-2.0f, 0.0f, 2.0f}) PutDummy({6.5f, y});
    PutEnemy(*this, "Sheep", {5, -3});
    Run(4.8);
    Find<PlayerController>().TeleportTo({3, -3});
    Run(0.6);
    SavePicture("guards");
    EXPECT_GE(Phantoms(), 4);
}

}  // namespace
}  // namespace game
