/*
 * Answers from the side alone who opposes whom and which physics layers are involved.
 */
#include "field/entities/unit.h"

namespace game {

// Each pair holds both ways, so a monster opposes a gun and a gun a monster. Equal sides are never
// opposed, nor are Gun and Player.
bool IUnit::CheckOppositeStandPoint(UnitStandPoint other) const {
    using enum UnitStandPoint;
    const UnitStandPoint own = StandPoint();
    const auto arePair = [&](UnitStandPoint a, UnitStandPoint b) {
        return (own == a && other == b) || (own == b && other == a);
    };
    return arePair(Obstacle, Player) || arePair(Player, Monster) || arePair(Gun, Monster);
}

// Gun and Obstacle fall through to the default layer.
int IUnit::GetIUnitLayer(UnitStandPoint side) {
    if (side == UnitStandPoint::Player) return Layers::kGridUnit;
    return side == UnitStandPoint::Monster ? Layers::kEnemy : Layers::kDefault;
}

LayerMask IUnit::GetIUnitOppositeLayer(UnitStandPoint side) {
    if (side == UnitStandPoint::Gun) return {Layers::kEnemy};
    if (side == UnitStandPoint::Monster) return {Layers::kGridUnit, Layers::kBase};
    if (side == UnitStandPoint::Player) return {Layers::kEnemy, Layers::kObstacle};
    return {Layers::kDefault};
}

}  // namespace game
