/*
 * Lets a level effect change enemies through an event: Apply subscribes to the source's
 * announcements, each announced enemy is then given the multipliers, and Revert unsubscribes.
 */
#include "run/difficulty/difficulty_level_data.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(DifficultyEffect);
REGISTER_TYPE(ModifyEnemyStatsEffect)
    .Base<DifficultyEffect>()
    .Field("HealthMultiplier", &ModifyEnemyStatsEffect::HealthMultiplier)
    .Field("AttackMultiplier", &ModifyEnemyStatsEffect::AttackMultiplier);
REGISTER_TYPE(DifficultyLevelData)
    .Field("Level", &DifficultyLevelData::Level)
    .Field("Description", &DifficultyLevelData::Description)
    .Field("Effects", &DifficultyLevelData::Effects);

void ModifyEnemyStatsEffect::Apply(IDifficultyEnemySource& enemies) {
    enemies.OnEnemyLoaded().Add(this, &ModifyEnemyStatsEffect::ChangeEnemy);
}

// Has to name the same object and method as Apply. It only stops further announcements; enemies
// already changed aren't touched here.
void ModifyEnemyStatsEffect::Revert(IDifficultyEnemySource& enemies) {
    enemies.OnEnemyLoaded().Remove(this, &ModifyEnemyStatsEffect::ChangeEnemy);
}

void ModifyEnemyStatsEffect::ChangeEnemy(IDifficultyEnemy& enemy) {
    // The asset's name in the rule id keeps effects from differently named assets apart.
    enemy.ApplySpawnDifficultyStats("Difficulty.EnemyStats." + AssetName(), HealthMultiplier,
                                    AttackMultiplier);
}

}  // namespace game
