#pragma once

#include <memory>

#include "combat/ability_system/values/handles.h"

namespace game {

class AbilitySystemComponent;
class GameplayEffectApplication;
struct GameplayEffectSpec;

// A status that somebody applied and must be able to take back, even when the world was busy and has only
// queued it. The default one means that nothing was applied.
class OwnedStatusEffect {
public:
    static OwnedStatusEffect Apply(AbilitySystemComponent& owner, const GameplayEffectSpec& spec);

    // Invalid while the application still waits.
    EffectHandle Effect() const;
    bool IsValid() const;
    // True when something was removed.
    bool Remove() const;

private:
    std::weak_ptr<AbilitySystemComponent> owner_;
    EntityHandle entity_;
    EffectHandle immediateEffect_;
    std::shared_ptr<GameplayEffectApplication> application_;
};

}  // namespace game
