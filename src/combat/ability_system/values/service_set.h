#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/time/cancellation.h"
#include "engine/time/task.h"

#include <exception>
#include <memory>
#include <span>

namespace game {

enum class AbilityEndReason : std::int32_t;
struct GameplayCueRequest;
struct GameplayDamageCalculation;
struct GameplayDamageRequest;
struct GameplayDamageResult;
struct GameplayHealingResult;
struct GameplayMoveRequest2D;
struct GameplayProjectileHit;
struct GameplayProjectileSpawnRequest;
struct TargetQuery2DRequest;

// What a world asks of its host. Each service is an interface with a version for tests.

class IGameplayClock {
public:
    virtual ~IGameplayClock() = default;
    // Gameplay time in seconds.
    virtual double Time() const = 0;
    virtual engine::Task<void> DelayAsync(double seconds, engine::CancellationToken token) = 0;
};

class ITargetQuery2D {
public:
    virtual ~ITargetQuery2D() = default;
    // Fills `results` and tells how many it wrote.
    virtual std::int32_t Query(const TargetQuery2DRequest& request, std::span<EntityHandle> results) = 0;
    virtual engine::Task<EntityHandle> WaitTargetAsync(TargetQuery2DRequest request,
                                                       engine::CancellationToken token) = 0;
};

class IGameplayInputSource {
public:
    virtual ~IGameplayInputSource() = default;
    virtual engine::Task<void> WaitInputAsync(EntityHandle owner, GameplayInputId input,
                                              engine::CancellationToken token) = 0;
};

class IAnimationSignalSource {
public:
    virtual ~IAnimationSignalSource() = default;
    virtual engine::Task<void> WaitSignalAsync(EntityHandle owner, GameplayAnimationId animation,
                                               AnimationSignalId signal, engine::CancellationToken token) = 0;
};

class IMovementMotor2D {
public:
    virtual ~IMovementMotor2D() = default;
    virtual engine::Task<void> MoveToAsync(GameplayMoveRequest2D request,
                                           engine::CancellationToken token) = 0;
};

class IProjectileService {
public:
    virtual ~IProjectileService() = default;
    // The invalid handle when nothing was spawned.
    virtual ProjectileHandle Spawn(const GameplayProjectileSpawnRequest& request) = 0;
    // The next hit that did damage.
    virtual engine::Task<GameplayProjectileHit> WaitHitAsync(ProjectileHandle projectile,
                                                             engine::CancellationToken token) = 0;
    virtual engine::Task<void> WaitEndAsync(ProjectileHandle projectile, engine::CancellationToken token) = 0;
    // True when a live projectile was asked to end.
    virtual bool End(ProjectileHandle projectile) = 0;
};

// Shows and sounds. Whatever it throws is logged and never reaches the rules.
class IGameplayCueService {
public:
    virtual ~IGameplayCueService() = default;
    virtual void Execute(const GameplayCueRequest& request) = 0;
    // Begins a cue that stays; a negative answer means that it was not started.
    virtual std::int32_t Start(const GameplayCueRequest& request) = 0;
    virtual void Update(std::int32_t serviceHandle, const GameplayCueRequest& request) = 0;
    virtual void Stop(std::int32_t serviceHandle, const GameplayCueRequest& request) = 0;
};

class IGameplayCombatService {
public:
    virtual ~IGameplayCombatService() = default;
    virtual GameplayDamageCalculation CalculateDamage(const GameplayDamageRequest& request,
                                                      float preparedDamage) = 0;
    virtual GameplayDamageResult CommitDamage(const GameplayDamageRequest& request,
                                              const GameplayDamageCalculation& calculation) = 0;
    virtual void CancelDamage(const GameplayDamageCalculation& calculation) = 0;
    virtual GameplayHealingResult CommitHealing(EntityHandle source, EntityHandle target, float amount) = 0;
};

class IGameplayCombatResultSink {
public:
    virtual ~IGameplayCombatResultSink() = default;
    virtual void OnDamageCommitted(const GameplayDamageRequest& request,
                                   const GameplayDamageResult& result) = 0;
};

class IGameplayEntityLifecycleSink {
public:
    virtual ~IGameplayEntityLifecycleSink() = default;
    virtual void OnAbilitySystemDestroyed(EntityHandle entity) = 0;
};

// The object behind `entityLifecycle` may be one of these too.
class IGameplayEntityDeactivationSink {
public:
    virtual ~IGameplayEntityDeactivationSink() = default;
    virtual void OnAbilitySystemDeactivated(EntityHandle entity, AbilityEndReason reason) = 0;
};

class IGameplayGlobalAttributeSource {
public:
    virtual ~IGameplayGlobalAttributeSource() = default;
    virtual float GetCurrentValue(GameplayAttributeId attribute) = 0;
};

class IGameplaySystemLog {
public:
    virtual ~IGameplaySystemLog() = default;
    virtual void ReportAbilityException(EntityHandle owner, AbilityHandle ability,
                                        std::exception_ptr failure) = 0;
    virtual void ReportCueException(EntityHandle owner, const GameplayCueRequest& request,
                                    std::exception_ptr failure) = 0;
};

// Only the clock is required. The world reads the record when it needs a service, so the host may fill in
// others later, but for the clock (taken when the world is built) and the cues (taken by each new ability
// system). Without cues and log the world puts in its own.
struct GameplayServiceSet {
    std::shared_ptr<IGameplayClock> clock;
    std::shared_ptr<ITargetQuery2D> targets;
    std::shared_ptr<IGameplayInputSource> input;
    std::shared_ptr<IAnimationSignalSource> animation;
    std::shared_ptr<IMovementMotor2D> movement;
    std::shared_ptr<IProjectileService> projectiles;
    std::shared_ptr<IGameplayCueService> cues;
    std::shared_ptr<IGameplayCombatService> combat;
    std::shared_ptr<IGameplayCombatResultSink> combatResults;
    std::shared_ptr<IGameplayEntityLifecycleSink> entityLifecycle;
    std::shared_ptr<IGameplayGlobalAttributeSource> globalAttributes;
    std::shared_ptr<IGameplaySystemLog> log;
};

}  // namespace game
