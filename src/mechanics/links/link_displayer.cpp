/*
 * Draws links on the board as lines and outlines the units that act on each other by their tags.
 * The link manager's methods here choose what to show: they look up the end cells for a start cell
 * in AllLinksP2P and hand each pair to the displayer, which finds the path and makes one child
 * line for it. Drawing for a unit or for the whole board first removes the old lines and restarts
 * the timer that clears the new ones. Outlines use no lines; they switch the overlay of the units'
 * cells.
 */
#include "mechanics/links/link_displayer.h"

#include "core/vocabulary/item_family.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/line_renderer.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/trap_adjacency_utility.h"

namespace game {

REGISTER_TYPE(LinkPathRenderer)
    .Field("LR", &LinkPathRenderer::LR)
    .Field("TillMulti", &LinkPathRenderer::TillMulti);
REGISTER_TYPE(LinkDisplayer).Field("lineTemplate", &LinkDisplayer::lineTemplate);

namespace {

constexpr float kPathSeconds = 3;

GridUnit* GridUnitOf(const ILinkable* linkable) {
    const SceneObject* object = linkable ? linkable->GetSceneObject() : nullptr;
    return object && object->TryGet<EntityWithData>() ? object->TryGet<GridUnit>() : nullptr;
}

// The ID in the entity's data goes first; SpecifiedID serves an entity without data, and a
// linkable without an entity yields an empty string.
std::string ContentIdOf(const ILinkable& linkable) {
    const SceneObject* object = linkable.GetSceneObject();
    const EntityWithData* entity = object ? object->TryGet<EntityWithData>() : nullptr;
    if (!entity) return {};
    return entity->GetEntityData() ? entity->GetEntityData()->ID : entity->SpecifiedID();
}

// Works in one direction: the tags of `source` must belong to a family that the tower `target`
// lists in Tags_BeAffected. A target that is no tower, or lists none, gives false.
bool CheckTowerAffectedByTags(const ILinkable& source, const ILinkable& target) {
    const auto* tower = dynamic_cast<const TowerBase*>(&target);
    if (!tower) return false;
    return std::ranges::any_of(tower->Tags_BeAffected,
                               [&](EItemTag tag) { return IsOfFamily(source.Tags(), tag); });
}

bool IsMechanicalTagEffectTower(const ILinkable& linkable) {
    return TrapAdjacencyUtility::CountsMechanicalItems(ContentIdOf(linkable));
}

bool CheckMechanicalTagEffectPair(const ILinkable& source, const ILinkable& target) {
    return IsMechanicalTagEffectTower(target) &&
           TrapAdjacencyUtility::IsMechanicalItem(source.Tags(), ContentIdOf(source));
}

// Whether the tags of `source` change what `target` does.
bool ActsOn(const ILinkable& source, const ILinkable& target) {
    return CheckTowerAffectedByTags(source, target) || CheckMechanicalTagEffectPair(source, target);
}

}  // namespace

void LinkPathRenderer::SetPath(std::span<const Vector2Int> path) {
    static const PropertyId kTiling = PropertyIdOf("_Tilling");
    std::vector<Vector3> points;
    for (const Vector2Int cell : path)
        points.emplace_back(GridMapManager::Instance()->GridPosToWorldPos(cell));
    LR->SetPoints(points);
    // The pattern grows with the path: 5 cells at a TillMulti of 2 give a tiling of 10.
    LR->OwnMaterial().SetFloat(kTiling, TillMulti * static_cast<float>(points.size()));
}

void LinkDisplayer::DrawPath(Vector2Int start, Vector2Int end) {
    DrawPath(GridMapManager::Instance()->PathFinder()->FindPath(start, end));
}

void LinkDisplayer::DrawPath(std::span<const Vector2Int> path) {
    if (path.empty()) return GameLog::LogInfo("没有路径");
    Instantiate(lineTemplate->Object(), Vector3{}, Quaternion::Identity(), &Object())
        .Get<LinkPathRenderer>()
        .SetPath(path);
}

void LinkDisplayer::ClearPaths() {
    // Counting down keeps the indexes still to come valid even if Destroy takes the child out at
    // once.
    for (int i = Object().ChildCount() - 1; i >= 0; --i) World().Destroy(Object().Child(i));
}

void LinkDisplayer::SetAutoClear(float seconds) {
    // With a wait of 3 seconds, lines drawn at 0 and again at 2 would otherwise lose the second
    // set at 3, when the first wait ends.
    autoClear_.Stop();
    autoClear_ = StartRoutine(ClearAfter(seconds));
}

Routine LinkDisplayer::ClearAfter(float seconds) {
    co_await Delay(seconds);
    ClearPaths();
}

LinkDisplayer* LinkManager::TryGetDisplayer() const {
    return Object().TryGetBelow<LinkDisplayer>(true);
}

void LinkManager::ClearPaths() {
    if (LinkDisplayer* displayer = TryGetDisplayer()) displayer->ClearPaths();
}

void LinkManager::DrawUnitPath(GridUnit* unit) {
    LinkDisplayer* displayer = TryGetDisplayer();
    if (isDragging_ || !unit || !displayer) return;
    displayer->ClearPaths();
    displayer->SetAutoClear(kPathSeconds);
    const std::vector<Vector2Int> own = GridUnitManager::GetMapGridPosList(unit);

    // A gene shows all the ways that leave it; a tower one way from each cell of its linked units.
    if (unit->TryGet<GeneBase>()) {
        for (const Vector2Int cell : own)
            if (const auto* ends = AllLinksP2P.Find(cell))
                for (const Vector2Int end : *ends) displayer->DrawPath(cell, end);
    } else if (auto* tower = unit->TryGet<TowerBase>()) {
        for (const auto& linked : tower->GetLinks()) {
            for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(GridUnitOf(linked.Get()))) {
                const auto* ends = AllLinksP2P.Find(cell);
                if (!ends) continue;
                // The line starts at the linked unit and stops at the first of its ends that the
                // tower covers. With ends (4,1), (2,2), (2,3) and a tower on (2,2) and (2,3) it
                // goes to (2,2) only.
                if (const auto end = std::ranges::find_first_of(*ends, own); end != ends->end())
                    displayer->DrawPath(cell, *end);
            }
        }
    }
}

void LinkManager::DrawAllPaths() {
    LinkDisplayer* displayer = TryGetDisplayer();
    if (!displayer) return;
    displayer->ClearPaths();
    displayer->SetAutoClear(kPathSeconds);
    for (const auto& [start, ends] : AllLinksP2P)
        for (const Vector2Int end : ends) displayer->DrawPath(start, end);
}

void LinkManager::ShowUnitOutline(GridUnit* unit) {
    ILinkable* linkable = unit ? unit->TryGet<ILinkable>() : nullptr;
    if (!linkable) return;
    unit->CellsGroup()->EnableOverlay();
    // Linked units are outlined only if they also touch this one and the tags act in either
    // direction; those reached over a longer path stay plain.
    for (const auto& linked : linkable->GetLinks())
        if (GridUnit* other = GridUnitOf(linked.Get());
            CheckHasTagEffect(linkable, linked.Get()) && AreAdjacent(unit, other))
            other->CellsGroup()->EnableOverlay();
}

void LinkManager::HideUnitOutline(GridUnit* unit) {
    if (!unit || !unit->CellsGroup()) return;
    unit->CellsGroup()->DisableOverlay();
    // Goes over the links without asking for tags or adjacency, so an outline also goes out when
    // those have changed since it was shown.
    if (auto* linkable = unit->TryGet<ILinkable>())
        for (const auto& linked : linkable->GetLinks())
            if (GridUnit* other = GridUnitOf(linked.Get())) other->CellsGroup()->DisableOverlay();
}

bool LinkManager::AreAdjacent(const GridUnit* first, const GridUnit* second) {
    return GridUnitAdjacencyUtility::AreAdjacentNoAlloc(first, second);
}

bool LinkManager::CheckHasTagEffect(const ILinkable* first, const ILinkable* second) {
    // Either direction will do, so the order of the two does not matter; a null gives false.
    return first && second && (ActsOn(*first, *second) || ActsOn(*second, *first));
}

}  // namespace game
