#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace game {

class EnemyBase;

// A puppet that draws the enemies near it onto itself.
class DecoyPuppetArmor : public Component {
public:
    // UNBUILT: must be raised as the puppet is set up, breaks, and loses or gains armor.
    Event<> OnInitialized, OnDead;
    Event<std::int32_t, std::int32_t> OnArmorChanged;

    // UNBUILT: must give the armor that is left.
    std::int32_t Armor() const { return 0; }
    // UNBUILT: must give the nearest living puppet within 4 tiles of the enemy; null when there is none.
    static SceneObject* TryGetTauntTarget(const EnemyBase* /*enemy*/) { return nullptr; }
};

}  // namespace game
