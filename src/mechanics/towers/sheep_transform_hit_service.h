#pragma once

#include "core/prelude.h"

namespace game {

struct ProjectileHitRuleSpec;
class EnemyBase;
class TowerBase;

// UNBUILT: must roll the chance and make the request.
// Turns the hit of a sheep weapon into a request for a transform.
class SheepTransformHitService {
public:
    // UNBUILT: must roll the chance and ask for a sheep.
    void ApplySheep(EnemyBase*, TowerBase*, float /*chance*/) {}
    // UNBUILT: must ask for a bomb sheep with the values of the rule.
    void ApplyBombSheep(EnemyBase*, const ProjectileHitRuleSpec&) {}
};

}  // namespace game
