/*
 * Turns the answers of an IGridDropRules into one GridDropAction by asking them in a fixed order,
 * and tells which unit ids may not be rotated.
 */
#include "field/grid/grid_drop.h"

#include "engine/base/error.h"
#include "field/entities/base_register.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

GridDropAction GridDropResolver::Resolve(IGridDropRules* rules) {
    if (!rules) ThrowArgumentNull("rules");
    if (rules->CanSell()) return GridDropAction::Sell;
    if (rules->CanStore()) return GridDropAction::Store;
    if (rules->CanPlace() && rules->CanCombine()) return GridDropAction::Combine;
    // Asked only once sale, storage and combining are out, because this call makes the rules keep
    // a target. A coating can win even where CanPlace is false.
    if (rules->TryResolveCoatingTarget()) return GridDropAction::Coat;
    return rules->CanPlace() ? GridDropAction::Place : GridDropAction::Reject;
}

bool RotationLockedGridUnitHelper::IsRotationLockedUnitId(std::string_view unitId) {
    if (GuardTowerRules::IsGuardFamilyTowerId(unitId) && !NewMetaSkillRuntime::AllowGuardPlacementRotation())
        return true;
    return unitId == ElectronicScaleId || BaseRegister::IsDragonTowerId(unitId);
}

}  // namespace game
