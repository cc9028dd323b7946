#pragma once

#include "field/entities/tower_base.h"

namespace game {

// Moves one guard: with the princess in combat, and home after it.
class GuardFormationService {
public:
    // UNBUILT: these must count the holds that keep the guard at home in combat.
    void AddCombatFollowSuppression(bool /*animateReturnHome*/) {}
    void RemoveCombatFollowSuppression() {}
    bool IsCombatFollowSuppressed() const { return false; }
};

struct GuardTowerRuntimeQuery {
    // UNBUILT: must give the place of a guard's body while it is away from its tiles.
    static Vector2 GetTowerPosition(const TowerBase* tower) { return tower->Transform().Position().XY(); }
};

}  // namespace game
