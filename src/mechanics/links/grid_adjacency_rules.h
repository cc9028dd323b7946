#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <functional>
#include <span>
#include <vector>

namespace engine {
class SceneObject;
}

// Who is whose neighbour on the grid. No question here fails: whatever is missing means "no".
namespace game {

class EntityDataSO;
class GeneBase;
class GridUnit;
class TowerBase;

struct GridAdjacencyRules {
    // Whether some cell of the one shares a side with some cell of the other.
    static bool ShareASide(std::span<const Vector2Int> first, std::span<const Vector2Int> second);
    static bool AreNeighbors(const SceneObject* first, const SceneObject* second);
};

// While the dragon is connectable, the tower that the princess carries counts as standing on its tiles.
struct PocketDimensionAdjacency {
    static TowerBase* GetWeapon();
    // Null while the dragon isn't connectable.
    static GridUnit* GetDragon();
    static bool IsPrincessWeapon(const SceneObject* object);
    static GridUnit* GetEffectiveGrid(const SceneObject* object);
    static std::vector<GridUnit*> GetNeighborUnits(const SceneObject* object);
    static TowerBase* ResolveTowerAt(const GridUnit* gridUnit);
    static bool HasMapOccupancy(const SceneObject* object);
};

struct GridUnitAdjacencyUtility {
    static TowerBase* FindAdjacentBasementTower(const GridUnit* center);
    static TowerBase* FindBasementAt(const GridUnit* center, Vector2Int gridPosition);
    static bool AreAdjacentNoAlloc(const GridUnit* first, const GridUnit* second);
};

struct AdjacentRecoverTargetUtility {
    // Visits each linked neighbour once, and the dragon beside the tower while a skill lets it be repaired.
    static void ForEachAdjacentRecoverable(TowerBase* centerTower,
                                           const std::function<void(TowerBase*)>& onTower,
                                           const std::function<void(GeneBase*)>& onGene);
};

// LinkEffectTargetRules for units on the field, where obstacles have a say as well.
struct LinkEffectReach {
    // The record of the object's tower or gene; null for anything else.
    static EntityDataSO* GetData(const SceneObject* object);
    static bool CanApply(const SceneObject* source, const SceneObject* target);
    // Beside old bones no gene reaches a gun.
    static bool IsCutOffFromGenes(const SceneObject* target);
};

}  // namespace game
