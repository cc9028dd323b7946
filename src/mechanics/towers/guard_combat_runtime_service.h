#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

class TowerBase;
struct GuardTowerConfiguration;

// Runs the guard towers during combat.
class GuardCombatRuntimeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit GuardCombatRuntimeService(Dependencies&&...) {}

    // UNBUILT: must bind a tower of the guard family.
    bool TryRegisterGuardTower(TowerBase*, const GuardTowerConfiguration&) { return {}; }
    // UNBUILT: must unbind the tower.
    void RemoveGuardTower(std::int32_t /*objectId*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must refresh a guard tower's tag effect from its links.
    void RefreshGuardTag(TowerBase*) {}
};

}  // namespace game
