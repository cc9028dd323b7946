#include "core/content/entity_data.h"
#include "economy/combinable_unit.h"
#include "economy/combination_displays.h"
#include "economy/combination_manager.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "field/entities/entity_with_data.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_map_path_finder.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "run/modes/survivor_weapon_slot.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(CombinableUnit)
    .Field("isPlayerTaken", &CombinableUnit::isPlayerTaken)
    .Field("isPlaced", &CombinableUnit::isPlaced)
    .Field("onlyRegister", &CombinableUnit::onlyRegister);
REGISTER_TYPE(ShopCombinableUnit).Base<CombinableUnit>();

namespace {

using Units = CombinationManager::Units;

template <class T>
void Unlist(std::vector<Ref<T>>& list, const T* member) {
    std::erase_if(list, [&](const Ref<T>& listed) { return !listed || listed == member; });
}

// For each ingredient in turn, the first of the units that has its id and isn't taken yet.
Units TakeIngredients(const CombinableData& recipe, Units units) {
    Units taken;
    for (const std::string& id : recipe.sourceIDs) {
        const auto found = std::ranges::find(units, id, &CombinableUnit::ID);
        if (found == units.end()) continue;
        taken.push_back(*found);
        units.erase(found);
    }
    return taken;
}

}  // namespace

void CombinableUnit::OnStart() {
    if (entityId_.empty()) Init();
}

void CombinableUnit::Init() {
    if (!onlyRegister) {
        const auto* entity = TryGet<EntityWithData>();
        const EntityDataSO* record = entity ? entity->GetEntityData() : nullptr;
        if (!record) return;
        entityId_ = record->ID;
    }
    Register();
}

void CombinableUnit::Register() {
    if (SurvivorWeaponSlot::IsHeld(&Object())) return;
    manager_ = CombinationManager::TryGetExisting();
    if (!manager_) return;
    manager_->CheckCombinationWhenSpawn(this);
    if (isPlayerTaken) manager_->PlayerTakenUnits.emplace_back(this);
}

void CombinableUnit::OnDestroy() {
    if (!manager_) return;
    manager_->CheckCombinationWhenDestroy(this);
    Unlist(manager_->PlayerTakenUnits, this);
}

void CombinableUnit::OnOverlayMouseEnter() {
    if (manager_ && manager_->CanShowHoverTip && GameplayInputGate::CanHandleGameplayHover())
        manager_->CheckCombinationWhenHover(this);
}

void CombinableUnit::OnOverlayMouseExit() {
    if (manager_ && manager_->CanShowHoverTip) manager_->ClearCombinationWhenHover();
}

void CombinationManager::CheckCombinationWhenSpawn(CombinableUnit* unit) {
    if (!unit || unit->ID().empty() || SurvivorWeaponSlot::IsHeld(&unit->Object())) return;
    allUnits_.emplace_back(unit);
    for (const auto& other : allUnits_)
        if (other && ArePartners(unit->ID(), other->ID())) SetCombinationWhenChanged(unit, other.Get());
}

void CombinationManager::CheckCombinationWhenDestroy(CombinableUnit* unit) {
    Unlist(allUnits_, unit);
    if (!unit || !partners_.Contains(unit->ID())) return;
    for (const auto& left : allUnits_) {
        const auto isPartner = [&](const auto& other) {
            return other != left && ArePartners(left->ID(), other->ID());
        };
        if (std::ranges::none_of(allUnits_, isPartner)) left->SetSpawnTip(false);
    }
    ClearCombinationWhenHover();
    ClearCombinationWhenPlace(unit);
}

void CombinationManager::CheckCombinationWhenChanged() {
    ClearCombinationWhenChanged();
    for (const auto& main : allUnits_) {
        if (!main || !CheckUnitIsMain(main->ID())) continue;
        for (const auto& sub : allUnits_)
            if (sub && ArePartners(main->ID(), sub->ID())) SetCombinationWhenChanged(main.Get(), sub.Get());
    }
}

void CombinationManager::ClearCombinationWhenChanged() {
    for (const auto& unit : allUnits_)
        if (unit) unit->SetSpawnTip(false);
}

void CombinationManager::SetCombinationWhenChanged(CombinableUnit* main, CombinableUnit* sub) {
    main->SetSpawnTip(true);
    sub->SetSpawnTip(true);
}

void CombinationManager::CheckCombinationWhenHover(CombinableUnit* unit) {
    if (!unit || !unit->Object().IsActive() || SurvivorWeaponSlot::IsHeld(&unit->Object())) return;
    // Cement and tentacles hold a unit where it is.
    if (ObstaclePlacementRules::IsCombinationBlocked(unit)) return;
    const auto* hand = GridUnitPlaceHolder::TryGetExisting();
    const CombinableUnit* dragged = hand ? hand->GetSelectedCombinableUnit() : nullptr;
    for (const auto& other : allUnits_)
        if (other && other != dragged && ArePartners(unit->ID(), other->ID()) &&
            !ObstaclePlacementRules::IsCombinationBlocked(other.Get()))
            SetCombinationWhenHover(unit, other.Get());
}

void CombinationManager::SetCombinationWhenHover(CombinableUnit* main, CombinableUnit* sub) {
    main->SetHoverTip(true);
    sub->SetHoverTip(true);
    // An item that combines with its own kind is among its own partners, but needs no line to itself.
    if (displayer_ && main != sub && sub->Object().IsActive() && CheckCanShowHoverWhenNear(main, sub))
        displayer_->DrawHoverTip(main->Object(), sub->Object());
}

bool CombinationManager::CheckCanShowHoverWhenNear(CombinableUnit* main, CombinableUnit* sub) const {
    if (!CheckUnitIsMain(main->ID())) std::swap(main, sub);
    return std::ranges::none_of(combinationGroups_, [&](const Ref<CombinationPlaceGroup>& group) {
        return group &&
               (group->Contains(sub) ||
                (group->Contains(main) && std::ranges::count(group->GetRequiredIds(), sub->ID()) == 0));
    });
}

void CombinationManager::ClearCombinationWhenHover() {
    for (const auto& unit : allUnits_)
        if (unit) unit->SetHoverTip(false);
    if (displayer_) displayer_->ClearHoverTip();
}

void CombinationManager::ClearCombinationWhenHover(CombinableUnit* unit) {
    if (displayer_ && unit) displayer_->ClearHoverTip(&unit->Object());
}

void CombinationManager::ClearCombinationWhenHover(CombinableUnit* first, CombinableUnit* second) {
    if (displayer_ && first && second) displayer_->ClearHoverTip(&first->Object(), &second->Object());
}

void CombinationManager::ReplaceHoverTarget(CombinableUnit* /*oldUnit*/, CombinableUnit* newUnit) {
    ClearCombinationWhenHover();
    CheckCombinationWhenHover(newUnit);
}

void CombinationManager::CheckCombinationWhenPlace(CombinableUnit* unit) {
    if (unit && CheckUnitIsMain(unit->ID())) CheckCombinationWhenPlaceAndIsMain(*unit);
}

Routine CombinationManager::CheckAllMainUnitCombinationsCor() {
    co_await NextFrame();
    for (std::size_t i = 0; i < allUnits_.size(); ++i) {
        if (!allUnits_[i] || !CheckUnitIsMain(allUnits_[i]->ID())) continue;
        CheckCombinationWhenPlaceAndIsMain(*allUnits_[i]);
        co_await NextFrame();
    }
}

// A complete recipe wins over one of which at least two ingredients are there.
void CombinationManager::CheckCombinationWhenPlaceAndIsMain(CombinableUnit& unit) {
    const auto* indexes = recipeIndexes_.Find(unit.ID());
    const Units nearby = unit.isPlaced && indexes ? GetNeighbors(unit) : Units();
    if (nearby.empty()) return;
    for (const bool mustBeComplete : {true, false}) {
        for (const std::int32_t index : *indexes) {
            const CombinableData& recipe = recipes_[static_cast<std::size_t>(index)];
            const Units taken = TakeIngredients(recipe, nearby);
            if (IsItemUnlocked(recipe.targetID) &&
                taken.size() >= (mustBeComplete ? recipe.sourceIDs.size() : 2))
                return SetCombinationWhenPlace(recipe, taken);
        }
    }
}

// The unit itself, then the neighbours that are in a group, then the others. Empty without neighbours.
Units CombinationManager::GetNeighbors(CombinableUnit& unit) const {
    auto* gridUnit = unit.TryGet<GridUnit>();
    auto* map = GridMapManager::TryGetExisting();
    if (!gridUnit || !map) return {};
    Units nearby;
    for (const auto& neighbor : map->PathFinder()->FindNeighborUnits(gridUnit))
        if (auto* other = neighbor->TryGet<CombinableUnit>(); other && !other->ID().empty())
            nearby.push_back(other);
    std::ranges::stable_partition(
        nearby, [this](auto* other) { return GetCombinationGroupWithUnit(other) != nullptr; });
    if (!nearby.empty()) nearby.insert(nearby.begin(), &unit);
    return nearby;
}

void CombinationManager::SetCombinationWhenPlace(const CombinableData& recipe, const Units& units) {
    if (!placeGroupTemplate || !displayer_) return;
    ClearCombinationWhenPlace(units.front());
    auto& group = Instantiate(*placeGroupTemplate, displayer_->Object()).Get<CombinationPlaceGroup>();
    group.Init(recipe, units);
    combinationGroups_.emplace_back(group);
    displayer_->DrawPlaceLine(group);
    for (CombinableUnit* unit : units) ClearCombinationWhenHover(unit);
}

void CombinationManager::ClearCombinationWhenPlace(CombinableUnit* unit) {
    if (!unit) return;
    for (CombinationPlaceGroup* group : GetCombinationGroupsWithUnit(unit)) {
        if (CheckUnitIsMain(unit->ID()) || group->CombinableUnits.size() < 3) {
            RemoveCombinationGroup(group);
        } else {
            group->RemoveUnit(unit);
            if (displayer_) displayer_->RemovePlaceLine(&unit->Object());
        }
    }
}

void CombinationManager::RemoveCombinationGroup(CombinationPlaceGroup* group) {
    Unlist(combinationGroups_, group);
    group->RemoveGroup();
    group->Destroy();
}

CombinationPlaceGroup* CombinationManager::GetCombinationGroupWithUnit(const CombinableUnit* unit) const {
    const auto groups = GetCombinationGroupsWithUnit(unit);
    return groups.empty() ? nullptr : groups.front();
}

std::vector<CombinationPlaceGroup*> CombinationManager::GetCombinationGroupsWithUnit(
    const CombinableUnit* unit) const {
    std::vector<CombinationPlaceGroup*> groups;
    for (const auto& group : combinationGroups_)
        if (group && group->Contains(unit)) groups.push_back(group.Get());
    return groups;
}

}  // namespace game
