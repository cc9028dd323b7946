#pragma once

#include "core/prelude.h"

#include <vector>

namespace game {

class TowerBase;
struct ProjectileHitRuleSpec;

// The bond that lets some towers execute frozen enemies.
class SkillBond_ThawVerdict {
public:
    // UNBUILT: for a tower that the bond lists, adds an ExecuteOnFrozenByChance rule with its chance.
    static void AppendNewHitRules(TowerBase* /*sourceTower*/, std::vector<ProjectileHitRuleSpec>&) {}
};

}  // namespace game
