/*
 * Each wait of an ability becomes a call on the world's clock, one of its services or the event
 * wait source, and the resulting task passes through Track, which hands it to the diagnostics only
 * while they are enabled. Require turns away a service that isn't there and ValidateScope a scope
 * that is empty, ended or of another component; both throw before the wait or action begins. The
 * immediate actions go straight to the world, the projectile service or the owner's cues, and
 * aren't tracked.
 */
#include "combat/ability_system/abilities/ability_task_api.h"

#include "combat/ability_system/abilities/ability_execution_scope.h"
#include "combat/ability_system/abilities/event_wait_source.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/diagnostics/task_diagnostics.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

namespace game {
namespace {

// The reference is borrowed from the world's shared pointer, so callers look the service up anew
// in each call and keep nothing.
template <class Service>
Service& Require(const std::shared_ptr<Service>& service, const char* name) {
    if (!service) engine::ThrowInvalidOperation("当前 GAS World 未配置 " + std::string(name) + "。");
    return *service;
}

}  // namespace

void AbilityTaskApi::ValidateScope(const Scope& scope) const {
    // The null check has to stand first, as the other two read the scope. The owner is compared by
    // address: a scope of another component is refused even if both are in one world.
    if (!scope || !scope->IsActive() || scope->OwnerSystem() != &owner_)
        engine::ThrowInvalidOperation("Ability Task 必须绑定当前 Owner 的有效 ExecutionScope。");
}

template <class T>
engine::Task<T> AbilityTaskApi::Track(engine::Task<T> task, GameplayTaskKind kind, const Token& token) {
    GameplayTaskDiagnostics& diagnostics = owner_.World().TaskDiagnostics();
    // While diagnostics are off the task goes back as it came, and the search for its execution is
    // spared.
    if (!diagnostics.IsEnabled()) return task;
    // The execution is found through the token because only the event wait is given a scope. A
    // wait with some other token is therefore looked up by that token too.
    return diagnostics.Track(std::move(task), owner_.Owner(), owner_.FindExecutionForToken(token), kind,
                             owner_.World().Clock().Time());
}

engine::Task<void> AbilityTaskApi::WaitDelayAsync(double seconds, Token token) {
    // The token is copied into the clock's call, not moved, since Track still reads it.
    return Track(owner_.World().Clock().DelayAsync(seconds, token), GameplayTaskKind::Delay, token);
}

engine::Task<GameplayEvent> AbilityTaskApi::WaitGameplayEventAsync(const Scope& scope,
                                                                   GameplayEventType eventType,
                                                                   std::int32_t customEventId, Token token) {
    // Create reads the scope without a check of its own, so this must come before it. An ended
    // scope throws here even when the token is cancelled already.
    ValidateScope(scope);
    return Track(GameplayEventWaitSource::Create(owner_, scope, eventType, customEventId, token),
                 GameplayTaskKind::Event, token);
}

engine::Task<void> AbilityTaskApi::WaitInputAsync(GameplayInputId input, Token token) {
    auto& service = Require(owner_.World().Services().input, "IGameplayInputSource");
    return Track(service.WaitInputAsync(owner_.Owner(), input, token), GameplayTaskKind::Input, token);
}

engine::Task<EntityHandle> AbilityTaskApi::WaitTargetAsync(const TargetQuery2DRequest& request, Token token) {
    auto& service = Require(owner_.World().Services().targets, "ITargetQuery2D");
    // The owner isn't handed over here, unlike for input and animation: the request names its
    // source itself.
    return Track(service.WaitTargetAsync(request, token), GameplayTaskKind::Target, token);
}

engine::Task<void> AbilityTaskApi::WaitAnimationSignalAsync(GameplayAnimationId animation,
                                                            AnimationSignalId signal, Token token) {
    auto& service = Require(owner_.World().Services().animation, "IAnimationSignalSource");
    return Track(service.WaitSignalAsync(owner_.Owner(), animation, signal, token),
                 GameplayTaskKind::Animation, token);
}

engine::Task<GameplayProjectileHit> AbilityTaskApi::WaitProjectileHitAsync(ProjectileHandle projectile,
                                                                           Token token) {
    auto& service = Require(owner_.World().Services().projectiles, "IProjectileService");
    return Track(service.WaitHitAsync(projectile, token), GameplayTaskKind::ProjectileHit, token);
}

engine::Task<void> AbilityTaskApi::WaitProjectileEndAsync(ProjectileHandle projectile, Token token) {
    auto& service = Require(owner_.World().Services().projectiles, "IProjectileService");
    return Track(service.WaitEndAsync(projectile, token), GameplayTaskKind::ProjectileEnd, token);
}

engine::Task<void> AbilityTaskApi::MoveToAsync(const GameplayMoveRequest2D& request, Token token) {
    auto& service = Require(owner_.World().Services().movement, "IMovementMotor2D");
    return Track(service.MoveToAsync(request, token), GameplayTaskKind::Movement, token);
}

EffectApplyResult AbilityTaskApi::ApplyEffect(EntityHandle target, const GameplayEffectSpec& spec) {
    return owner_.World().ApplyEffect(target, spec);
}

ProjectileHandle AbilityTaskApi::SpawnProjectile(const GameplayProjectileSpawnRequest& request) {
    return Require(owner_.World().Services().projectiles, "IProjectileService").Spawn(request);
}

CueHandle AbilityTaskApi::PlayCue(const Scope& scope, const GameplayCueRequest& request, bool persistent) {
    // This way out comes before the scope is looked at, so a null scope will do. The empty handle
    // tells the caller that there is nothing to stop later.
    if (!persistent) {
        owner_.World().ExecuteCue(owner_.Owner(), request);
        return {};
    }
    // Checked before the start: a refusal afterwards would leave a cue running that no scope
    // tracks.
    ValidateScope(scope);
    const CueHandle cue = owner_.Cues().Start(request);
    scope->TrackCue(cue);
    return cue;
}

}  // namespace game
