#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <functional>
#include <memory>

namespace engine {
class SceneObject;
}

namespace game {

// What a status bar needs of the unit that it sits on, whatever kind of unit that is.
class ItemStatusBarTarget {
public:
    struct Callbacks {
        std::function<void()> onInitialized, onDead, onDamaged, onArmorChanged;
    };

    virtual ~ItemStatusBarTarget() = default;

    virtual std::int32_t Hp() const = 0;
    virtual std::int32_t MaxHp() const = 0;
    virtual std::int32_t Armor() const { return 0; }
    virtual bool SupportsArmor() const { return false; }
    virtual bool CanShowDamage() const { return false; }
    virtual std::int32_t DamageEntityId() const { return 0; }
    // It is a weapon that should deal damage, and its attack has fallen to 0.
    virtual bool NeedsAttackWarning() const { return false; }
    // The callbacks are called until the bag is cleared.
    virtual void Subscribe(const Callbacks& callbacks, SubscriptionBag& bag) = 0;
};

class ItemStatusBarTargetResolver {
public:
    // For the unit at or above the object; null, and an error, when there is none.
    static std::unique_ptr<ItemStatusBarTarget> ResolveFrom(const SceneObject& bar);
};

}  // namespace game
