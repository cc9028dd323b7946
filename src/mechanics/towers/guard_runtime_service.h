#pragma once

#include "mechanics/towers/guard_commander_mark_service.h"
#include "mechanics/towers/guard_formation_registry.h"
#include "mechanics/towers/guard_laser_network_service.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "mechanics/towers/guard_projectile_runtime_effect.h"

namespace game {

class GuardRuntimeBinding;

// What all guard towers of a session share. The rules reach it through GuardCombatRuntimeService.
class GuardRuntimeService {
public:
    // Both by the instance id of the tower's object. A configuration outlives its binding.
    OrderedMap<std::int32_t, std::shared_ptr<GuardRuntimeConfiguration>> Configurations;
    OrderedMap<std::int32_t, std::shared_ptr<GuardRuntimeBinding>> Bindings;

    GuardFormationRegistry* Formations() { return &formations_; }
    GuardPhantomRegistry* Phantoms() { return &phantoms_; }
    GuardCommanderMarkService* CommanderMarks() { return &commanderMarks_; }
    GuardLaserLineResource& LaserLines() { return laserLines_; }
    GuardProjectileRuntimeState& ProjectileState() { return projectileState_; }
    std::int32_t CountAllActivePhantoms() const { return phantoms_.CountAllActivePhantoms(); }

    void Initialize();
    // Both dispose the binding.
    void RemoveBinding(std::int32_t objectId);
    void Remove(std::int32_t objectId);
    void Clear();
    bool IsDisposed() const { return disposed_; }
    void Dispose();

private:
    GuardFormationRegistry formations_;
    GuardPhantomRegistry phantoms_;
    GuardLaserLineResource laserLines_;
    GuardCommanderMarkService commanderMarks_;
    GuardProjectileRuntimeState projectileState_;
    bool disposed_ = false;
};

}  // namespace game
