#pragma once

#include "field/bullets/bullet_runtime.h"

namespace game {

class CombatHostServices;
class EnemyBase;
class GameplayBulletHitSink;

// Runs a bullet's rules on one hit on an enemy, stage by stage. Within a stage they run in the order in which
// they were added. It lives for one call of the hit sink.
class StagedHitRules {
public:
    StagedHitRules(const CombatHostServices& services, GameplayBulletHitSink& sink, BulletRuntime& bullet,
                   EnemyBase& enemy, DamageInfo& hit)
        : services_(services), sink_(sink), bullet_(bullet), enemy_(enemy), hit_(hit) {}

    // For the rules that count what the enemy carried before this hit's own statuses.
    void NoteStacksBeforeHit();
    void ApplyPreCriticalHitRules();
    // All stages between the critical roll and the enemy's own modifiers. They end when the enemy dies.
    void ApplyPostCriticalHitRules();
    void ApplyAfterDamageRules();

private:
    using Rule = ProjectileHitRuleSpec;
    using Step = void (StagedHitRules::*)(const Rule&);

    // False when the enemy has died.
    bool RunWhileAlive(ProjectileHitRuleStage stage, Step step);
    void ApplyPostCriticalRule(const Rule& rule);
    void ApplyCriticalReward(const Rule& rule);
    void ApplyFrozenBonus(const Rule& rule);
    void ApplyDynamicStatusRule(const Rule& rule);
    void ApplyWoundRule(const Rule& rule);
    void ApplyBlightedManaRule(const Rule& rule);
    void ApplyFinalDamageRule(const Rule& rule);
    void ApplyLifeStealRules();

    void AddPercent(float percent);
    void AddWoundBonus(std::int32_t bonus);
    void TryExecute(float chancePercent, std::string_view bossImmunity);
    void TryLuckyBallExecute(float chancePercent);
    void Execute();
    std::int32_t PoisonStacks() const;
    std::int32_t WoundStacks() const;

    DamageInfo& RentSecondaryDamage(const Rule& rule, std::int32_t damage);
    void DealPoisonRemainingDamage(const Rule& rule);
    void DealFieldSeedFruitDamage(const Rule& rule);
    void DealCurrentHealthPercentDamage(const Rule& rule);
    void DealSpikeSnapshotDamage(const Rule& rule);

    const CombatHostServices& services_;
    GameplayBulletHitSink& sink_;
    BulletRuntime& bullet_;
    EnemyBase& enemy_;
    DamageInfo& hit_;
    bool hasStolenLife_ = false;
};

}  // namespace game
