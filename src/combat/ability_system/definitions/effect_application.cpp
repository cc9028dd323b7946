/*
 * Follows one effect from the request to its end through three flags: submitted, completed and
 * removed. Apply hands the receipt itself to the world or to a state command's context, and
 * Complete stores the result. Until then Remove only leaves a note, which Complete carries out;
 * afterwards Remove acts through the handle in the result.
 */
#include "combat/ability_system/definitions/effect_application.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"

#include <cmath>

namespace game {

std::shared_ptr<GameplayEffectApplication> GameplayEffectApplication::Create(AbilitySystemComponent& owner) {
    // Apply and SetMagnitude call shared_from_this, which throws unless a shared_ptr already owns
    // the receipt.
    return std::make_shared<GameplayEffectApplication>(owner);
}

GameplayEffectApplication::GameplayEffectApplication(AbilitySystemComponent& owner)
    : world_(owner.World().shared_from_this()), target_(owner.Owner()) {}

// Before completion a living target is enough; afterwards the effect must still be found under its
// handle.
bool GameplayEffectApplication::IsValid() const {
    if (removed_ || !world_->Entities().IsValid(target_)) return false;
    if (!completed_) return true;
    const AbilitySystemComponent* target = world_->Entities().TryGetAbilitySystem(target_);
    return target && target->TryGetActiveEffect(result_.handle);
}

void GameplayEffectApplication::Apply(const GameplayEffectSpec& spec,
                                      const GameplayStateCommandContext* context) {
    if (context) context->RequireWorld(*world_);
    // The world was checked first, so a context of the wrong world does not use up the one
    // submission.
    if (submitted_) engine::ThrowInvalidOperation("效果回执只能提交一次。");
    submitted_ = true;
    // Taken back before it was submitted: the effect never reaches the world.
    if (removed_) return;
    try {
        if (context)
            context->ApplyEffectApplication(shared_from_this(), spec);
        else
            world_->ApplyEffectApplication(shared_from_this(), spec);
    } catch (...) {
        AbandonPending();
        throw;
    }
}

bool GameplayEffectApplication::Remove(GameplayEffectRemovalReason reason,
                                       const GameplayStateCommandContext* context) {
    if (context) context->RequireWorld(*world_);
    if (removed_) return false;
    // Set before the world is called, so a nested or second Remove returns false.
    removed_ = true;
    removalReason_ = reason;
    // There is no handle to remove yet. The flag and the reason wait for Complete.
    if (!completed_) return world_->Entities().IsValid(target_);
    if (world_->IsDisposed()) return false;
    return context ? context->RemoveEffect(target_, result_.handle, reason)
                   : world_->RemoveEffect(target_, result_.handle, reason);
}

bool GameplayEffectApplication::SetMagnitude(float magnitude, const GameplayStateCommandContext* context) {
    if (context) context->RequireWorld(*world_);
    // This comes before the number is checked, so a dead receipt answers false even for infinity.
    if (!submitted_ || !IsValid()) return false;
    if (!std::isfinite(magnitude)) engine::ThrowOutOfRange("magnitude");
    if (!context) return world_->SetEffectApplicationMagnitude(shared_from_this(), magnitude);
    // The context changes the effect by its handle, which is known only after Complete.
    if (!completed_) engine::ThrowInvalidOperation("状态命令不能越过尚未提交的效果回执。");
    return context->SetEffectMagnitude(target_, result_.handle, magnitude);
}

void GameplayEffectApplication::Complete(const EffectApplyResult& result) {
    completed_ = true;
    result_ = result;
    if (!removed_ || !result.handle.IsValid() || world_->IsDisposed()) return;
    // Taken back by a hook of the effect itself, while it was being applied.
    if (AbilitySystemComponent* target = world_->Entities().TryGetAbilitySystem(target_))
        target->RemoveEffectInternal(result.handle, removalReason_);
}

void GameplayEffectApplication::AbandonPending() {
    // After Complete this changes nothing, so a finished effect stays valid.
    if (!completed_) removed_ = true;
}

}  // namespace game
