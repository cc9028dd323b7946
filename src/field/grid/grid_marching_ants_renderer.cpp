#include "field/grid/grid_marching_ants_renderer.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/line_renderer.h"
#include "engine/render/material.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_place_holder.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(GridMarchingAntsRenderer)
    .Field("marchingAntsMaterial", &GridMarchingAntsRenderer::marchingAntsMaterial)
    .Field("lineColor", &GridMarchingAntsRenderer::lineColor)
    .Field("dashLength", &GridMarchingAntsRenderer::dashLength)
    .Field("gapLength", &GridMarchingAntsRenderer::gapLength)
    .Field("lineWidth", &GridMarchingAntsRenderer::lineWidth)
    .Field("animationSpeed", &GridMarchingAntsRenderer::animationSpeed)
    .Field("sortingOrder", &GridMarchingAntsRenderer::sortingOrder)
    .Field("sortingLayerName", &GridMarchingAntsRenderer::sortingLayerName);
MAY_STAY_EMPTY(GridMarchingAntsRenderer, "marchingAntsMaterial");

namespace {

using Path = GridMarchingAntsRenderer::Path;

const PropertyId ColorID = PropertyIdOf("_Color");
const PropertyId DashLengthID = PropertyIdOf("_DashLength");
const PropertyId GapLengthID = PropertyIdOf("_GapLength");
const PropertyId LineWidthID = PropertyIdOf("_LineWidth");
const PropertyId SpeedID = PropertyIdOf("_Speed");

constexpr float kLineDepth = -0.5f;
constexpr int kRoundingVertices = 4;
constexpr Vector2Int kSides[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};

// Its ends are halves, which floats hold exactly, so they can be compared as they are.
struct BorderEdge {
    Vector2 start, end;
    bool isTaken = false;
};

std::vector<Path> ConnectBoundaryEdges(std::vector<BorderEdge> edges) {
    std::vector<Path> paths;
    for (BorderEdge& first : edges) {
        if (std::exchange(first.isTaken, true)) continue;
        Path& path = paths.emplace_back(Path{first.start, first.end});
        const auto continues = [&](const BorderEdge& edge) {
            return !edge.isTaken && (edge.start == path.back() || edge.end == path.back());
        };
        for (auto next = std::ranges::find_if(edges, continues); next != edges.end();
             next = std::ranges::find_if(edges, continues)) {
            next->isTaken = true;
            path.push_back(next->start == path.back() ? next->end : next->start);
        }
    }
    return paths;
}

std::vector<Vector2Int> GetUnlockedPositionsFromGridMap(const GridTilesMap& tiles) {
    std::vector<Vector2Int> cells;
    for (int x = 0; x < tiles.Width(); ++x)
        for (int y = 0; y < tiles.Height(); ++y)
            if (const GridTile* tile = tiles.At(x, y); tile && tile->IsUnlocked()) cells.push_back({x, y});
    return cells;
}

}  // namespace

std::vector<Path> GridMarchingAntsRenderer::CalculateBoundaryPaths(std::span<const Vector2Int> cells) {
    std::vector<BorderEdge> edges;
    for (const Vector2Int cell : cells)
        for (const Vector2Int side : kSides) {
            if (std::ranges::find(cells, cell + side) != cells.end()) continue;
            const Vector2 middle = cell.ToFloat() + side.ToFloat() * 0.5f;
            const Vector2 along = side.x == 0 ? Vector2{0.5f, 0} : Vector2{0, 0.5f};
            edges.push_back({middle - along, middle + along});
        }
    return ConnectBoundaryEdges(std::move(edges));
}

void GridMarchingAntsRenderer::OnEnable() {
    GridUnitPlaceHolder::OnBeginDragGridUnit.Add(this, &GridMarchingAntsRenderer::OnBeginDrag);
    GridUnitPlaceHolder::OnEndDragGridUnit.Add(this, &GridMarchingAntsRenderer::OnEndDrag);
}

void GridMarchingAntsRenderer::OnDisable() {
    GridUnitPlaceHolder::OnBeginDragGridUnit.Remove(this, &GridMarchingAntsRenderer::OnBeginDrag);
    GridUnitPlaceHolder::OnEndDragGridUnit.Remove(this, &GridMarchingAntsRenderer::OnEndDrag);
    Hide();
}

void GridMarchingAntsRenderer::OnBeginDrag(GridUnit* unit) {
    isForObstacles_ = GridUnitPlaceHolder::IsObstacleCleaner(unit);
    Show();
}

void GridMarchingAntsRenderer::Show() {
    if (!std::exchange(isVisible, true)) CalculateAndDrawBoundaries();
}

void GridMarchingAntsRenderer::Hide() {
    isVisible = false;
    DestroyLines();
}

void GridMarchingAntsRenderer::RefreshBoundaries() {
    if (isVisible) CalculateAndDrawBoundaries();
}

void GridMarchingAntsRenderer::DestroyLines() {
    for (const Ref<LineRenderer>& line : std::exchange(activeLineRenderers, {}))
        if (line) World().Destroy(line->Object());
}

void GridMarchingAntsRenderer::CalculateAndDrawBoundaries() {
    DestroyLines();
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!board || !board->gridTilesMap) return;
    const Vector2 origin = board->CaptureCoordinateSpace().CellCenter({});
    std::vector<Vector2Int> cells = GetUnlockedPositionsFromGridMap(board->gridTilesMap);
    std::erase_if(cells, [&](Vector2Int cell) { return board->CheckHasObstacle(cell) != isForObstacles_; });
    for (Path& path : CalculateBoundaryPaths(cells)) {
        for (Vector2& point : path) point = origin + point * board->cellSize();
        CreateLineRendererForPath(path);
    }
    UpdateMaterialProperties();
}

void GridMarchingAntsRenderer::CreateLineRendererForPath(const Path& path) {
    SceneObject& object = Object().AddChild("MarchingAntsLine");
    object.SetLayer(Layers::kUI);
    LineRenderer& line = object.Add<LineRenderer>();
    if (marchingAntsMaterial)
        line.SetSharedMaterial(marchingAntsMaterial);
    else if (Shader* ants = Shader::Find("Custom/MarchingAnts"))
        line.OwnMaterial().SetShader(*ants);
    line.SetRounding(kRoundingVertices, kRoundingVertices);
    line.SetSortingLayerName(sortingLayerName);
    line.SetSortingOrder(sortingOrder);
    line.SetTextureMode(LineTexture::Tile);

    // A closed line joins its ends by itself.
    std::vector<Vector3> points;
    for (const Vector2 point : std::span(path).first(path.size() - 1)) points.emplace_back(point, kLineDepth);
    line.SetClosed(true);
    line.SetPoints(points);
    activeLineRenderers.emplace_back(line);
}

void GridMarchingAntsRenderer::UpdateMaterialProperties() {
    for (const Ref<LineRenderer>& line : activeLineRenderers) {
        if (!line) continue;
        line->SetWidths(lineWidth, lineWidth);
        Material& material = line->OwnMaterial();
        material.SetColor(ColorID, lineColor);
        material.SetFloat(DashLengthID, dashLength);
        material.SetFloat(GapLengthID, gapLength);
        material.SetFloat(LineWidthID, lineWidth);
        material.SetFloat(SpeedID, animationSpeed);
    }
}

void GridMarchingAntsRenderer::SetDashLength(float length) {
    dashLength = length;
    UpdateMaterialProperties();
}

void GridMarchingAntsRenderer::SetGapLength(float length) {
    gapLength = length;
    UpdateMaterialProperties();
}

void GridMarchingAntsRenderer::SetAnimationSpeed(float speed) {
    animationSpeed = speed;
    UpdateMaterialProperties();
}

void GridMarchingAntsRenderer::SetLineColor(const Color& color) {
    lineColor = color;
    UpdateMaterialProperties();
}

void GridMarchingAntsRenderer::SetLineWidth(float width) {
    lineWidth = width;
    UpdateMaterialProperties();
}

}  // namespace game
