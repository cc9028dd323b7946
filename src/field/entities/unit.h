#pragma once

#include "core/prelude.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/event.h"
#include "engine/scene/layers.h"

namespace game {

class UnitPersistenceBinding;

// Whatever takes a side on the field. The side decides its physics layer and whom it fights.
class IUnit {
public:
    virtual ~IUnit() = default;

    virtual UnitStandPoint StandPoint() const = 0;
    virtual void SwitchStandPoint(UnitStandPoint side) = 0;
    // Null for a unit that is never saved.
    virtual UnitPersistenceBinding* GetPersistenceBinding() = 0;
    virtual bool CheckOppositeStandPoint(UnitStandPoint other) const;

    static int GetIUnitLayer(UnitStandPoint side);
    // The layers on which the opponents of this side stand.
    static LayerMask GetIUnitOppositeLayer(UnitStandPoint side);
};

// The moments of a unit's life that its parts and observers follow.
class IUnitLifetime {
public:
    virtual ~IUnitLifetime() = default;

    // Raised at the end of every content load.
    Event<> OnUnitInit;
    Event<> OnUnitStart;
    Event<> OnUnitDead;
};

// Whether a unit takes part in the effects around it. One that is disabled or mortgaged gives none.
class IGameplayHostAvailability {
public:
    virtual ~IGameplayHostAvailability() = default;

    virtual bool IsTemporarilyDisabled() const = 0;
    virtual bool IsMortgaged() const = 0;
};

// A unit for which the shop pays coins.
class ISalable {
public:
    virtual ~ISalable() = default;

    virtual float Reward() const = 0;
    virtual void SetReward(float reward) = 0;
};

// The end of a flying piece of armor.
class IArmorEffectReceiver {
public:
    virtual ~IArmorEffectReceiver() = default;

    virtual void OnArmorEffectArrived(std::int32_t amount) = 0;
    virtual void OnArmorEffectFinished() = 0;
};

}  // namespace game
