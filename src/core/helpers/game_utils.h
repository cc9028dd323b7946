#pragma once

#include "core/helpers/int_matrix.h"
#include "core/logging/game_log.h"
#include "core/vocabulary/grid_cells_shape.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/vector.h"
#include "engine/scene/object.h"

#include <algorithm>
#include <limits>
#include <tuple>

namespace engine {
class Camera;
class RectTransform;
}  // namespace engine

namespace game {

// Footprints, sides, directions and rows of cells.
class GameUtils : public GameLog {
public:
    // Warns, once for the process, when an argument was never set.
    template <class... Args>
    static void EnsureValid(const Args&... args) {
        if ((IsUnset(args) || ...)) WarnOnce("非空Ensure判定失败！");
    }

    // From a to b; (0, 0) when one is missing. The length of the normalised direction counts z, so it is
    // shorter than 1 between objects at different depths.
    static Vector2 GetA2BDir(const SceneObject* a, const SceneObject* b, bool normalized);

    static std::vector<UnitStandPoint> GetOppsiteStandPoint(UnitStandPoint standPoint);

    static IntMatrix Rotate90Clockwise(const IntMatrix& matrix);
    static IntMatrix Rotate90CounterClockwise(const IntMatrix& matrix);
    // The two dimensions in the shape's name; (1, 1) for a value without a name.
    static std::pair<int, int> GetShapeSize(GridCellsShape shape);

    // The camera that the rectangle's canvas is seen through; null for overlays.
    static Camera* GetUICamera(const RectTransform& target);
    static Vector2 WorldPosToScreenPos(Vector2 worldPos, const RectTransform& target);
    // What the target's anchored position must be to stand there; (0, 0) for a point that misses its plane.
    static Vector2 ScreenPosToUIPos(Vector2 screenPos, const RectTransform& target);
    // `src` says through which camera the world is meant.
    static Vector2 WorldPosToUIPos(Vector2 worldPos, const RectTransform& src, const RectTransform& target);

    // Smallest x, largest x, smallest y, largest y; of no cells the largest and smallest floats.
    template <class Cells>
    static std::tuple<float, float, float, float> GetCellsBounds(const Cells& cells) {
        constexpr float kMost = std::numeric_limits<float>::max();
        float left = kMost, right = -kMost, bottom = kMost, top = -kMost;
        for (const auto& cell : cells) {
            const Vector3 at = cell->Transform().Position();
            left = std::min(left, at.x);
            right = std::max(right, at.x);
            bottom = std::min(bottom, at.y);
            top = std::max(top, at.y);
        }
        return {left, right, bottom, top};
    }

    // Row by row from the bottom left, among the siblings too, and names them "Cell (0)", "Cell (1)" …
    template <class Cells>
    static void SortCells(Cells& cells, std::string_view rename) {
        std::ranges::sort(cells, {}, [](const auto& cell) {
            const Vector3 at = cell->Transform().Position();
            return std::pair(at.y, at.x);
        });
        int index = 0;
        for (const auto& cell : cells) {
            cell->Object().SetSiblingIndex(index);
            cell->Object().SetName(Format("{0} ({1})", rename, index));
            ++index;
        }
    }

private:
    template <class T>
    static bool IsUnset(const T* pointer) {
        return pointer == nullptr;
    }
    template <class T>
    static bool IsUnset(const Ref<T>& reference) {
        return reference.Id() == 0;
    }
};

}  // namespace game
