#pragma once

#include "skills/bonds/skill_bond_runtime_service.h"

#include <vector>

namespace game {

class TowerBase;
struct ProjectileHitRuleSpec;

// The weapons that the princess touches may execute frozen enemies.
class SkillBond_ThawVerdict final : public SkillBondRuntime {
public:
    // For each shot, while it is built.
    static void AppendNewHitRules(TowerBase* sourceTower, std::vector<ProjectileHitRuleSpec>& rules);

    using SkillBondRuntime::SkillBondRuntime;
    void LogicUpdate() override;
    void Cleanup() override;
};

}  // namespace game
