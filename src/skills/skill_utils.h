#pragma once

#include "core/prelude.h"
#include "core/vocabulary/item_tag.h"
#include "engine/base/vector.h"

#include <span>
#include <vector>

namespace game {

class EnemyBase;
class GeneBase;
class GridUnit;
class TowerBase;

// The questions that skills, bonds and combat rules ask about units, so that all of them mean the same by a
// wall or a neighbour. Each takes null and then answers false or 0.
class SkillUtils {
public:
    static bool IsWallTower(const TowerBase* tower);
    // It lives, is not the dragon, and has a weapon that fires.
    static bool IsAttackableTower(const TowerBase* tower);

    // To the letter: an all-powerful item has no other tag.
    static bool HasItemTag(std::span<const EItemTag> tags, EItemTag tag);
    // Whether the unit belongs to the family, by its present tags or by those of its record.
    static bool HasItemTag(const TowerBase* tower, EItemTag tag);
    static bool HasItemTag(const GeneBase* gene, EItemTag tag);

    // They share an edge; a corner is not enough.
    static bool AreGridUnitsAdjacent(GridUnit* a, GridUnit* b);
    // Living towers and genes; each counts once, however many cells it touches.
    static std::int32_t CountAdjacentUnitsWithTag(GridUnit* origin, EItemTag tag);
    static void TryCollectAdjacentUnit(Vector2Int gridPosition, const GridUnit* origin,
                                       std::vector<GridUnit*>& units);

    static std::int32_t GetWoundStack(EnemyBase* enemy);
};

}  // namespace game
