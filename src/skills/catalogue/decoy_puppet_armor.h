#pragma once

#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;

// A puppet that draws the enemies near it onto itself.
class DecoyPuppetArmor {
public:
    // UNBUILT: must give the nearest living puppet within 4 tiles of the enemy; null when there is none.
    static SceneObject* TryGetTauntTarget(const EnemyBase* /*enemy*/) { return nullptr; }
};

}  // namespace game
