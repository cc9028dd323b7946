#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
struct StatusSession;

// Makes single enemies walk backwards for a while. Afterwards each is immune to it for a moment.
class ReverseMovementService {
public:
    explicit ReverseMovementService(const StatusSession& session) : session_(session) {}
    void Dispose();

    // Away from the source, or else along `fallback`. A second call never shortens the first, nor adds to it.
    // A `maxSpeed` of 0 is no limit.
    void Apply(EnemyBase* enemy, const SceneObject* source, float duration, float speedMultiplier,
               float maxSpeed, Vector2 fallback);
    // Ends it without the immunity.
    void Clear(const SceneObject* owner);
    void Tick(float deltaTime);

private:
    struct State {
        Ref<EnemyBase> Enemy;
        EntityHandle Entity;
        // Seconds of the movement, and then of the immunity.
        float Remaining = 0;
        bool Immune = false;
        Vector2 Fallback;
    };

    bool IsCurrent(const State& state) const;
    void StopWalking(const State& state) const;
    void Step(std::int32_t id, float deltaTime);

    const StatusSession& session_;
    // By the instance id of the enemy's object.
    OrderedMap<std::int32_t, State> states;
    std::vector<std::int32_t> ticking_;
    bool disposed = false;
};

}  // namespace game
