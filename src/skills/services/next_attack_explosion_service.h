#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"

#include <functional>
#include <memory>

namespace engine {
class SceneObject;
}

namespace game {

class TowerBase;
struct StatusSession;

// Arms towers so that the shots of their next attack explode.
class NextAttackExplosionService {
public:
    explicit NextAttackExplosionService(const StatusSession& session) : session_(session) {}
    void Dispose();

    // Returns what disarms the tower early, or nothing when it was not armed. `released` runs exactly once,
    // however the arming ends.
    std::function<void()> Arm(TowerBase* tower, float radius, float damagePercent,
                              std::function<void()> released = {});
    bool TryGet(const TowerBase* tower, float& radius, float& damagePercent) const;
    void Release(const SceneObject* owner);

private:
    struct Registration;
    void Remove(std::shared_ptr<Registration> registration);

    const StatusSession& session_;
    // By the instance id of the tower's object.
    OrderedMap<std::int32_t, std::shared_ptr<Registration>> registrations;
    bool disposed = false;
};

}  // namespace game
