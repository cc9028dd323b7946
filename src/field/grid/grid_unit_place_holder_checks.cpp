// What lies under the dragged copy, and whether the held unit may be dropped there.
#include "camp/event_objective_grid_unit.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_grid_unit.h"
#include "economy/shop_sell_slot.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "economy/storage_box_slot.h"
#include "engine/base/scratch_list.h"
#include "engine/bodies/bodies.h"
#include "engine/bodies/collider.h"
#include "engine/render/sprite_renderer.h"
#include "engine/ui/pointer/pointer_events.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/storage_combination_target_query.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/night_market_piggy_bank.h"

#include <algorithm>

namespace game {
namespace {

constexpr float kRayLength = 100;

template <class Slot>
bool IsOverInterfaceWith(Vector2 screenPosition) {
    const ScratchList<PointerHit> hits;
    World::Current().Module<PointerEvents>().CollectHits(screenPosition, *hits);
    return std::ranges::any_of(
        *hits, [](const PointerHit& hit) { return hit.graphic && hit.object->TryGet<Slot>() != nullptr; });
}

bool HoldsEventObjective(const GridTile& tile) {
    return EventObjectiveGridUnit::Is(tile.gridUnit.Get());
}

// It would come back with a word of why.
bool HoldsRefusedCoating(const GridUnitPlaceHolder& hand) {
    const GridUnit* coating = hand.SelectedUnit();
    if (!GridUnitPlaceHolder::CheckIsCoating(coating) || hand.CheckCanCombine()) return false;
    const GridUnit* target = hand.FindCoatingTargetFromDrag();
    const auto* entity = target ? target->TryGet<EntityWithData>() : nullptr;
    const GameplayCoatingService* coatings = entity ? entity->Coatings() : nullptr;
    return coatings && !coatings->CanApplyCoating(*target, GridUnitPlaceHolder::GetCoatingID(coating));
}

// A survivor's gun, where the pointer is over it or over her.
GridUnit* FindGunInHandsAt(Vector2 pointer) {
    const SurvivorWeaponSlot* slot =
        SurvivorWeaponSlot::IsSurvivorMode() ? SurvivorWeaponSlot::Current() : nullptr;
    const TowerBase* held = slot ? slot->HeldTower() : nullptr;
    if (!held) return nullptr;
    const Bounds gun = held->BaseVisualRenderer()->Bounds();
    const Vector3 least = gun.Min(), most = gun.Max();
    const bool isOverGun =
        pointer.x >= least.x && pointer.x <= most.x && pointer.y >= least.y && pointer.y <= most.y;
    return isOverGun || slot->IsPointerOverPlayer() ? held->gridUnit.Get() : nullptr;
}

}  // namespace

// The footprint is snapped as a whole before its cells are looked up. Cells that lie on the borders between
// tiles would otherwise each decide for themselves, and the footprint could tear or fold.
RayHit GridUnitPlaceHolder::GetHitByCellPos(const GridCellsGroup& footprint, Vector2Int cell) const {
    const GridMapManager::GridCoordinateSpace space =
        Ref(GridMapManager::Instance())->CaptureCoordinateSpace();
    Vector2Int origin;
    space.TryWorldPosToGridPosNoClamp(footprint.Pivot(), origin);
    RayHit hit;
    World().Module<Bodies>().TryRayCast(space.CellCenter(origin + cell), {}, kRayLength, hit, layerMask);
    return hit;
}

GridTile* GridUnitPlaceHolder::GetHitTile(const GridCellsGroup& footprint, Vector2Int cell) const {
    const Collider* collider = GetHitByCellPos(footprint, cell).collider;
    return collider ? collider->TryGet<GridTile>() : nullptr;
}

Vector2 GridUnitPlaceHolder::GetHitTilePosByCellPos(Vector2Int cell) const {
    const GridTile* tile = GetHitTile(*dragCellsGroup, cell);
    return tile ? tile->Transform().Position().XY() : Vector2();
}

// Anchored on a covered cell that lies on the board: cell (0, 0) may be empty and hang over its edge.
Vector2 GridUnitPlaceHolder::GetSnappedCenter() const {
    for (const Vector2Int cell : dragCellsGroup->GetAllValidGridPos())
        if (GetHitTile(*dragCellsGroup, cell))
            return GetHitTilePosByCellPos(cell) - cell.ToFloat() - dragCellsGroup->BottomLeftOffset();
    return dragCellsGroup->Center();
}

// Turned or not. The square above her may lie over them, and a gun that is put back there isn't meant for
// her.
bool GridUnitPlaceHolder::IsOverItsOwnTiles() const {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    Vector2Int cell;
    if (!board || !board->TryWorldPosToGridPosNoClamp(modifiedMousePos() + grip_, cell)) return false;
    return std::ranges::find(startTiles, board->GetTileByGridPos(cell), &Ref<GridTile>::Get) !=
           startTiles.end();
}

// What she can't hold is dropped as if she weren't there.
bool GridUnitPlaceHolder::IsAimedAtPrincess() const {
    const SurvivorWeaponSlot* slot =
        SurvivorWeaponSlot::IsSurvivorMode() ? SurvivorWeaponSlot::Current() : nullptr;
    return slot && slot->CanEquip(GridUnitManager::GetUnitID(selectedUnit.Get())) &&
           slot->IsPointerOverPlayer() && !IsOverItsOwnTiles();
}

bool GridUnitPlaceHolder::IsObstacleCleaner(const GridUnit* unit) {
    if (const auto* offer = dynamic_cast<const ShopGridUnit*>(unit)) return offer->IsObstacleCleaner();
    const auto* stored = dynamic_cast<const StorageBoxGridUnit*>(unit);
    return stored && stored->IsObstacleCleaner();
}

bool GridUnitPlaceHolder::CheckCanPlace(const GridTile* tile) const {
    if (!tile || HoldsEventObjective(*tile)) return false;
    const auto* stored = selectedUnit.As<StorageBoxGridUnit>();
    if (stored && stored->RequiresWarpPortalRepair() && !stored->CanAffordWarpPortalRepair()) return false;
    if (IsObstacleCleaner(selectedUnit.Get())) return tile->OccupantType() == GridUnitType::Obstacle;
    const GridUnit* occupant = tile->gridUnit.Get();
    return tile->IsUnlocked() && !GridUnit::AffectsEnemyNavigation(occupant) &&
           !ObstaclePlacementRules::IsMovementBlocked(occupant);
}

void GridUnitPlaceHolder::ResetCanPlaceColor() {
    for (const Ref<GridTile>& tile : coloredTiles)
        if (tile) tile->ResetCanPlaceColor();
    coloredTiles.clear();
}

bool GridUnitPlaceHolder::CheckAllCellsCanPlace() {
    ClearTargets();
    const bool isOfferedCleaner = selectedUnit.As<ShopGridUnit>() && IsObstacleCleaner(selectedUnit.Get());
    return isOfferedCleaner ? CheckAllCellsCanPlaceAsObstacle() : CheckAllCellsCanPlaceAsNormal();
}

bool GridUnitPlaceHolder::CheckAllCellsCanPlaceAsNormal() {
    for (const Vector2Int cell : dragCellsGroup->GetAllValidGridPos())
        if (GridTile* tile = GetHitTile(*dragCellsGroup, cell)) coloredTiles.emplace_back(tile);
    const bool isOnBoard = std::ssize(coloredTiles) == dragCellsGroup->CellsCount();
    const bool isRefused = HoldsRefusedCoating(*this);
    for (const Ref<GridTile>& tile : coloredTiles) {
        const bool accepts = CheckCanPlace(tile.Get());
        if (accepts) targetTiles.push_back(tile);
        tile->SetCanPlaceColor(accepts && isOnBoard && !isRefused);
    }
    return isOnBoard && targetTiles.size() == coloredTiles.size();
}

bool GridUnitPlaceHolder::CheckAllCellsCanPlaceAsObstacle() {
    bool isBlocked = false;
    for (GridTile* tile : GetOverlayTiles(*dragCellsGroup)) {
        coloredTiles.emplace_back(tile);
        if (HoldsEventObjective(*tile))
            isBlocked = true;
        else if (tile->OccupantType() == GridUnitType::Obstacle)
            targetTiles.emplace_back(tile);
    }
    const bool canPlace = !targetTiles.empty() && !isBlocked;
    for (const Ref<GridTile>& tile : coloredTiles) tile->SetCanPlaceColor(canPlace);
    return canPlace;
}

std::vector<GridTile*> GridUnitPlaceHolder::GetOverlayTiles(const GridCellsGroup& footprint) const {
    std::vector<GridTile*> tiles;
    for (const Vector2Int cell : footprint.GetAllValidGridPos())
        if (GridTile* tile = GetHitTile(footprint, cell)) tiles.push_back(tile);
    return tiles;
}

std::vector<GridUnit*> GridUnitPlaceHolder::GetOverlayUnits(const GridCellsGroup& footprint) const {
    std::vector<GridUnit*> units;
    for (const GridTile* tile : GetOverlayTiles(footprint)) {
        GridUnit* unit = tile->gridUnit.Get();
        if (unit && selectedUnit != unit && std::ranges::find(units, unit) == units.end())
            units.push_back(unit);
    }
    return units;
}

std::vector<CombinableUnit*> GridUnitPlaceHolder::GetOverlayCombinableUnits(
    const CombinableUnit* main, const GridCellsGroup& footprint) const {
    std::vector<CombinableUnit*> partners;
    for (const GridUnit* unit : GetOverlayUnits(footprint))
        if (auto* partner = unit->TryGet<CombinableUnit>(); partner && partner != main)
            partners.push_back(partner);
    return partners;
}

std::vector<CombinableUnit*> GridUnitPlaceHolder::GetCurrentOverlayCombinableUnits() const {
    if (!selectedCombinableUnit || !dragCellsGroup) return {};
    return GetOverlayCombinableUnits(selectedCombinableUnit.Get(), *dragCellsGroup);
}

void GridUnitPlaceHolder::CollectStorageBoxOverlapCombinableUnits(std::vector<CombinableUnit*>& units) const {
    StorageCombinationTargetQuery().Collect(dragUnit.Get(), units);
}

bool GridUnitPlaceHolder::TryGetCurrentPreviewFootprintGridPositions(
    std::vector<Vector2Int>& positions) const {
    const GridMapManager* board = GridMapManager::TryGetExisting();
    if (!selectedUnit || !dragCellsGroup || !board || IsAimedAtPrincess()) return false;
    const std::vector<GridTile*> tiles = GetOverlayTiles(*dragCellsGroup);
    if (std::ssize(tiles) != dragCellsGroup->CellsCount()) return false;
    for (const GridTile* tile : tiles)
        positions.push_back(board->WorldPosToGridPos(tile->Transform().Position().XY()));
    return positions.size() == tiles.size();
}

bool GridUnitPlaceHolder::TryGetCurrentPreviewRotationTimes(int& times) const {
    const bool isHeld = isSelected && selectedUnit && dragCellsGroup;
    times = isHeld ? dragCellsGroup->GetRotationTimes() : 0;
    return isHeld;
}

bool GridUnitPlaceHolder::TryGetCurrentPreviewAnchorWorldX(float& x) const {
    const bool isOnTile = !targetTiles.empty() && targetTiles.front();
    x = isOnTile ? targetTiles.front()->Transform().Position().x : targetPos.x;
    return isOnTile || isSelected;
}

bool GridUnitPlaceHolder::CheckCanSell() const {
    if (!selectedUnit || selectedUnit->UnitType() == GridUnitType::Basement ||
        !selectedUnit->TryGet<ISalable>())
        return false;
    // The middle of the copy may be beside the slot that the hand is on: it floats above a finger, and a long
    // unit is held by its end.
    return IsOverInterfaceWith<ShopSellSlot>(DragScreenPosition()) ||
           IsOverInterfaceWith<ShopSellSlot>(InputHelper::InputPosition().XY());
}

// Neither the dragon nor a lifted obstacle has a stored form.
bool GridUnitPlaceHolder::CheckCanStore() const {
    if (!selectedUnit || GridUnit::AffectsEnemyNavigation(selectedUnit.Get()) ||
        selectedUnit->TryGet<NightMarketPiggyBank>())
        return false;
    // A long unit may be held in the tray by its end while its middle is outside, but not while all of it
    // shows on the board.
    return IsOverStorageBox(DragScreenPosition()) ||
           (IsOverStorageBox(InputHelper::InputPosition().XY()) &&
            std::ssize(GetOverlayTiles(*dragCellsGroup)) < dragCellsGroup->CellsCount());
}

bool GridUnitPlaceHolder::IsOverStorageBox(Vector2 screenPosition) {
    return IsOverInterfaceWith<StorageBoxSlot>(screenPosition);
}

bool GridUnitPlaceHolder::CheckCanCombine() const {
    return FindCoveredPartner() != nullptr;
}

// The first in the footprint's order, as in the combination itself.
CombinableUnit* GridUnitPlaceHolder::FindCoveredPartner() const {
    const CombinationManager* combinations = CombinationManager::TryGetExisting();
    if (!combinations) return nullptr;
    const std::vector<CombinableUnit*> covered = GetCurrentOverlayCombinableUnits();
    const auto found = std::ranges::find_if(covered, [&](CombinableUnit* partner) {
        return combinations->CheckCanCombine(selectedCombinableUnit.Get(), partner);
    });
    return found == covered.end() ? nullptr : *found;
}

std::optional<ProductPlace> GridUnitPlaceHolder::FindPlaceOfProduct(const CombinableUnit& partner) const {
    const CombinableData* recipe =
        CombinationManager::Instance()->FindRecipe(selectedCombinableUnit->ID(), partner.ID());
    if (!recipe) return std::nullopt;
    return FindProductPlace(recipe->targetID, partner.Get<GridUnit>(), *dragCellsGroup, targetTiles);
}

// Where a release would combine, the tiles tell of the product. For one without room there are none.
void GridUnitPlaceHolder::MarkPlaceOfProduct() {
    const CombinableUnit* partner = FindCoveredPartner();
    if (!partner) return;
    ResetCanPlaceColor();
    const std::optional<ProductPlace> place = FindPlaceOfProduct(*partner);
    if (!place) return;
    for (GridTile* tile : place->tiles) {
        coloredTiles.emplace_back(tile);
        tile->SetCanPlaceColor(true);
    }
}

// A long unit may be held right over its partner while its other end lies on the dragon or a stone. It slides
// along until there is only the partner under it, or what makes room.
bool GridUnitPlaceHolder::TrySlideOntoPartner() {
    const CombinableUnit* partner = FindCoveredPartner();
    if (!partner) return false;
    const int longest = std::max(dragCellsGroup->Width(), dragCellsGroup->Height());
    for (int cells = 1; cells < longest; ++cells)
        for (const Vector2Int way : {Vector2Int{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) {
            simulateMouse->Transform().SetPosition(modifiedMousePos() +
                                                   way.ToFloat() * static_cast<float>(cells));
            if (FindCoveredPartner() == partner && CheckAllCellsCanPlace()) return true;
        }
    simulateMouse->Transform().SetPosition(modifiedMousePos());
    return CheckAllCellsCanPlace();
}

StorageBoxItem* GridUnitPlaceHolder::FindStoredPartner() const {
    const CombinationManager* combinations = CombinationManager::TryGetExisting();
    if (!combinations || !selectedCombinableUnit || selectedUnit->UnitType() == GridUnitType::Basement)
        return nullptr;
    std::vector<CombinableUnit*> candidates;
    CollectStorageBoxOverlapCombinableUnits(candidates);
    return StorageCombinationTargetQuery::FindNearestCompatible(selectedUnit.Get(), dragUnit->Position(),
                                                                candidates, combinations);
}

CombinableUnit* GridUnitPlaceHolder::FindCombinationPartner() const {
    if (!isSelected || !selectedUnit || IsAimedAtPrincess()) return nullptr;
    if (const StorageBoxItem* stored = FindStoredPartner()) return stored->CombinableUnit();
    return targetTiles.empty() ? nullptr : FindCoveredPartner();
}

GridUnit* GridUnitPlaceHolder::FindCoatingTargetFromDrag() const {
    for (const GridTile* tile : GetOverlayTiles(*dragCellsGroup)) {
        const GridUnitType kind = tile->OccupantType();
        const bool takesCoating =
            kind == GridUnitType::Path || kind == GridUnitType::Tower || kind == GridUnitType::Prop;
        if (takesCoating && !HoldsEventObjective(*tile)) return tile->gridUnit.Get();
    }
    return FindGunInHandsAt(modifiedMousePos());
}

std::string GridUnitPlaceHolder::GetGridUnitLinkedID(const GridUnit* unit) {
    return GridUnitManager::GetUnitID(unit);
}

std::string GridUnitPlaceHolder::GetCoatingID(const GridUnit* unit) {
    return GridUnitManager::GetUnitID(unit);
}

bool GridUnitPlaceHolder::CheckIsCoating(const GridUnit* unit) {
    return GameplayCoatingService::IsCoatingItem(GetCoatingID(unit));
}

}  // namespace game
