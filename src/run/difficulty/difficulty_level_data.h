#pragma once

#include "engine/registry/asset.h"
#include "run/difficulty/difficulty_enemy.h"

#include <string>
#include <vector>

namespace game {

// One thing that an older level record changes. The tiers of today don't use them.
class DifficultyEffect : public DataAsset {
public:
    virtual void Apply(IDifficultyEnemySource& enemies) = 0;
    virtual void Revert(IDifficultyEnemySource& enemies) = 0;
};

class ModifyEnemyStatsEffect : public DifficultyEffect {
public:
    float HealthMultiplier = 1.15f;
    float AttackMultiplier = 1.15f;

    void Apply(IDifficultyEnemySource& enemies) override;
    void Revert(IDifficultyEnemySource& enemies) override;

private:
    void ChangeEnemy(IDifficultyEnemy& enemy);
};

class DifficultyLevelData : public DataAsset {
public:
    std::int32_t Level = 0;
    std::string Description;
    std::vector<Ref<DifficultyEffect>> Effects;
};

}  // namespace game
