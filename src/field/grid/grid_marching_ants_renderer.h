#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <span>
#include <string>
#include <vector>

namespace engine {
class LineRenderer;
class Material;
}  // namespace engine

namespace game {

class GridUnit;

// While a unit is dragged, dashed lines march round the tiles on which units can stand, or round the
// obstacles that it would clear.
class GridMarchingAntsRenderer : public Component {
public:
    using Path = std::vector<Vector2>;

    // Each line gets a copy. Without one the lines use the shader "Custom/MarchingAnts".
    Ref<Material> marchingAntsMaterial;
    Color lineColor;
    float dashLength = 0.15f, gapLength = 0.1f, lineWidth = 0.05f;
    float animationSpeed = 0.5f;
    std::int32_t sortingOrder = 100;
    std::string sortingLayerName = "Unit";

    void Show();
    void Hide();
    // The outline doesn't follow changes of the board by itself.
    void RefreshBoundaries();
    void OnBeginDrag(GridUnit* unit);
    void OnEndDrag(GridUnit*) { Hide(); }

    void SetDashLength(float length);
    void SetGapLength(float length);
    void SetAnimationSpeed(float speed);
    void SetLineColor(const Color& color);
    void SetLineWidth(float width);

    // The closed borders of a set of cells, in grid units: cell (x, y) reaches half a unit round that point.
    static std::vector<Path> CalculateBoundaryPaths(std::span<const Vector2Int> cells);

    void OnEnable() override;
    void OnDisable() override;

private:
    void CalculateAndDrawBoundaries();
    void CreateLineRendererForPath(const Path& path);
    void UpdateMaterialProperties();
    void DestroyLines();

    std::vector<Ref<LineRenderer>> activeLineRenderers;
    bool isVisible = false;
    bool isForObstacles_ = false;
};

}  // namespace game
