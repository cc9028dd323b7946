/*
 * Passes each request on to the world's own public call and drops whatever that call returns,
 * because a queued request has no outcome to report yet. The world, not the writer, decides
 * whether a request runs at once or waits. The writer keeps only a plain pointer to the world and
 * doesn't extend its life, so the world must outlive it.
 */
#include "combat/ability_system/world/gameplay_command_writer.h"

#include "combat/ability_system/world/gameplay_ability_system_world.h"

namespace game {

void GameplayCommandWriter::ApplyEffect(EntityHandle target, const GameplayEffectSpec& spec) const {
    world_->ApplyEffect(target, spec);
}
void GameplayCommandWriter::RemoveEffect(EntityHandle target, EffectHandle effect,
                                         GameplayEffectRemovalReason reason) const {
    world_->RemoveEffect(target, effect, reason);
}
// If the hit is queued, the world gives it its cause ids inside this call, so it names the hit
// being processed now.
void GameplayCommandWriter::SubmitDamage(const GameplayDamageRequest& request) const {
    world_->SubmitDamage(request);
}
void GameplayCommandWriter::SubmitHealing(EntityHandle source, EntityHandle target, float amount) const {
    world_->SubmitHealing(source, target, amount);
}
void GameplayCommandWriter::SendEvent(EntityHandle target, const GameplayEvent& event) const {
    world_->SendEvent(target, event);
}
void GameplayCommandWriter::ExecuteCue(EntityHandle target, const GameplayCueRequest& request) const {
    world_->ExecuteCue(target, request);
}
void GameplayCommandWriter::SpawnProjectile(const GameplayProjectileSpawnRequest& request) const {
    world_->RequestProjectileSpawn(request);
}
void GameplayCommandWriter::MarkOwnerDead(EntityHandle target) const {
    world_->MarkOwnerDead(target);
}
void GameplayCommandWriter::DisableOwner(EntityHandle target) const {
    world_->DisableOwner(target);
}
void GameplayCommandWriter::DestroyAbilitySystem(EntityHandle target) const {
    world_->DestroyAbilitySystem(target);
}

}  // namespace game
