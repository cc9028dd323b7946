#pragma once

#include "field/enemies/attacks/enemy_attack_strategy.h"

namespace engine {
class Sprite;
}

namespace game {

// Strikes the nearest target. Its cool-down runs only while a target is in reach. A wolf bites a sheep first.
class MeleeAttackStrategy : public EnemyAttackStrategy {
public:
    EnemyAttackType AttackType() const override { return EnemyAttackType::Melee; }
    bool CanAttackBlockingObstacles() const override { return true; }

protected:
    void HandleAttackLogic() override;

private:
    void LaunchAttack(SceneObject& target);
    // The sheep that this wolf has reached, or null.
    EnemyBase* TryGetSheepToBite() const;
    void Bite(EnemyBase& sheep);
};

// Shoots one bullet, or a fan of them round the target.
class RangedAttackStrategy : public EnemyAttackStrategy {
public:
    EnemyAttackType AttackType() const override { return EnemyAttackType::Ranged; }
    bool CanAttackBlockingObstacles() const override { return true; }
    // The target of its last search, while that one is still in reach.
    SceneObject* TryGetCurrentTarget() const;
    SceneObject* TryGetAimTarget() override { return TryGetCurrentTarget(); }

protected:
    struct ShotExtras {
        Sprite* sprite = nullptr;
        float disableDuration = 0;
    };

    void HandleAttackLogic() override;
    // A shot that is held back is tried again in the next tick.
    virtual bool CanLaunchAttack() { return true; }
    // Asked once for each shot that is fired.
    virtual ShotExtras TakeShotExtras() { return {}; }

private:
    void LaunchAttack(SceneObject& target);
};

// Shoots like an archer, and now and then, after its weapon has glowed, a bullet that switches a tower off.
class DisableProjectileAttackStrategy : public RangedAttackStrategy {
public:
    static constexpr float EmpoweredAttackWindupAfterGlowDuration = 0.5f;

    EnemyAttackType AttackType() const override { return EnemyAttackType::DisableProjectile; }
    bool IsEmpoweredReady() const;
    void UpdatePassiveState() override { empoweredTimer_ += kStep; }
    void ResetRuntimeState() override;
    void ResetLifecycleState() override;

protected:
    bool CanLaunchAttack() override;
    ShotExtras TakeShotExtras() override;

private:
    // Seconds since the last empowered shot, and seconds of full glow.
    float empoweredTimer_ = 0;
    float empoweredAttackWindupTimer_ = 0;
};

// Lights its fuse near a target, then blows itself up. Once the countdown runs, only death or a suppression
// stops it.
class SuicideAttackStrategy : public EnemyAttackStrategy {
public:
    static constexpr float ObstacleDamageMultiplier = 5;

    EnemyAttackType AttackType() const override { return EnemyAttackType::Suicide; }
    bool CanAttackBlockingObstacles() const override { return true; }
    bool IsExploding() const { return isExploding_; }
    float ExplodeCountdown() const { return explodeCountdown_; }
    float ExplodeDuration() const { return explodeDuration_; }
    void ResetRuntimeState() override;

protected:
    void HandleAttackLogic() override;
    float GetDetectorRange() const override;

private:
    void ExplodeNow();
    void CollectExplosionTargets(TargetList& targets) const;

    bool isExploding_ = false;
    float explodeCountdown_ = 0;
    float explodeDuration_ = 0;
};

}  // namespace game
