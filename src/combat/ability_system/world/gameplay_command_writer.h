#pragma once

#include "combat/ability_system/values/handles.h"

namespace game {

class GameplayAbilitySystemWorld;
enum class GameplayEffectRemovalReason : std::int32_t;
struct GameplayCueRequest;
struct GameplayDamageRequest;
struct GameplayEffectSpec;
struct GameplayEvent;
struct GameplayProjectileSpawnRequest;

// What effect and ability logic asks of the world from inside its callbacks. All of it is queued there, so no
// call has a result.
class GameplayCommandWriter {
public:
    explicit GameplayCommandWriter(GameplayAbilitySystemWorld& world) : world_(&world) {}

    void ApplyEffect(EntityHandle target, const GameplayEffectSpec& spec) const;
    void RemoveEffect(EntityHandle target, EffectHandle effect, GameplayEffectRemovalReason reason) const;
    void SubmitDamage(const GameplayDamageRequest& request) const;
    void SubmitHealing(EntityHandle source, EntityHandle target, float amount) const;
    void SendEvent(EntityHandle target, const GameplayEvent& event) const;
    void ExecuteCue(EntityHandle target, const GameplayCueRequest& request) const;
    void SpawnProjectile(const GameplayProjectileSpawnRequest& request) const;
    void MarkOwnerDead(EntityHandle target) const;
    void DisableOwner(EntityHandle target) const;
    void DestroyAbilitySystem(EntityHandle target) const;

private:
    GameplayAbilitySystemWorld* world_;
};

}  // namespace game
