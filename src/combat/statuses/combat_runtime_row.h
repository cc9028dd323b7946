#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"

#include <string>

namespace engine {
class SceneObject;
}

namespace game {

// One unit, as the developer's tools list it.
struct CombatRuntimeRow {
    Ref<SceneObject> Owner;
    std::string ContentId;
    // "Tower", "Gene" or "Enemy".
    std::string Kind;
    // Its ability system takes part in play; otherwise ResidualState says what is wrong.
    bool Managed = false;
    std::int32_t Effects = 0, Abilities = 0;
    std::string ResidualState;
};

// How much the services that keep state for units hold.
struct CombatRuntimeServiceCounts {
    std::int32_t EnemyTraitCount = 0;
    std::int32_t ItemDisruptionProjectionCount = 0;
    std::int32_t InvincibilityProjectionCount = 0;
    std::int32_t TimedSkillProjectionCount = 0;
    std::int32_t EconomyChargeSourceCount = 0;
    std::int32_t EconomyChargeLinkCount = 0;
};

}  // namespace game
