#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/prelude.h"
#include "engine/base/vector.h"

namespace game {

class BulletRuntime;
class BulletWorld;
struct ProjectileHitRuleSpec;

// The further acid pools of a hit, which appear one after the other on the spot of the first.
class GeneAcidPoolRuntimeService {
public:
    static constexpr float SpawnInterval = 0.12f;

    // `interval` is the time between two bites of each pool.
    void Enqueue(BulletRuntime& bullet, BulletWorld& world, const ProjectileHitRuleSpec& rule,
                 Vector3 position, float scale, float interval, std::int32_t remainingCount);
    // A series that fails is dropped; the failures are thrown when all others have had their turn.
    void Tick(float deltaSeconds);
    void Clear();
    void Dispose();
    std::int32_t PendingCount() const { return static_cast<std::int32_t>(pendingPools_.size()); }

private:
    struct PendingPool;

    std::vector<std::shared_ptr<PendingPool>> pendingPools_, ticked_;
    bool disposed_ = false;
};

}  // namespace game
