#include "skills/services/reverse_movement_service.h"

#include "combat/statuses/status_session.h"
#include "engine/base/cleanup_batch.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_boss.h"
#include "field/enemies/movement/enemy_movement_controller.h"
#include "field/physics2d/light_body.h"

namespace game {
namespace {

constexpr float kShortestSeconds = 0.1f, kImmuneSeconds = 2;

// Of length 1, or zero when it is too short to tell a direction.
Vector2 DirectionOf(Vector2 vector) {
    return vector.SquaredLength() > 1e-4f ? vector.Normalized() : Vector2();
}

Vector2 AwayFrom(const SceneObject* from, const EnemyBase& enemy) {
    return from ? DirectionOf((enemy.Transform().Position() - from->Transform().Position()).XY()) : Vector2();
}

bool CanBeTurned(const EnemyBase* enemy) {
    if (!enemy || enemy->IsDead() || !enemy->Rb() || !enemy->MovementController() ||
        enemy->HasDebuffImmunity())
        return false;
    const auto* boss = dynamic_cast<const EnemyBoss*>(enemy);
    return !boss || !boss->IsImmuneToGameplayEffect("GE_GarlicReverseMove");
}

}  // namespace

void ReverseMovementService::Apply(EnemyBase* enemy, const SceneObject* source, float duration,
                                   float speedMultiplier, float maxSpeed, Vector2 fallback) {
    if (disposed || !session_.isActive() || !CanBeTurned(enemy)) return;
    const EntityHandle entity = session_.EnsureEntity(&enemy->Object());
    if (disposed || !entity.IsValid()) return;
    State& state = states[enemy->Object().InstanceId()];
    const bool isNew = state.Entity != entity;
    if (isNew) state = {.Enemy = enemy, .Entity = entity};
    if (state.Immune) return;
    state.Remaining = std::max({state.Remaining, duration, kShortestSeconds});
    if (const Vector2 given = DirectionOf(fallback); given != Vector2()) state.Fallback = given;

    Vector2 direction = AwayFrom(source, *enemy);
    if (direction == Vector2()) direction = state.Fallback;
    if (direction == Vector2()) direction = AwayFrom(enemy->BasementTower(), *enemy);
    // Later on its velocity is the backward one already.
    if (direction == Vector2() && isNew) direction = -DirectionOf(enemy->Rb()->LinearVelocity());
    if (direction == Vector2()) return;

    float speed =
        std::max(speedMultiplier, 0.0f) * std::max(enemy->ReadPropertyValue(EUnitProperty::MoveSpeed), 0.0f);
    if (maxSpeed > 0) speed = std::min(speed, maxSpeed);
    if (speed > 0) enemy->MovementController()->ApplyReverseMove(direction, speed, state.Remaining);
}

bool ReverseMovementService::IsCurrent(const State& state) const {
    return state.Enemy && session_.IsCurrent(&state.Enemy->Object(), state.Entity);
}

void ReverseMovementService::StopWalking(const State& state) const {
    if (!state.Immune && IsCurrent(state) && state.Enemy->MovementController())
        state.Enemy->MovementController()->CancelReverseMove();
}

void ReverseMovementService::Tick(float deltaTime) {
    ticking_.clear();
    for (const auto& [id, state] : states) ticking_.push_back(id);
    std::vector<std::exception_ptr> failures;
    for (const std::int32_t id : ticking_) {
        try {
            Step(id, deltaTime);
        } catch (...) {
            failures.push_back(std::current_exception());
        }
    }
    if (!failures.empty())
        throw Error(ErrorKind::Aggregate, "反向移动更新失败，其余目标已继续更新。", {}, failures);
}

void ReverseMovementService::Step(std::int32_t id, float deltaTime) {
    State* state = states.Find(id);
    if (!state) return;
    if (IsCurrent(*state)) {
        state->Remaining -= deltaTime;
        if (state->Remaining > 0) return;
        if (!state->Immune) {
            const State walking = *state;
            state->Immune = true;
            state->Remaining = kImmuneSeconds;
            return StopWalking(walking);
        }
    }
    states.Remove(id);
}

void ReverseMovementService::Clear(const SceneObject* owner) {
    const State* found = owner ? states.Find(owner->InstanceId()) : nullptr;
    if (!found) return;
    const State state = *found;
    states.Remove(owner->InstanceId());
    StopWalking(state);
}

void ReverseMovementService::Dispose() {
    disposed = true;
    CombatCleanupBatch batch;
    for (const auto& entry : std::exchange(states, {})) batch.Run([&] { StopWalking(entry.second); });
    batch.ThrowIfFailed();
}

}  // namespace game
