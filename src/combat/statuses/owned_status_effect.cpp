/*
 * Applies a gameplay effect to a unit and keeps what is needed to find and remove it later. At a
 * safe point the effect is applied at once and its handle kept; otherwise an application object
 * carries it, and later calls ask that object. The component is held weakly, so an owned status
 * doesn't keep its unit alive.
 */
#include "combat/statuses/owned_status_effect.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/definitions/effect_application.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"

namespace game {

OwnedStatusEffect OwnedStatusEffect::Apply(AbilitySystemComponent& owner, const GameplayEffectSpec& spec) {
    const auto held = owner.shared_from_this();
    OwnedStatusEffect owned;
    owned.owner_ = held;
    owned.entity_ = owner.Owner();
    if (!owner.World().IsAtSafePoint()) {
        owned.application_ = GameplayEffectApplication::Create(owner);
        owned.application_->Apply(spec);
        return owned;
    }
    // Applying may end the unit or hand the component to another entity, so both are checked
    // before the handle is kept.
    const EffectApplyResult result = owner.ApplyEffect(spec);
    if (!result.Succeeded() || !owner.IsOperational() || owner.Owner() != owned.entity_) return {};
    owned.immediateEffect_ = result.handle;
    return owned;
}

EffectHandle OwnedStatusEffect::Effect() const {
    return application_ ? application_->Result().handle : immediateEffect_;
}

bool OwnedStatusEffect::IsValid() const {
    if (application_) return application_->IsValid();
    const auto owner = owner_.lock();
    // The same component serving another entity no longer counts as the owner.
    return owner && owner->IsOperational() && owner->Owner() == entity_ &&
           owner->TryGetActiveEffect(immediateEffect_);
}

bool OwnedStatusEffect::Remove() const {
    constexpr auto kReason = GameplayEffectRemovalReason::SourceRemoved;
    if (application_) return application_->Remove(kReason);
    return IsValid() && owner_.lock()->RemoveEffect(immediateEffect_, kReason);
}

}  // namespace game
