#pragma once

#include "combat/ability_system/values/handles.h"

namespace engine {
class SceneObject;
}

namespace game {

class AttributeContributionService;
class UnitState;

// What bonuses need of the component that makes a scene object a field unit.
class IUnitHost {
public:
    virtual ~IUnitHost() = default;

    // Null before the unit is bound and after its release.
    virtual UnitState* TryUnitState() const = 0;
    virtual AttributeContributionService* TryAttributeContributions() const = 0;
    // Invalid unless the unit's ability system takes part in play.
    virtual EntityHandle CombatEntity() const = 0;
    virtual engine::SceneObject& HostObject() const = 0;
};

}  // namespace game
