#pragma once

#include <string_view>

#include "combat/unit_state/state/unit_state.h"
#include "core/prelude.h"

namespace engine {
class SceneObject;
}

namespace game {

class TowerBase;

struct GeneRuntimeUtility {
    // A tower that attacks and is no wall.
    static bool IsWeapon(const TowerBase* tower);
    static bool IsCombatActive();
    // The first of the three that exists.
    static SceneObject* ResolveSource(SceneObject* source, SceneObject* resource,
                                      SceneObject* previousProvider) {
        return source ? source : resource ? resource : previousProvider;
    }
    // Attack that is saved with the tower. The same rule, origin and key grow the same source.
    static void AddPermanentAttack(TowerBase* tower, float amount, std::string_view ruleId,
                                   UnitId originalUnit, std::string_view contentId,
                                   std::string_view contentVersion, std::string_view instanceKey);
};

}  // namespace game
