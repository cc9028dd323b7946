#pragma once

#include "combat/statuses/status_session.h"
#include "core/prelude.h"
#include "engine/base/event.h"

#include <string>

namespace engine {
class SceneObject;
}

namespace game {

class GridUnit;

// Puts coatings on units and takes them off.
class GameplayCoatingService {
public:
    explicit GameplayCoatingService(const StatusSession&) {}

    // UNBUILT: must give the id of the unit's coating; empty without one.
    std::string GetExistingCoatingID(const SceneObject* /*unit*/) const { return {}; }
    // UNBUILT: must be raised with the unit, its old and its new coating.
    Event<SceneObject*, const std::string&, const std::string&> OnCoatingChanged;
    // UNBUILT: must hand the coating back to the player where a rule says so.
    void TryRecycleCoating(GridUnit* /*unit*/, const std::string& /*coatingId*/) {}
    // UNBUILT: what skills change about coatings for the whole run.
    bool CoatingDiamondKeepTags() const { return false; }
    void SetCoatingDiamondKeepTags(bool /*keepsTags*/) {}
    void SetCoatingArmorAttackRatio(float /*ratio*/) {}
    struct CoatingApplyResult {
        bool Success = false, IsSameCoating = false;
    };
    // UNBUILT: must know the coatings' ids.
    static bool IsCoatingItem(std::string_view /*id*/) { return false; }
    // UNBUILT: must put the coating on the unit.
    CoatingApplyResult ApplyCoating(GridUnit* /*unit*/, const std::string& /*coatingId*/,
                                    bool /*preserveCurrentHp*/) {
        return {};
    }
    // UNBUILT: must take the coating and its attachment off the unit.
    void RemoveCoating(SceneObject* /*target*/, bool /*notifyChange*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
