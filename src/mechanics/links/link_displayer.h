#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

#include <span>

namespace engine {
class LineRenderer;
}

namespace game {

// One line along the cells of a path.
class LinkPathRenderer : public Component {
public:
    Ref<LineRenderer> LR;
    // Repeats of the line's pattern for each cell.
    float TillMulti = 1;

    void SetPath(std::span<const Vector2Int> path);
};

// Draws the ways of links across the board. Each line is a child of its object.
class LinkDisplayer : public Component {
public:
    Ref<LinkPathRenderer> lineTemplate;

    void DrawPath(Vector2Int start, Vector2Int end);
    void DrawPath(std::span<const Vector2Int> path);
    void ClearPaths();
    // Replaces the wait that is under way.
    void SetAutoClear(float seconds);

private:
    Routine ClearAfter(float seconds);

    RoutineHandle autoClear_;
};

}  // namespace game
