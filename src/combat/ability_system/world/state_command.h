#pragma once

#include "combat/ability_system/values/handles.h"

#include <cstdint>
#include <memory>

namespace game {

class AbilitySystemComponent;
class GameplayAbilitySystemWorld;
class GameplayEffectApplication;
enum class GameplayEffectRemovalReason : std::int32_t;
struct EffectApplyResult;
struct GameplayEffectSpec;

// The permit under which one state command works: good only while that command's Execute runs, and not inside
// the callbacks of its own operations.
class GameplayStateCommandContext {
public:
    GameplayStateCommandContext() = default;
    GameplayStateCommandContext(GameplayAbilitySystemWorld* world, std::int64_t generation)
        : world_(world), generation_(generation) {}

    bool IsExecuting() const;
    // The component is of this world, takes part in play, and no change to its attributes is open.
    bool CanCommit(const AbilitySystemComponent* component) const;
    // Refuses a context that has ended or belongs to another world.
    void RequireWorld(const GameplayAbilitySystemWorld& expected) const;

    // These act at once, also while the world works through its queue.
    EffectApplyResult ApplyEffect(EntityHandle target, const GameplayEffectSpec& spec) const;
    bool RemoveEffect(EntityHandle target, EffectHandle effect, GameplayEffectRemovalReason reason) const;
    bool SetEffectMagnitude(EntityHandle target, EffectHandle effect, float magnitude) const;
    void ApplyEffectApplication(const std::shared_ptr<GameplayEffectApplication>& application,
                                const GameplayEffectSpec& spec) const;

private:
    GameplayAbilitySystemWorld& RequireExecuting() const;

    GameplayAbilitySystemWorld* world_ = nullptr;
    std::int64_t generation_ = 0;
};

// A change to a unit's state that waits for the world's next safe point.
class IGameplayStateCommand {
public:
    virtual ~IGameplayStateCommand() = default;
    virtual void Execute(const GameplayStateCommandContext& context) = 0;

    // Called exactly once, when the command has run, failed or been dropped.
    virtual void Release() noexcept { delete this; }
};

// A command that goes back to its pool instead of being deleted.
class IGameplayRecyclableStateCommand : public IGameplayStateCommand {
public:
    void Release() noexcept override = 0;
};

struct ReleaseStateCommand {
    void operator()(IGameplayStateCommand* command) const noexcept { command->Release(); }
};
using GameplayStateCommandPtr = std::unique_ptr<IGameplayStateCommand, ReleaseStateCommand>;

// MakeStateCommand<T>(…) for commands without a pool.
template <class Command, class... Args>
GameplayStateCommandPtr MakeStateCommand(Args&&... args) {
    return GameplayStateCommandPtr(new Command(std::forward<Args>(args)...));
}

}  // namespace game
