#include "mechanics/towers/charge_acceleration_rules.h"

#include "field/entities/gene_base.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/links/grid_adjacency_rules.h"

namespace game {

namespace {

bool CanCharge(const GeneBase* gene) {
    return gene && !gene->IsDead() && !gene->IsMortgaged();
}

}  // namespace

bool ChargeAccelerationRules::CanAffectChargingTower(const TowerBase* tower) {
    return tower && tower->attackSolver && tower->IsCharging();
}

void ChargeAccelerationRules::AccelerateTower(TowerBase* tower, float seconds) {
    if (CanAffectChargingTower(tower)) tower->attackSolver->ReceiveCharge(seconds);
}

void ChargeAccelerationRules::AccelerateAdjacentChargingItems(SceneObject* resonator, float seconds) {
    const GeneBase* gene = resonator ? resonator->TryGet<GeneBase>() : nullptr;
    if (seconds <= 0 || !CanCharge(gene)) return;
    for (const Ref<ILinkable>& link : gene->links) {
        SceneObject* object = link ? link->GetSceneObject() : nullptr;
        if (!object || object == resonator || !GridAdjacencyRules::AreNeighbors(resonator, object) ||
            LinkEffectReach::IsCutOffFromGenes(object))
            continue;
        if (auto* tower = object->TryGet<TowerBase>())
            AccelerateTower(tower, seconds);
        else if (auto* item = object->TryGet<GeneBase>(); CanCharge(item) && item->EconomyCharge())
            item->EconomyCharge()->Accelerate(object, seconds);
    }
}

bool ChargeAccelerationRules::IsObjectInLocalUpDirection(const SceneObject* origin,
                                                         const SceneObject* target) {
    if (!origin || !target) return false;
    const GridUnit* unit = origin->TryGet<GridUnit>();
    return IsGridUnitInLocalDirection(unit, PocketDimensionAdjacency::GetEffectiveGrid(target),
                                      GetLocalUpOffset(unit));
}

bool ChargeAccelerationRules::IsLinkInLocalVerticalDirection(const GridUnit* owner, const ILinkable* link) {
    if (!link || !link->GetSceneObject()) return false;
    const GridUnit* target = PocketDimensionAdjacency::GetEffectiveGrid(link->GetSceneObject());
    return IsGridUnitInLocalDirection(owner, target, GetLocalUpOffset(owner)) ||
           IsGridUnitInLocalDirection(owner, target, GetLocalDownOffset(owner));
}

bool ChargeAccelerationRules::IsGridUnitInLocalDirection(const GridUnit* origin, const GridUnit* target,
                                                         Vector2Int offset) {
    const std::vector<Vector2Int> targetCells = GridUnitManager::GetMapGridPosList(target);
    return std::ranges::any_of(GridUnitManager::GetMapGridPosList(origin), [&](Vector2Int cell) {
        return std::ranges::count(targetCells, cell + offset) > 0;
    });
}

Vector2Int ChargeAccelerationRules::GetLocalUpOffset(const GridUnit* unit) {
    constexpr Vector2Int kUpByQuarterTurns[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
    const int turns = unit && unit->CellsGroup() ? unit->GetRotationTimes() : 0;
    return kUpByQuarterTurns[(turns % 4 + 4) % 4];
}

Vector2Int ChargeAccelerationRules::GetLocalDownOffset(const GridUnit* unit) {
    const Vector2Int up = GetLocalUpOffset(unit);
    return {-up.x, -up.y};
}

}  // namespace game
