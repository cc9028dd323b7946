#pragma once

#include "combat/ability_system/values/service_set.h"
#include "combat/adapters/wait_list.h"
#include "core/prelude.h"
#include "engine/scene/component.h"

#include <unordered_map>

namespace engine {
class Animator;
}

namespace game {

class GameplayInputSource final : public IGameplayInputSource {
public:
    Task<> WaitInputAsync(EntityHandle owner, GameplayInputId input, CancellationToken token) override {
        return waiters_.Add({owner, input}, token);
    }
    void Publish(EntityHandle owner, GameplayInputId input) { waiters_.Complete({owner, input}); }

private:
    WaitList<std::pair<EntityHandle, GameplayInputId>> waiters_;
};

struct GameplayAnimationStateBinding {
    std::int32_t AnimationId = 0;
    std::string StateName;
};

// Plays an entity's animations for its abilities, and tells them of the signals that the clips raise.
class GameplayAnimationSignalRelay : public Component {
public:
    Ref<Animator> animator;
    std::vector<GameplayAnimationStateBinding> states;

    EntityHandle Owner() const { return owner_; }
    // When it throws, the relay is left unbound.
    void Initialize(EntityHandle entity);
    void Deactivate();
    Task<> WaitSignalAsync(GameplayAnimationId animation, AnimationSignalId signal, CancellationToken token);
    // For the events of clips.
    void EmitSignal(std::int32_t signalId) { waiters_.Complete(signalId); }

    void OnDisable() override { Deactivate(); }

private:
    WaitList<std::int32_t> waiters_;
    std::unordered_map<std::int32_t, std::int32_t> stateHashes_;
    EntityHandle owner_;
    bool acceptingWaiters_ = false;
};

class GameplayAnimationSignalSource final : public IAnimationSignalSource {
public:
    void Register(EntityHandle entity, GameplayAnimationSignalRelay* relay);
    void Unregister(EntityHandle entity);
    Task<> WaitSignalAsync(EntityHandle owner, GameplayAnimationId animation, AnimationSignalId signal,
                           CancellationToken token) override;

private:
    std::unordered_map<EntityHandle, Ref<GameplayAnimationSignalRelay>> relays_;
};

// A relay that needs no entity: it serves one wait at a time, and puts the animator back to rest after it.
class AnimationSignalRelay : public Component {
public:
    struct AnimationEntry {
        std::int32_t Id = 0;
        std::string State;
    };

    Ref<Animator> animator;
    std::vector<AnimationEntry> animations;

    Task<> PlayAndWait(GameplayAnimationId animation, AnimationSignalId signal, CancellationToken token);
    void Signal(std::int32_t signalId) { completion_.Complete(signalId); }

    void OnCreate() override;
    void OnDisable() override { completion_.CancelAll(); }

private:
    std::unordered_map<std::int32_t, std::int32_t> states_;
    WaitList<std::int32_t> completion_;
    bool isWaiting_ = false;
};

}  // namespace game
