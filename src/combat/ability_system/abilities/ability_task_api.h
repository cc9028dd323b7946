#pragma once

#include "combat/ability_system/abilities/task_requests.h"
#include "combat/ability_system/definitions/effect_types.h"
#include "combat/ability_system/definitions/projectile_requests.h"
#include "combat/ability_system/events/gameplay_event.h"
#include "engine/time/cancellation.h"
#include "engine/time/task.h"

#include <memory>

namespace game {

class AbilityExecutionScope;
class AbilitySystemComponent;
enum class GameplayTaskKind : std::int32_t;
struct GameplayCueRequest;

// All that a running ability can wait for, and the three things it does at once. Hand in the execution's
// token: then the end of the execution ends the wait.
//
//     const GameplayEvent hit = co_await context.Tasks().WaitGameplayEventAsync(
//         context.executionScope, GameplayEventType::DamageCommitted, 0, token);
//
// A missing service or a scope of somebody else is refused at the call, not by a failed task.
class AbilityTaskApi {
public:
    using Token = engine::CancellationToken;
    using Scope = std::shared_ptr<AbilityExecutionScope>;

    explicit AbilityTaskApi(AbilitySystemComponent& owner) : owner_(owner) {}
    AbilityTaskApi(const AbilityTaskApi&) = delete;
    AbilityTaskApi& operator=(const AbilityTaskApi&) = delete;

    engine::Task<void> WaitDelayAsync(double seconds, Token token);
    // The next such event on the owner, as the listeners before this one left it. For Custom events, id 0
    // takes any.
    engine::Task<GameplayEvent> WaitGameplayEventAsync(const Scope& scope, GameplayEventType eventType,
                                                       std::int32_t customEventId, Token token);
    engine::Task<void> WaitInputAsync(GameplayInputId input, Token token);
    engine::Task<EntityHandle> WaitTargetAsync(const TargetQuery2DRequest& request, Token token);
    engine::Task<void> WaitAnimationSignalAsync(GameplayAnimationId animation, AnimationSignalId signal,
                                                Token token);
    engine::Task<GameplayProjectileHit> WaitProjectileHitAsync(ProjectileHandle projectile, Token token);
    engine::Task<void> WaitProjectileEndAsync(ProjectileHandle projectile, Token token);
    engine::Task<void> MoveToAsync(const GameplayMoveRequest2D& request, Token token);

    EffectApplyResult ApplyEffect(EntityHandle target, const GameplayEffectSpec& spec);
    ProjectileHandle SpawnProjectile(const GameplayProjectileSpawnRequest& request);
    // A persistent cue ends with the execution; any other needs no scope and has no handle.
    CueHandle PlayCue(const Scope& scope, const GameplayCueRequest& request, bool persistent);

private:
    void ValidateScope(const Scope& scope) const;
    template <class T>
    engine::Task<T> Track(engine::Task<T> task, GameplayTaskKind kind, const Token& token);

    AbilitySystemComponent& owner_;
};

}  // namespace game
