#pragma once

#include "combat/ability_system/values/handles.h"
#include "combat/unit_state/values/source_kinds.h"
#include "core/prelude.h"

#include <memory>

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class EntityWithData;
class GameplayUnitDefinition;
class TowerBase;
class UnitState;
struct TowerMechanismDefinition;

// How a field unit joins the combat session and leaves it. Once the session has ended, everything but
// BindUnitState answers "no" and changes nothing.
class ICombatEntityLifecycle {
public:
    // Work that waited asks this before it goes on: a released or recycled object has another entity.
    virtual bool IsCurrentEntity(const SceneObject* owner, EntityHandle entity) const = 0;
    // The host needs its entity first; throws without one.
    virtual std::shared_ptr<UnitState> BindUnitState(
        EntityWithData* host, const std::shared_ptr<const GameplayUnitDefinition>& definition,
        UnitContext context) = 0;
    // True when the session's services run the tower's mechanisms. May be repeated.
    virtual bool RegisterTower(TowerBase* tower, const TowerMechanismDefinition& definition) = 0;
    virtual bool IsTowerMechanicManaged(const TowerBase* tower) const = 0;
    // Each time the enemy leaves its pool.
    virtual void RegisterEnemy(EnemyBase* enemy) = 0;
    virtual void MarkEnemyDead(EnemyBase* enemy) = 0;
    virtual void NotifyEnemyDying(EnemyBase* enemy, EntityHandle deathEntity,
                                  SceneObject* killingSourceObject) = 0;
    // Takes the unit out of every service. Without `forgetReusableState` it may come back, from a pool or
    // revived, and finds its ability system and its bonus weight again.
    virtual void ReleaseEntity(SceneObject* owner, bool forgetReusableState) = 0;

protected:
    ~ICombatEntityLifecycle() = default;
};

}  // namespace game
