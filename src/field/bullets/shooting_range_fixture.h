/*
 * Runs a fight with one tower whose own attack solver is switched off, so a test decides when each
 * shot is fired and what it carries. Shoot fills in what the test left blank and sends the bullet
 * through the game's normal spawn utility; ShootWith adds one extra hit rule on the way. The
 * waiting helpers then step the game until the shot has struck or no bullet is left. SetUp has to
 * come first, since shots and statuses name the tower it stores.
 */
#pragma once

#include "combat/session/combat_host_services.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"
#include "seeds/seed_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_mechanisms.h"
#include "testing/play_units.h"

namespace game {

// For tests: a fight in which one tower shoots along a lane, and only when it is told to.
class ShootingRange : public MechanismFixture {
protected:
    // Lost subtracts from kHealth, so it is right only for enemies that Dummy has filled to it.
    static constexpr std::int32_t kHealth = 1000, kDamage = 100;
    // Clear of the dragon and of the tower.
    static constexpr Vector2 kMuzzle{-1, 3}, kMark{0, 3};

    void SetUp() override {
        MechanismFixture::SetUp();
        tower = &Tower({"T_TestGun"});
        Fight();
        tower->attackSolver->SetEnabled(false);
    }

    // DummyNear takes an offset from the tower, so the tower's position is taken off the wanted
    // place on the field.
    EnemyBase& Dummy(Vector2 offsetFromMark = {}) {
        EnemyBase& enemy = DummyNear(*tower, kMark + offsetFromMark - tower->Transform().Position().XY());
        enemy.FillHpTo(kHealth);
        return enemy;
    }
    // A dead enemy counts as having lost exactly kHealth, so damage beyond that doesn't show.
    static std::int32_t Lost(const EnemyBase& enemy) {
        return enemy.IsDead() ? kHealth : kHealth - enemy.Hp();
    }
    static std::int32_t PoisonOf(const EnemyBase& enemy) {
        return Services().PoisonRuntime()->GetPoisonStack(&enemy);
    }
    static std::int32_t WoundsOf(const EnemyBase& enemy) {
        return Services().Wounds()->GetWoundStack(&enemy);
    }
    static std::int32_t Seeds() { return SeedManager::Instance()->SeedCount(); }
    static BulletWorld& AllBullets() { return *BulletWorldDriver::Instance()->Bullets(); }

    void Poison(EnemyBase& enemy, std::int32_t stacks) const {
        Services().PoisonRuntime()->TryApplyPoison(&enemy, tower, &tower->Object(), stacks);
    }
    void Wound(EnemyBase& enemy, std::int32_t stacks) const {
        bool isApplied = false;
        Services().Wounds()->TryApplyWound(&enemy, tower, &tower->Object(), stacks, isApplied);
    }

    // From the muzzle to the right, unless the options say otherwise.
    BulletRuntime& Shoot(BulletInfo info = {}, BulletRuntimeSpawnOptions options = {}) const {
        // Zero and none mean "not set" here: a test can't ask for a shot of no damage, since 0
        // becomes 100.
        if (info.standPoint == UnitStandPoint::none) info.standPoint = UnitStandPoint::Gun;
        if (info.damage == 0) info.damage = kDamage;
        if (info.speed == 0) info.speed = 20;
        if (!options.BulletObjectTemplate)
            options.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Bullet").Get();
        // A spawn position at the origin also counts as not set and moves to the muzzle.
        if (IsNearZero(options.SpawnPosition)) options.SpawnPosition = kMuzzle;
        if (IsNearZero(options.Direction)) options.Direction = {1, 0};
        // These overwrite whatever the caller put into the options.
        options.BulletInfo = &info;
        options.SourceTower = tower;
        if (!BulletRuntimeSpawnUtility::Spawn(options)) ThrowInvalidOperation("the shot was declined");
        // Relies on a new bullet standing last in the active list.
        return *AllBullets().ActiveBullets().back();
    }
    BulletRuntime& ShootWith(ProjectileHitRuleSpec rule, BulletInfo info = {}) const {
        rule.SourceTower = tower;
        rule.Source.entity = tower->CombatEntity();
        return Shoot(std::move(info), {.HasExtraHitRule = true, .ExtraHitRule = rule});
    }
    void WaitForHit(BulletRuntime& shot) {
        // The handle is asked before the shot is read, because the bullet may be gone by then. A
        // shot that ends without a hit also ends the wait.
        const BulletHandle handle = &shot;
        EXPECT_TRUE(RunUntil([&] { return !handle || shot.Combat.PenetrationUsed > 0; }));
    }
    void WaitForQuiet() {
        EXPECT_TRUE(RunUntil([] { return AllBullets().ActiveCount() == 0; }, 20));
    }

    // The tower stays, with all its health and no armor.
    void ClearRange() {
        for (EnemyBase* enemy : EnemiesOnField()) enemy->Recycle();
        // Loops over a copy of the list, so that ending a bullet can't disturb the loop.
        for (BulletRuntime* bullet : std::vector(AllBullets().ActiveBullets()))
            AllBullets().RequestEnd(bullet);
        SeedManager::Instance()->ClearAll();
        tower->ClearAllArmor();
        tower->SetHp(tower->MaxHp());
        WaitForQuiet();
    }

    TowerBase* tower = nullptr;
};

}  // namespace game
