#pragma once

#include "engine/base/event.h"
#include "mechanics/towers/guard_tower_runtime_query.h"

#include <memory>

namespace engine {
class SceneObject;
}

namespace game {

class GuardPhantomService;

// All phantom spawners of a session. Those of dead towers stay until they are disposed, but no query finds
// them.
class GuardPhantomRegistry {
public:
    using Spawners = std::vector<std::shared_ptr<GuardPhantomService>>;

    Event<GuardPhantomService*, TowerBase*> ServiceAdded, ServiceRemoved;
    // With the phantom's id, and its object or the seconds that it has lived. Expiries are told only in
    // combat.
    Event<GuardPhantomService*, TowerBase*, std::int32_t, SceneObject*> PhantomCreated;
    Event<GuardPhantomService*, TowerBase*, std::int32_t, float> PhantomExpired;

    bool Register(GuardPhantomService& service);
    void Unregister(GuardPhantomService& service);
    void AppendServices(const TowerBase* tower, Spawners& results) const;
    void AppendAllServices(Spawners& results) const;
    void AppendSnapshots(const TowerBase* tower, std::vector<GuardShadowPhantomSnapshot>& results) const;
    std::int32_t CountAllActivePhantoms() const;

    bool IsDisposed() const { return disposed_; }
    void Dispose();

private:
    Spawners activeSpawners_;
    bool disposed_ = false;
};

}  // namespace game
