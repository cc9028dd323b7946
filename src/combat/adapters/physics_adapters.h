#pragma once

#include "combat/ability_system/abilities/task_requests.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/values/system_options.h"
#include "field/physics2d/light_physics_queries.h"

namespace game {

class GameplayEntityMap;

// Finds entities by their colliders. Sectors and rays judge by a collider's centre, not by its shape. Each
// entity is found once, in the order of the physics grids; the one who asks never is.
class LightPhysicsTargetQuery2D final : public ITargetQuery2D {
public:
    LightPhysicsTargetQuery2D(LightPhysicsQueries& queries, const GameplayEntityMap& entityMap,
                              float defaultWaitPollingInterval);
    LightPhysicsTargetQuery2D(LightPhysicsQueries& queries, const GameplayEntityMap& entityMap,
                              const GameplaySystemOptions& options)
        : LightPhysicsTargetQuery2D(queries, entityMap, options.targetWaitPollingIntervalSeconds) {}

    std::int32_t Query(const TargetQuery2DRequest& request, std::span<EntityHandle> results) override;
    // Asks at once, then again and again in game time.
    Task<EntityHandle> WaitTargetAsync(TargetQuery2DRequest request, CancellationToken token) override;

private:
    void Overlap(const TargetQuery2DRequest& request);

    LightPhysicsQueries& queries_;
    const GameplayEntityMap& entityMap_;
    LightPhysicsQueries::Results queryResults_;
    float defaultWaitPollingInterval_;
};

// Carries an entity's body in a straight line, through whatever lies between.
class LightBodyMovementMotor2D final : public IMovementMotor2D {
public:
    explicit LightBodyMovementMotor2D(const GameplayEntityMap& entityMap) : entityMap_(entityMap) {}

    Task<> MoveToAsync(GameplayMoveRequest2D request, CancellationToken token) override;

private:
    const GameplayEntityMap& entityMap_;
};

}  // namespace game
