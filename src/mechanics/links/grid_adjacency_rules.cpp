/*
 * Answers who stands beside whom from the map cells that units cover, and builds on that to pick
 * repair targets and to decide whether a link's effect arrives. An object is first resolved to the
 * unit whose place it takes, which for the princess's weapon is the dragon's; AreNeighbors and
 * GetNeighborUnits both start from that. Nothing is cached here: the managers, the links and the
 * held weapon are looked up at each call, so an answer holds only until the board changes.
 */
#include "mechanics/links/grid_adjacency_rules.h"

#include "combat/content/rules/link_effect_targets.h"
#include "engine/base/scratch_list.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "field/obstacles/biome_obstacle_behaviour.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "player/tower_weapon.h"
#include "player/weapon_skill_artificial_heart.h"
#include "run/modes/survivor_weapon_slot.h"

namespace game {

namespace {

// Diagonals are left out, in keeping with ShareASide.
constexpr Vector2Int kSides[] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}};

// A quick look at the tiles around the footprint's box. It spares most links the search for neighbours.
bool MayTouchAnObstacle(const GridUnit* unit) {
    const auto* map = GridMapManager::TryGetExisting();
    const GridCellsGroup* cells = unit ? unit->CellsGroup() : nullptr;
    if (!map || !cells) return false;
    const Vector2Int corner = map->WorldPosToGridPos(cells->GridPosToWorldPos({0, 0}));
    const int width = cells->Width(), height = cells->Height();
    // Goes one tile beyond the box on each side, so a footprint of 2 by 1 looks at 4 by 3 tiles.
    // Those include the diagonal corners, so a yes is only a hint and the exact test has to
    // follow.
    for (int x = -1; x <= width; ++x)
        for (int y = -1; y <= height; ++y)
            if (const GridTile* tile = map->GetTileByGridPos(corner + Vector2Int{x, y});
                tile && tile->OccupantType() == GridUnitType::Obstacle)
                return true;
    return false;
}

}  // namespace

bool GridAdjacencyRules::ShareASide(std::span<const Vector2Int> first, std::span<const Vector2Int> second) {
    // Exactly 1 means a shared side: (2, 3) and (2, 4) give 1, while (2, 3) and (3, 4) give 2 and
    // touch only at a corner. A cell compared with itself gives 0 and doesn't count, and an empty
    // list gives false.
    for (const Vector2Int a : first)
        for (const Vector2Int b : second)
            if (std::abs(a.x - b.x) + std::abs(a.y - b.y) == 1) return true;
    return false;
}

bool GridAdjacencyRules::AreNeighbors(const SceneObject* first, const SceneObject* second) {
    if (first == second) return false;
    const GridUnit* a = PocketDimensionAdjacency::GetEffectiveGrid(first);
    const GridUnit* b = PocketDimensionAdjacency::GetEffectiveGrid(second);
    // Comparing the resolved units catches what the first test can't: the weapon and the dragon
    // are two objects with one unit between them, and two objects without a unit are both null.
    return a != b && GridUnitAdjacencyUtility::AreAdjacentNoAlloc(a, b);
}

// A living tower in the slot wins. Otherwise the first TowerWeapon found in the world is taken,
// provided that its tower is active, alive and has a state.
TowerBase* PocketDimensionAdjacency::GetWeapon() {
    const SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current();
    if (TowerBase* held = slot ? slot->HeldTower() : nullptr; held && !held->IsDead()) return held;
    const auto* weapon = World::Current().FindFirst<TowerWeapon>();
    auto* tower = weapon ? weapon->TryGet<TowerBase>() : nullptr;
    return tower && tower->IsActiveAndEnabled() && !tower->IsDead() && tower->UnitState() ? tower : nullptr;
}

// Searches the link table and not the grid, so a dragon without an entry there isn't found. The
// first living basement tower that its connectors call active is the answer.
GridUnit* PocketDimensionAdjacency::GetDragon() {
    auto* manager = LinkManager::TryGetExisting();
    if (!manager || !manager->dragonConnect) return nullptr;
    for (const auto& [unit, neighbours] : manager->AllLinks) {
        if (!unit || unit->UnitType() != GridUnitType::Basement) continue;
        const auto* tower = unit->TryGet<TowerBase>();
        if (tower && !tower->IsDead() && tower->Connectors() &&
            tower->Connectors()->IsActiveDragon(&unit->Object(), manager))
            return unit.Get();
    }
    return nullptr;
}

bool PocketDimensionAdjacency::IsPrincessWeapon(const SceneObject* object) {
    return object && (SurvivorWeaponSlot::IsHeld(object) || object->TryGet<TowerWeapon>());
}

GridUnit* PocketDimensionAdjacency::GetEffectiveGrid(const SceneObject* object) {
    if (!object) return nullptr;
    // The weapon never falls back on its own grid unit. While there is no dragon to stand in for,
    // it has no place and therefore no neighbours.
    return IsPrincessWeapon(object) ? GetDragon() : object->TryGet<GridUnit>();
}

std::vector<GridUnit*> PocketDimensionAdjacency::GetNeighborUnits(const SceneObject* object) {
    const GridUnit* unit = GetEffectiveGrid(object);
    const auto* map = GridMapManager::TryGetExisting();
    if (!unit || !map || !map->PathFinder()) return {};
    std::vector<GridUnit*> neighbours = map->PathFinder()->FindNeighborUnits(unit);
    // Left null when the weapon itself is asking, so that it isn't added to its own neighbours.
    const GridUnit* dragon = IsPrincessWeapon(object) ? nullptr : GetDragon();
    // Where the dragon is a neighbour, the weapon counts as one too. The path finder's list is
    // kept and the weapon's unit is added behind it, unless it is there already.
    if (!dragon || std::ranges::count(neighbours, dragon) == 0) return neighbours;
    const TowerBase* weapon = GetWeapon();
    if (weapon && weapon->gridUnit && std::ranges::count(neighbours, weapon->gridUnit.Get()) == 0)
        neighbours.push_back(weapon->gridUnit.Get());
    return neighbours;
}

TowerBase* PocketDimensionAdjacency::ResolveTowerAt(const GridUnit* gridUnit) {
    // Has to come before the comparison: GetDragon returns null when there is no dragon, and a
    // null unit would then pass for the dragon and yield the weapon.
    if (!gridUnit) return nullptr;
    TowerBase* weapon = gridUnit == GetDragon() ? GetWeapon() : nullptr;
    return weapon ? weapon : gridUnit->TryGet<TowerBase>();
}

// Asks for the object's own unit instead of the effective one, so the weapon isn't credited with
// the tiles on which the dragon stands.
bool PocketDimensionAdjacency::HasMapOccupancy(const SceneObject* object) {
    const GridUnit* unit = object ? object->TryGet<GridUnit>() : nullptr;
    const auto* map = GridMapManager::TryGetExisting();
    return unit && map && std::ranges::any_of(map->gridTiles, [unit](const Ref<GridTile>& tile) {
               return tile && tile->gridUnit.Get() == unit;
           });
}

TowerBase* GridUnitAdjacencyUtility::FindAdjacentBasementTower(const GridUnit* center) {
    const ScratchList<Vector2Int> cells;
    GridUnitManager::GetMapGridPosList(center, *cells);
    // For a footprint of several cells, some of these steps land on the unit itself;
    // FindBasementAt passes over it.
    for (const Vector2Int cell : cells)
        for (const Vector2Int side : kSides)
            if (TowerBase* dragon = FindBasementAt(center, cell + side)) return dragon;
    return nullptr;
}

TowerBase* GridUnitAdjacencyUtility::FindBasementAt(const GridUnit* center, Vector2Int gridPosition) {
    const auto* map = GridMapManager::TryGetExisting();
    const GridTile* tile = map ? map->GetTileByGridPos(gridPosition) : nullptr;
    const GridUnit* occupant = tile ? tile->gridUnit.Get() : nullptr;
    const bool isDragon = occupant && occupant != center && occupant->UnitType() == GridUnitType::Basement;
    return isDragon ? occupant->TryGet<TowerBase>() : nullptr;
}

bool GridUnitAdjacencyUtility::AreAdjacentNoAlloc(const GridUnit* first, const GridUnit* second) {
    const ScratchList<Vector2Int> a, b;
    GridUnitManager::GetMapGridPosList(first, *a);
    GridUnitManager::GetMapGridPosList(second, *b);
    return GridAdjacencyRules::ShareASide(*a, *b);
}

void AdjacentRecoverTargetUtility::ForEachAdjacentRecoverable(TowerBase* centerTower,
                                                              const std::function<void(TowerBase*)>& onTower,
                                                              const std::function<void(GeneBase*)>& onGene) {
    if (!centerTower || !centerTower->gridUnit) return;
    // Gathered in full before a callback runs, because a callback may change the links that are
    // being walked.
    const ScratchList<Ref<SceneObject>> targets;
    const auto collect = [&](SceneObject* object) {
        // A link alone isn't enough: a linked object that shares no side with the tower is left
        // out.
        if (GridAdjacencyRules::AreNeighbors(&centerTower->Object(), object) &&
            std::ranges::count(*targets, Ref(object)) == 0)
            targets->emplace_back(object);
    };
    for (const Ref<ILinkable>& link : centerTower->links)
        if (link) collect(link->GetSceneObject());
    // The dragon is sought on the grid, as it need not be among the links. If it is, collect
    // doesn't take it a second time.
    if (WeaponSkill_ArtificialHeart::CanTreatBasement())
        if (TowerBase* dragon =
                GridUnitAdjacencyUtility::FindAdjacentBasementTower(centerTower->gridUnit.Get()))
            collect(&dragon->Object());

    for (const Ref<SceneObject>& target : targets) {
        // A callback for an earlier target may have destroyed this one.
        if (!target) continue;
        // Either callback may be empty. A tower is then skipped and not offered to onGene.
        if (auto* tower = target->TryGet<TowerBase>()) {
            if (onTower) onTower(tower);
        } else if (auto* gene = target->TryGet<GeneBase>(); gene && onGene) {
            onGene(gene);
        }
    }
}

EntityDataSO* LinkEffectReach::GetData(const SceneObject* object) {
    const auto* item = object ? object->TryGet<FieldItem>() : nullptr;
    return item ? item->GetEntityData() : nullptr;
}

// Obstacles matter only when the source is a gene; for other sources the rules on the two records
// decide alone.
bool LinkEffectReach::CanApply(const SceneObject* source, const SceneObject* target) {
    return LinkEffectTargetRules::CanApply(GetData(source), GetData(target)) &&
           !(source->TryGet<GeneBase>() && IsCutOffFromGenes(target));
}

// The princess's gun merely passes the bones: it counts as standing in the dragon's place, which they never
// cut off.
bool LinkEffectReach::IsCutOffFromGenes(const SceneObject* target) {
    // The quick look at the box comes before the search for neighbours and answers for obstacles
    // of any kind, so HasAdjacentObstacle still has to find the one that counts here.
    const auto* tower = target ? target->TryGet<TowerBase>() : nullptr;
    return tower && !tower->IsBasement() && !tower->IsWall() &&
           !PocketDimensionAdjacency::IsPrincessWeapon(target) && MayTouchAnObstacle(tower->gridUnit.Get()) &&
           BiomeObstacleBehaviour::HasAdjacentObstacle(tower->gridUnit.Get(), "O_Remains");
}

}  // namespace game
