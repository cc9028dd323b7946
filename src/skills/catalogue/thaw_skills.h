#pragma once

#include "skills/catalogue/skill_kit.h"

namespace game {

class WaterPuddleService;

// Enemies that die frozen may leave a puddle.
class Skill_Funnel : public StandingSkill {
public:
    explicit Skill_Funnel(SkillDataSO& data);
    void Cleanup() override;
    bool TrySpawnMeltwaterPuddle(Vector3 position, WaterPuddleService* puddles) {
        return SpawnPuddle(position, 1, puddles);
    }

private:
    void OnEnemyDead(EnemyBase* enemy, const std::string& sourceId);
    bool SpawnPuddle(Vector3 position, float scale, WaterPuddleService* puddles);
};

// Enemies that thaw lose a share of their health. Bosses don't.
class Skill_SnowSalt : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void LogicUpdate() override;
    // False when nothing was dealt.
    bool ApplyThawDamage(EnemyBase* enemy, float multiplier);

private:
    OrderedSet<EntityHandle> frozenEnemies;
};

}  // namespace game
