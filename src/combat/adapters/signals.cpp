/*
 * Starts an animation state and suspends the caller until a clip raises the awaited signal number.
 * One relay is bound to an entity and found through the source, which forwards a wait to it and
 * throws when there is none; it takes waits only between Initialize and Deactivate. The other
 * needs no entity and holds a single wait at a time. Both turn their configured state names into
 * hashes beforehand, so that a wait just looks up its animation id.
 */
#include "combat/adapters/signals.h"

#include "engine/animation/animator.h"
#include "engine/base/scope_exit.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"

namespace game {

using AnimationEntry = AnimationSignalRelay::AnimationEntry;

REGISTER_TYPE(GameplayAnimationStateBinding)
    .Field("AnimationId", &GameplayAnimationStateBinding::AnimationId)
    .Field("StateName", &GameplayAnimationStateBinding::StateName);
REGISTER_TYPE(GameplayAnimationSignalRelay)
    .Field("animator", &GameplayAnimationSignalRelay::animator)
    .Field("states", &GameplayAnimationSignalRelay::states)
    .Operation("EmitSignal", &GameplayAnimationSignalRelay::EmitSignal);
REGISTER_TYPE(AnimationEntry).Field("Id", &AnimationEntry::Id).Field("State", &AnimationEntry::State);
REGISTER_TYPE(AnimationSignalRelay)
    .Field("animator", &AnimationSignalRelay::animator)
    .Field("animations", &AnimationSignalRelay::animations)
    .Operation("Signal", &AnimationSignalRelay::Signal);

namespace {

// An insertion under a known id leaves the first state in place and reports false, which is raised
// as an error. Two states under id 3 are thus refused, and neither wins silently.
void AddState(std::unordered_map<std::int32_t, std::int32_t>& hashes, std::int32_t id,
              std::string_view state) {
    if (!hashes.emplace(id, Animator::HashOf(state)).second)
        ThrowArgument(Format("The animation {0} is mapped twice.", id));
}

}  // namespace

// ---- the relay of an entity

void GameplayAnimationSignalRelay::Initialize(EntityHandle entity) {
    // Waits of an earlier binding end before the map they relied on is emptied. The relay then
    // refuses waits until the last line, so a throw in the loop can leave a half-filled map but no
    // usable relay.
    Deactivate();
    stateHashes_.clear();
    for (std::size_t index = 0; index < states.size(); ++index) {
        if (states[index].AnimationId < 1 || IsBlank(states[index].StateName))
            ThrowInvalidOperation(Format("{0} 的动画状态映射第 {1} 项无效。", Object().Name(), index));
        AddState(stateHashes_, states[index].AnimationId, states[index].StateName);
    }
    owner_ = entity;
    acceptingWaiters_ = true;
}

void GameplayAnimationSignalRelay::Deactivate() {
    // Cleared before the cancelling, because continuations can run within it: one that asks for a
    // new wait is refused, whereas CancelAll would pass over a wait begun so late and leave it
    // pending.
    acceptingWaiters_ = false;
    waiters_.CancelAll();
    owner_ = {};
}

Task<> GameplayAnimationSignalRelay::WaitSignalAsync(GameplayAnimationId animation, AnimationSignalId signal,
                                                     CancellationToken token) {
    token.ThrowIfCancelled();
    if (!acceptingWaiters_ || !animator || !stateHashes_.contains(animation.value))
        ThrowInvalidOperation("动画中继未启用，或 Animator/动画状态映射未配置。");
    animator->Play(stateHashes_.at(animation.value));
    co_await waiters_.Add(signal.value, token);
}

void GameplayAnimationSignalSource::Register(EntityHandle entity, GameplayAnimationSignalRelay* relay) {
    if (!entity.IsValid() || !relay) ThrowArgument("动画中继绑定无效。");
    // Checked before Initialize, which would cancel the waits of a relay already in use. The entry
    // is added last, so a failed Initialize leaves none.
    if (relays_.contains(entity)) ThrowArgument("The entity has a relay already.");
    relay->Initialize(entity);
    relays_.emplace(entity, relay);
}

void GameplayAnimationSignalSource::Unregister(EntityHandle entity) {
    // The entry leaves the map before the relay is deactivated, so a cancelled waiter that asks
    // again finds no relay. An unknown entity or an empty reference is passed over.
    if (const auto node = relays_.extract(entity); node && node.mapped()) node.mapped()->Deactivate();
}

Task<> GameplayAnimationSignalSource::WaitSignalAsync(EntityHandle owner, GameplayAnimationId animation,
                                                      AnimationSignalId signal, CancellationToken token) {
    const auto found = relays_.find(owner);
    if (found == relays_.end() || !found->second)
        ThrowInvalidOperation("实体未绑定 GameplayAnimationSignalRelay。");
    co_await found->second->WaitSignalAsync(animation, signal, token);
}

// ---- the relay of one wait

void AnimationSignalRelay::OnCreate() {
    for (const AnimationEntry& entry : animations) {
        if (entry.Id < 1 || IsBlank(entry.State)) ThrowInvalidOperation("动画映射配置无效。");
        AddState(states_, entry.Id, entry.State);
    }
}

Task<> AnimationSignalRelay::PlayAndWait(GameplayAnimationId animation, AnimationSignalId signal,
                                         CancellationToken token) {
    token.ThrowIfCancelled();
    if (!animator || !animation.IsValid() || !signal.IsValid())
        ThrowInvalidOperation("动画等待缺少 Animator 或有效状态/信号 ID。");
    // Refused before the scope guard exists, so a rejected second call neither clears the flag nor
    // resets the pose of the wait in progress.
    if (isWaiting_) ThrowInvalidOperation("当前 Animator 已有动画等待，须先取消其拥有者。");
    const auto state = states_.find(animation.value);
    if (state == states_.end() || !animator->HasState(state->second))
        ThrowInvalidOperation("Animator 不包含请求的状态。");
    isWaiting_ = true;
    // Runs however the wait ends: by signal, cancellation or exception. The component may be gone
    // by then, hence the reference that is tested before use.
    const ScopeExit rest([self = Ref(this)] {
        if (!self) return;
        self->isWaiting_ = false;
        if (self->animator) self->animator->ResetToFirstPose();
    });
    // Entered before Play, so a signal raised while the state starts already finds its waiter.
    Task<> wait = completion_.Add(signal.value, token);
    animator->Play(state->second);
    co_await wait;
}

}  // namespace game
