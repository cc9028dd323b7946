#pragma once

#include "field/bullets/hit_rules.h"

namespace game {

// Runs a bullet's rules on one hit on an enemy, stage by stage. Within a stage they run in the order in which
// they were added. It lives for one call of the hit sink.
class StagedHitRules {
public:
    StagedHitRules(const CombatHostServices& services, GameplayBulletHitSink& sink, BulletRuntime& bullet,
                   EnemyBase& enemy, DamageInfo& damage);

    // For the rules that count what the enemy carried before this hit's own statuses.
    void NoteStacksBeforeHit();
    void ApplyPreCriticalHitRules() { RunStage(ProjectileHitRuleStage::PreCritical); }
    // All stages between the critical roll and the enemy's own modifiers. They end when the enemy dies.
    void ApplyPostCriticalHitRules();
    void ApplyAfterDamageRules() { RunStage(ProjectileHitRuleStage::AfterDamage); }

private:
    void RunStage(ProjectileHitRuleStage stage);

    BulletHitContext hit_;
    HitRuleRun run_;
};

}  // namespace game
