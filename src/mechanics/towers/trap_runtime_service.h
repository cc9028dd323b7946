#pragma once

#include <vector>
#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

#include <cstdint>

namespace game {

enum class EItemTag : std::int32_t;
struct TowerTagConfiguration;
class TowerBase;
struct TrapTowerConfiguration;

// Mines and spikes: towers that act when an enemy steps on them.
class TrapRuntimeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit TrapRuntimeService(Dependencies&&...) {}

    // UNBUILT: must arm the tower, and say whether it is a trap.
    bool Register(TowerBase*, const TrapTowerConfiguration&) { return {}; }
    // UNBUILT: must take the trap away.
    void Remove(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: must spring and re-arm the traps.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must spring the mines that go off with their death.
    void NotifyTowerDying(TowerBase*) {}
    // UNBUILT: these two must switch the entity's part on and off.
    void Activate(EntityHandle) {}
    void Deactivate(EntityHandle) {}
    // UNBUILT: these two must answer true for a tower whose tag effect is this service's.
    bool ConfigureTag(TowerBase*, const TowerTagConfiguration&, std::vector<EItemTag>& /*affectedTags*/) {
        return false;
    }
    bool TryGetTagEffectState(const TowerBase*, std::int32_t /*applyIndex*/, std::int32_t& /*state*/) const {
        return false;
    }
};

}  // namespace game
