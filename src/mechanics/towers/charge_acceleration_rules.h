#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"

namespace engine {
class SceneObject;
}

namespace game {

class GridUnit;
class ILinkable;
class TowerBase;

// Which towers charge, how a resonator hurries its neighbours, and where a turned unit has its top.
struct ChargeAccelerationRules {
    static bool CanAffectChargingTower(const TowerBase* tower);
    static void AccelerateAdjacentChargingItems(SceneObject* resonator, float seconds);
    // Does nothing unless the tower is a charging one.
    static void AccelerateTower(TowerBase* tower, float seconds);

    static bool IsObjectInLocalUpDirection(const SceneObject* origin, const SceneObject* target);
    // Directly above or below.
    static bool IsLinkInLocalVerticalDirection(const GridUnit* owner, const ILinkable* link);
    static bool IsGridUnitInLocalDirection(const GridUnit* origin, const GridUnit* target, Vector2Int offset);
    static Vector2Int GetLocalUpOffset(const GridUnit* unit);
    static Vector2Int GetLocalDownOffset(const GridUnit* unit);
};

// Announces every completed charge, so that resonators can answer it.
class ChargeCompletionService {
public:
    Event<SceneObject*> Completed;

    void Notify(SceneObject* source) const {
        if (!disposed_ && source) Completed.Raise(source);
    }
    void Dispose() {
        disposed_ = true;
        Completed.Clear();
    }

private:
    bool disposed_ = false;
};

}  // namespace game
