/*
 * Computes directions, footprint rotations and sizes, and converts points between the world, the
 * screen and interface rectangles. The conversions form a chain: WorldPosToUIPos projects through
 * the camera of one rectangle, then hands the screen point to ScreenPosToUIPos, which maps it into
 * the parent of another. Missing objects and unreadable names yield neutral values such as (0, 0)
 * or (1, 1).
 */
#include "core/helpers/game_utils.h"

#include "engine/base/parse.h"
#include "engine/base/text.h"
#include "engine/registry/type_info.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"

namespace game {

IntMatrix::IntMatrix(int rows, int columns)
    : rows_(rows),
      columns_(columns),
      cells_(static_cast<std::size_t>(rows) * static_cast<std::size_t>(columns)) {}

// The first row sets the column count, so the other rows must be equally long; no rows give a 0 by
// 0 matrix.
IntMatrix::IntMatrix(std::initializer_list<std::initializer_list<std::int32_t>> rows)
    : rows_(static_cast<int>(rows.size())),
      columns_(rows.size() ? static_cast<int>(rows.begin()->size()) : 0) {
    for (const auto& row : rows) cells_.insert(cells_.end(), row);
}

Vector2 GameUtils::GetA2BDir(const SceneObject* a, const SceneObject* b, bool normalized) {
    if (!a || !b) return {};
    const Vector3 way = b->Transform().Position() - a->Transform().Position();
    if (!normalized) return {way.x, way.y};
    // At or below this length the direction is zero, which also keeps the division away from 0. A
    // way of (3, 0, 4) has length 5 and gives (0.6, 0).
    constexpr float kShortest = 0.00001f;
    const float length = way.Length();
    return length > kShortest ? Vector2{way.x / length, way.y / length} : Vector2{};
}

std::vector<UnitStandPoint> GameUtils::GetOppsiteStandPoint(UnitStandPoint standPoint) {
    switch (standPoint) {
        case UnitStandPoint::Player:
        case UnitStandPoint::Gun: return {UnitStandPoint::Monster};
        case UnitStandPoint::Monster: return {UnitStandPoint::Player, UnitStandPoint::Gun};
        case UnitStandPoint::none:
        case UnitStandPoint::Obstacle: break;
    }
    return {UnitStandPoint::none};
}

IntMatrix GameUtils::Rotate90Clockwise(const IntMatrix& matrix) {
    IntMatrix turned(matrix.Columns(), matrix.Rows());
    // Row i becomes column Rows() - 1 - i: in a 2 by 3 matrix, cell (0, 0) lands at (0, 1).
    for (int i = 0; i < matrix.Rows(); ++i)
        for (int j = 0; j < matrix.Columns(); ++j) turned.At(j, matrix.Rows() - 1 - i) = matrix.At(i, j);
    return turned;
}

IntMatrix GameUtils::Rotate90CounterClockwise(const IntMatrix& matrix) {
    IntMatrix turned(matrix.Columns(), matrix.Rows());
    // Column j becomes row Columns() - 1 - j: in a 2 by 3 matrix, cell (0, 2) lands at (0, 0).
    for (int i = 0; i < matrix.Rows(); ++i)
        for (int j = 0; j < matrix.Columns(); ++j) turned.At(matrix.Columns() - 1 - j, i) = matrix.At(i, j);
    return turned;
}

std::pair<int, int> GameUtils::GetShapeSize(GridCellsShape shape) {
    std::string name = EnumName(shape);
    if (name.starts_with('s')) name.erase(0, 1);
    // From "3x2_001111" the part before the underscore, "3x2", splits into 3 and 2. Without an
    // underscore, find gives npos and substr keeps the whole name.
    const std::vector<std::string> sides = Split(name.substr(0, name.find('_')), "x");
    int first = 0, second = 0;
    if (sides.size() == 2 && TryParseInt32(sides[0], first) && TryParseInt32(sides[1], second))
        return {first, second};
    return {1, 1};
}

Camera* GameUtils::GetUICamera(const RectTransform& target) {
    return CameraOf(target.Owner());
}

Vector2 GameUtils::WorldPosToScreenPos(Vector2 worldPos, const RectTransform& target) {
    return WorldToScreen(GetUICamera(target), {worldPos.x, worldPos.y, 0});
}

Vector2 GameUtils::ScreenPosToUIPos(Vector2 screenPos, const RectTransform& target) {
    const Transform* parent = target.Owner().Parent();
    const RectTransform* reference = parent ? parent->TryRect() : nullptr;
    if (!reference) {
        LogError("ScreenPosToUIPos: target.parent is null");
        // Without a parent rectangle the point is still converted, but relative to the target
        // itself.
        reference = &target;
    }
    Vector2 local;
    return ScreenToLocal(*reference, screenPos, GetUICamera(*reference), local) ? local : Vector2{};
}

Vector2 GameUtils::WorldPosToUIPos(Vector2 worldPos, const RectTransform& src, const RectTransform& target) {
    return ScreenPosToUIPos(WorldPosToScreenPos(worldPos, src), target);
}

}  // namespace game
