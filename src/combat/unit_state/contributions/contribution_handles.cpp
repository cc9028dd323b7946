/*
 * Lets the holder of one source's armor part take it back, as long as the component it was given
 * to still plays the same entity.
 */
#include "combat/unit_state/contributions/contribution_handles.h"

#include "combat/ability_system/component/ability_system_component.h"

namespace game {

// Both pointers stay weak, so a kept handle holds nothing alive; the entity is copied now, to be
// compared later.
ArmorContributionHandle::ArmorContributionHandle(std::weak_ptr<IArmorContributions> content,
                                                 const std::shared_ptr<AbilitySystemComponent>& owner,
                                                 const GameplaySource& source, ArmorContributionKind kind,
                                                 EffectHandle effect)
    : content_(std::move(content)),
      owner_(owner),
      entity_(owner ? owner->Owner() : EntityHandle()),
      source_(source),
      kind_(kind),
      effect_(effect) {}

bool ArmorContributionHandle::IsValid() const {
    const auto owner = owner_.lock();
    return owner && owner->IsOperational() && owner->Owner() == entity_ && source_.entity.IsValid() &&
           effect_.IsValid();
}

// IsValid() has to come first: it makes sure that there is a component before owner_ is locked and
// dereferenced.
bool ArmorContributionHandle::Remove() const {
    const auto content = content_.lock();
    return content && IsValid() && content->RemoveContribution(*owner_.lock(), kind_, source_, effect_);
}

}  // namespace game
