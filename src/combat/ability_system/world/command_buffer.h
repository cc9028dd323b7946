#pragma once

#include "combat/ability_system/cues/cue_request.h"
#include "combat/ability_system/damage/damage_records.h"
#include "combat/ability_system/definitions/effect_application.h"
#include "combat/ability_system/definitions/effect_types.h"
#include "combat/ability_system/definitions/projectile_requests.h"
#include "combat/ability_system/events/gameplay_event.h"
#include "combat/ability_system/world/state_command.h"

#include <memory>
#include <variant>
#include <vector>

namespace game {

// What waits in a world's queue: one record for each kind.
namespace commands {

struct ApplyEffect {
    EntityHandle target;
    GameplayEffectSpec spec;
};
struct ApplyEffectApplication {
    std::shared_ptr<GameplayEffectApplication> application;
    GameplayEffectSpec spec;
};
struct ResolveAndApplyEffect {
    EntityHandle target;
    GameplayEffectSpec spec;
    GameplayEffectSpecResolveContext context;
    // Must live until the queue is worked through, which is before the outermost operation returns.
    IGameplayEffectSpecResolver* resolver = nullptr;
};
struct RemoveEffect {
    EntityHandle target;
    EffectHandle effect;
    GameplayEffectRemovalReason reason{};
};
struct SetEffectStackCount {
    EntityHandle target;
    EffectHandle effect;
    std::int32_t count = 0;
    GameplayEffectRemovalReason reasonWhenZero{};
};
struct SetEffectMagnitude {
    EntityHandle target;
    EffectHandle effect;
    float magnitude = 0;
};
struct SetEffectApplicationMagnitude {
    std::shared_ptr<GameplayEffectApplication> application;
    float magnitude = 0;
};
struct Damage {
    GameplayDamageRequest request;
};
struct Healing {
    EntityHandle source;
    EntityHandle target;
    float amount = 0;
};
struct Event {
    EntityHandle target;
    GameplayEvent event;
};
struct Cue {
    EntityHandle target;
    GameplayCueRequest request;
};
struct SpawnProjectile {
    GameplayProjectileSpawnRequest request;
    // Holds the request's hit effects while it waits; goes back to the buffer's pool.
    std::vector<GameplayEffectSpec> hitEffects;
};
struct ReevaluateEffects {
    EntityHandle target;
};
struct MarkOwnerDead {
    EntityHandle target;
};
struct DisableOwner {
    EntityHandle target;
};
struct DestroyAbilitySystem {
    EntityHandle target;
};
struct CommitState {
    GameplayStateCommandPtr command;
};

}  // namespace commands

using GameplayCommand =
    std::variant<std::monostate, commands::ApplyEffect, commands::ApplyEffectApplication,
                 commands::ResolveAndApplyEffect, commands::RemoveEffect, commands::SetEffectStackCount,
                 commands::SetEffectMagnitude, commands::SetEffectApplicationMagnitude, commands::Damage,
                 commands::Healing, commands::Event, commands::Cue, commands::SpawnProjectile,
                 commands::ReevaluateEffects, commands::MarkOwnerDead, commands::DisableOwner,
                 commands::DestroyAbilitySystem, commands::CommitState>;

// First in, first out, in a ring that only grows.
class GameplayCommandBuffer {
public:
    explicit GameplayCommandBuffer(std::int32_t initialCapacity);

    std::int32_t Count() const { return count_; }
    std::int32_t Capacity() const { return static_cast<std::int32_t>(commands_.size()); }
    void Enqueue(GameplayCommand command);
    // Copies the request's hit effects, which belong to the caller.
    void EnqueueProjectile(const GameplayProjectileSpawnRequest& request);
    bool TryDequeue(GameplayCommand& command);
    // What a command holds is given back once, when it has run, failed or been dropped.
    void ReleaseOwnedResources(GameplayCommand& command) noexcept;
    void Clear() noexcept;

private:
    void Grow();

    std::vector<GameplayCommand> commands_;
    std::int32_t readIndex_ = 0;
    std::int32_t count_ = 0;
    std::vector<std::vector<GameplayEffectSpec>> spareHitEffects_;
};

}  // namespace game
