#pragma once

#include "combat/ability_system/definitions/effect_types.h"

#include <memory>

namespace game {

class AbilitySystemComponent;
class GameplayAbilitySystemWorld;
class GameplayStateCommandContext;

// The receipt of one application, which may have to wait for a safe point: through it the caller takes the
// effect back or changes its magnitude, whether it runs already or not.
class GameplayEffectApplication : public std::enable_shared_from_this<GameplayEffectApplication> {
public:
    static std::shared_ptr<GameplayEffectApplication> Create(AbilitySystemComponent& owner);
    explicit GameplayEffectApplication(AbilitySystemComponent& owner);

    EntityHandle Target() const { return target_; }
    // "Queued" until the application ran.
    const EffectApplyResult& Result() const { return result_; }
    bool IsCompleted() const { return completed_; }
    bool IsPending() const { return !completed_ && !removed_; }
    // The effect lives, or may still come to life.
    bool IsValid() const;

    // Once. Inside a state command, hand in its context: then all of these act at once.
    void Apply(const GameplayEffectSpec& spec, const GameplayStateCommandContext* context = nullptr);
    bool Remove(GameplayEffectRemovalReason reason, const GameplayStateCommandContext* context = nullptr);
    bool SetMagnitude(float magnitude, const GameplayStateCommandContext* context = nullptr);

    // For the world: the application ran, and then, in any case, nothing is pending any more.
    void Complete(const EffectApplyResult& result);
    void AbandonPending();

private:
    std::shared_ptr<GameplayAbilitySystemWorld> world_;
    EntityHandle target_;
    EffectApplyResult result_ = EffectApplyResult::Queued();
    GameplayEffectRemovalReason removalReason_ = GameplayEffectRemovalReason::Expired;
    bool submitted_ = false;
    bool completed_ = false;
    bool removed_ = false;
};

}  // namespace game
