#pragma once

#include <cstdint>

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace game {

class BulletRuntime;
class BulletWorld;
struct ProjectileHitRuleSpec;

// The further acid pools of a hit, which appear one after the other.
class GeneAcidPoolRuntimeService {
public:
    // UNBUILT: must queue so many pools, and spawn them from the genes' tick.
    void Enqueue(BulletRuntime&, BulletWorld&, const ProjectileHitRuleSpec&, Vector3 /*position*/,
                 float /*scale*/, float /*interval*/, std::int32_t /*remainingCount*/) {}
    // UNBUILT: must spawn the pools whose time has come.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: both must drop the queue.
    void Clear() {}
    void Dispose() {}
};

}  // namespace game
