/*
 * Lets a running state command change effects at once, where the world's public calls would queue
 * the change and answer before it happened. Each change first checks the permit, then runs the
 * world's immediate function inside an operation, so that public calls made by callbacks are
 * queued until it ends.
 */
#include "combat/ability_system/world/state_command.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/base/error.h"

namespace game {

// A default context has no world and is never executing. Otherwise the world decides by the
// generation, so a kept copy doesn't revive with a later command.
bool GameplayStateCommandContext::IsExecuting() const {
    return world_ && world_->CanCommitStateCommand(generation_);
}

// The order matters: the permit check proves that world_ is set, and the null check comes before
// the component is used.
bool GameplayStateCommandContext::CanCommit(const AbilitySystemComponent* component) const {
    return IsExecuting() && component && &component->World() == world_ && component->IsOperational() &&
           component->Attributes().IsCommitted() && component->IntegerAttributes().IsCommitted();
}

GameplayAbilitySystemWorld& GameplayStateCommandContext::RequireExecuting() const {
    if (!IsExecuting()) engine::ThrowInvalidOperation("状态命令提交许可已结束或当前处于回调中。");
    return *world_;
}

// The permit is checked before the worlds are compared, so an ended context is reported as ended,
// whichever world is expected.
void GameplayStateCommandContext::RequireWorld(const GameplayAbilitySystemWorld& expected) const {
    if (&RequireExecuting() != &expected) engine::ThrowInvalidOperation("效果回执与状态命令不属于同一世界。");
}

EffectApplyResult GameplayStateCommandContext::ApplyEffect(EntityHandle target,
                                                           const GameplayEffectSpec& spec) const {
    GameplayAbilitySystemWorld& world = RequireExecuting();
    return world.RunOperation([&] { return world.ApplyEffectImmediate(target, spec); });
}

bool GameplayStateCommandContext::RemoveEffect(EntityHandle target, EffectHandle effect,
                                               GameplayEffectRemovalReason reason) const {
    GameplayAbilitySystemWorld& world = RequireExecuting();
    return world.RunOperation([&] { return world.RemoveEffectImmediate(target, effect, reason); });
}

bool GameplayStateCommandContext::SetEffectMagnitude(EntityHandle target, EffectHandle effect,
                                                     float magnitude) const {
    GameplayAbilitySystemWorld& world = RequireExecuting();
    return world.RunOperation([&] { return world.SetEffectMagnitudeImmediate(target, effect, magnitude); });
}

// An application that is no longer pending is left as it is, without an error.
void GameplayStateCommandContext::ApplyEffectApplication(
    const std::shared_ptr<GameplayEffectApplication>& application, const GameplayEffectSpec& spec) const {
    GameplayAbilitySystemWorld& world = RequireExecuting();
    world.RunOperation([&] { world.ExecuteEffectApplication(*application, spec); });
}

}  // namespace game
