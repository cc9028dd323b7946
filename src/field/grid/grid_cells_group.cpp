/*
 * Keeps a footprint as a matrix of cells and a list of the covered ones, and manages the sprite
 * that outlines it. LoadCells puts the template for the current shape below this object, and Init
 * turns the markers found there into the matrix. Quarter turns change the matrix and rotTarget
 * together, while world positions are worked out from posTarget, so both targets must be set
 * before such calls. The outline and overlay methods share one renderer, which SR finds on first
 * use and UnloadCells forgets.
 */
#include "field/grid/grid_cells_group.h"

#include "core/helpers/game_utils.h"
#include "core/helpers/transform_extensions.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"
#include "field/grid/grid_cells_config.h"

#include <algorithm>
#include <cmath>

namespace game {

REGISTER_TYPE(GridCell);
REGISTER_TYPE(GridCellsGroup)
    .Field("posTarget", &GridCellsGroup::posTarget)
    .Field("rotTarget", &GridCellsGroup::rotTarget)
    .Field("shape", &GridCellsGroup::shape)
    .Field("hideCellVisuals", &GridCellsGroup::hideCellVisuals)
    .Field("useUIOutlineRendering", &GridCellsGroup::useUIOutlineRendering);
MAY_STAY_EMPTY(GridCellsGroup, "posTarget", "rotTarget");
REGISTER_TYPE(GridCellsShapeToGOPair)
    .Field("shape", &GridCellsShapeToGOPair::shape)
    .Field("cellsTemplate", &GridCellsShapeToGOPair::cellsTemplate);
REGISTER_TYPE(GridCellsConfig)
    .Field("path", &GridCellsConfig::path)
    .Field("CellsPairs", &GridCellsConfig::CellsPairs);

namespace {

constexpr std::string_view kConfigPath = "SO/GridMap/GridCellsConfig";
constexpr int kInterfaceSortingOrder = 4;

void DisableMaterialFloat(Material& material, std::string_view name) {
    material.SetFloat(PropertyIdOf(name), 0);
}

}  // namespace

// Without an underscore in its name a shape is a full rectangle. Otherwise the characters after it
// are the cells: with width 2, height 2 and digits 1110, cell (1, 0) reads digit (2 - 1 - 0) * 2 +
// 1 = 3, a 0, so the bottom right cell is free. Too few digits make name.at throw.
IntMatrix GridCellsGroup::MatrixOf(GridCellsShape shape) {
    const auto [width, height] = GameUtils::GetShapeSize(shape);
    const std::string name = EnumName(shape);
    const std::size_t underscore = name.find('_');
    IntMatrix cells(width, height);
    for (int x = 0; x < width; ++x)
        for (int y = 0; y < height; ++y) {
            // The digits go row by row from the top.
            const auto digit = static_cast<std::size_t>((height - 1 - y) * width + x);
            cells.At(x, y) = underscore == std::string::npos || name.at(underscore + 1 + digit) == '1';
        }
    return cells;
}

// For a footprint 3 wide and 2 high this is (-1, -0.5).
Vector2 GridCellsGroup::BottomLeftOffset() const {
    return Vector2Int{1 - Width(), 1 - Height()}.ToFloat() * 0.5f;
}

Vector2 GridCellsGroup::Center() const {
    return posTarget->Position().XY();
}

// Rounds because the pivot is the middle of a cell, not its corner. The result isn't bounded: it
// may lie outside the matrix or on a cell that isn't covered.
Vector2Int GridCellsGroup::WorldPosToGridPos(Vector2 world) const {
    const Vector2 fromPivot = world - Pivot();
    return {RoundToInt(fromPivot.x), RoundToInt(fromPivot.y)};
}

// The matrix and the list of covered cells are written only here, which keeps them in step.
void GridCellsGroup::SetCells(IntMatrix cells) {
    cells_ = std::move(cells);
    occupied_.clear();
    for (int x = 0; x < Width(); ++x)
        for (int y = 0; y < Height(); ++y)
            if (cells_.At(x, y) == 1) occupied_.push_back({x, y});
}

void GridCellsGroup::Init() {
    const std::vector<GridCell*> markers = Object().GetAllBelow<GridCell>(true);
    if (markers.empty()) return;

    // Adding up local poses also works while a parent is scaled to nothing, as a unit that pops up is.
    std::vector<Vector2> places;
    for (const GridCell* marker : markers) {
        Vector3 place;
        // Each step applies a parent's scale, then its rotation, then its offset. The climb stops
        // below this object, so its own pose stays out of the matrix.
        for (const engine::Transform* at = &marker->Transform(); at != &Transform(); at = at->Parent())
            place = at->LocalPosition() + at->LocalRotation() * (place * at->LocalScale());
        places.push_back(place.XY());
    }
    Vector2 least = places.front(), most = places.front();
    for (const Vector2 place : places) {
        least = {std::min(least.x, place.x), std::min(least.y, place.y)};
        most = {std::max(most.x, place.x), std::max(most.y, place.y)};
    }
    // Markers lie in the middle of cells, so the spread is one less than the count: at x = -0.5
    // and 0.5 it is 1, which gives a width of 2.
    IntMatrix cells(RoundToInt(most.x - least.x) + 1, RoundToInt(most.y - least.y) + 1);
    for (const Vector2 place : places)
        cells.At(RoundToInt(place.x - least.x), RoundToInt(place.y - least.y)) = 1;
    Init(cells);
}

void GridCellsGroup::Init(const IntMatrix& cells) {
    SetCells(cells);
    Reset();
}

// The matrix is copied with whatever turns the other footprint has had, but rotTarget isn't turned
// to match. The shape must be set before ReloadCells, since LoadCells picks the template by it.
void GridCellsGroup::Init(const GridCellsGroup& cellsGroup) {
    SetCellVisualsHidden(cellsGroup.hideCellVisuals);
    Init(cellsGroup.cells_);
    shape = cellsGroup.shape;
    ReloadCells();
}

void GridCellsGroup::Reset() {
    Transform().SetLocalPosition({});
    Transform().SetLocalRotation({});
}

void GridCellsGroup::Rotate90Clockwise(int times) {
    for (; times > 0; --times) {
        rotTarget->SetRotation(rotTarget->Rotation() * Quaternion::FromZ(-90));
        SetCells(GameUtils::Rotate90Clockwise(cells_));
        // Raised once both the rotation and the matrix have turned, so listeners see them agree.
        OnCellsRotate.Raise();
    }
}

void GridCellsGroup::Rotate90CounterClockwise(int times) {
    for (; times > 0; --times) {
        rotTarget->SetRotation(rotTarget->Rotation() * Quaternion::FromZ(90));
        SetCells(GameUtils::Rotate90CounterClockwise(cells_));
        OnCellsRotate.Raise();
    }
}

// Angles grow counterclockwise, hence the subtraction: 270 degrees gives 4 - 3 = 1 clockwise turn.
// The last remainder brings 4 back to 0, for an angle of 0 as well as for 350, which rounds up to
// a full circle.
int GridCellsGroup::GetRotationTimes() const {
    return (4 - RoundToInt(Repeat(rotTarget->Angle(), 360) / 90)) % 4;
}

void GridCellsGroup::ClampRotation() {
    // Must be read before ClearRotation wipes the angle. At 100 degrees it is 3, so OnCellsRotate
    // is then raised three times.
    const int times = GetRotationTimes();
    ClearRotation();
    Rotate90Clockwise(times);
}

void GridCellsGroup::ClearRotation() {
    rotTarget->SetRotation({});
    Init();
}

void GridCellsGroup::SetRotation(Vector3 eulerDegrees) {
    rotTarget->SetRotation(Quaternion::FromEuler(eulerDegrees));
}

void GridCellsGroup::SetPosition(Vector3 position) {
    posTarget->SetPosition(position);
}

void GridCellsGroup::SetTarget(engine::Transform* position, engine::Transform* rotation) {
    posTarget = position;
    rotTarget = rotation;
}

// Adds to the children already there; ReloadCells is the call that replaces them. The matrix
// doesn't change until Init runs.
void GridCellsGroup::LoadCells() {
    const Ref<GridCellsConfig> config = Load<GridCellsConfig>(kConfigPath);
    const auto pair = std::ranges::find(config->CellsPairs, shape, &GridCellsShapeToGOPair::shape);
    if (pair == config->CellsPairs.end())
        throw Error(ErrorKind::NullReference, "No cell template for the shape " + EnumName(shape) + ".");
    InitializeCellInstance(Instantiate(*pair->cellsTemplate, Object()));
    // The new renderers come as the template has them, so a hidden footprint must hide them again.
    ApplyCellVisualVisibility();
}

void GridCellsGroup::InitializeCellInstance(SceneObject& instance) {
    instance.Transform().SetLocalPosition({});
    instance.Transform().SetLocalRotation({});
    if (!useUIOutlineRendering) return;
    if (auto* renderer = instance.TryGetBelow<SpriteRenderer>()) {
        renderer->Object().SetLayer(Layers::kUI);
        renderer->SetSortingOrder(kInterfaceSortingOrder);
    }
}

void GridCellsGroup::UnloadCells() {
    // Ends a running fade before its renderer is destroyed. All children of this object go, not
    // just the outline.
    if (_sr) KillTweens(*_sr);
    _sr = nullptr;
    TransformExtensions::DestroyChildrenImmediate(Transform());
}

void GridCellsGroup::ReloadCells() {
    UnloadCells();
    LoadCells();
}

SpriteRenderer* GridCellsGroup::SR() {
    if (!_sr) _sr = Object().TryGetBelow<SpriteRenderer>();
    return _sr.Get();
}

void GridCellsGroup::SetCellVisualsHidden(bool hidden) {
    hideCellVisuals = hidden;
    ApplyCellVisualVisibility();
}

// Works one way: clearing the flag doesn't switch renderers back on. They show again once
// ReloadCells has made new ones.
void GridCellsGroup::ApplyCellVisualVisibility() {
    if (!hideCellVisuals) return;
    for (SpriteRenderer* renderer : Object().GetAllBelow<SpriteRenderer>(true)) {
        renderer->SetEnabled(false);
        for (const char* name : {"_Outline", "_OutlineWidth", "_OutlineAlpha", "_Overlay", "_OverlayAmount"})
            DisableMaterialFloat(renderer->OwnMaterial(), name);
    }
}

void GridCellsGroup::SetOverlayColor(const Color& color) {
    if (!hideCellVisuals && SR()) SR()->OwnMaterial().SetColor(PropertyIdOf("_OutlineColor"), color);
}

void GridCellsGroup::EnableOverlay() {
    if (!hideCellVisuals && SR()) SR()->OwnMaterial().SetFloat(PropertyIdOf("_Overlay"), 1);
}

// Unlike EnableOverlay, this also acts while the visuals are hidden, as HideOutline does.
void GridCellsGroup::DisableOverlay() {
    if (SR()) DisableMaterialFloat(SR()->OwnMaterial(), "_Overlay");
}

void GridCellsGroup::ShowOutline(float duration, Ease ease) {
    if (!hideCellVisuals) FadeOutline(1, duration, ease);
}

void GridCellsGroup::HideOutline(float duration, Ease ease) {
    FadeOutline(0, duration, ease);
}

void GridCellsGroup::FadeOutline(float alpha, float duration, Ease ease) {
    SpriteRenderer* renderer = SR();
    if (!renderer) return;
    // An earlier fade would go on changing the alpha against this one, so the last call wins, even
    // when it sets the alpha at once.
    KillTweens(*renderer);
    if (duration <= 0)
        renderer->SetColor(renderer->Color().WithAlpha(alpha));
    else
        FadeTo(*renderer, alpha, duration).SetEase(ease).LinkTo(renderer->Object());
}

}  // namespace game
