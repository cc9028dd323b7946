/*
 * Answers questions about guard towers from a fixed table and from the live state of the towers
 * passed in, and keeps no state of its own. The rules tell which towers belong to the family,
 * which links count as neighbours and which towers can be linked as weapons. The runtime queries
 * find where a tower and its phantoms are now, asking the formation and phantom registries that
 * the tower gives access to.
 */
#include "mechanics/towers/guard_tower_rules.h"

#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/guard_formation_service.h"
#include "mechanics/towers/guard_phantom_registry.h"
#include "mechanics/towers/guard_runtime_configuration.h"
#include "skills/skill_utils.h"

#include <algorithm>

namespace game {
namespace {

using enum GuardKind;
using enum GuardTraits::Phantoms;
using Tag = GuardTraits::TagRule;

constexpr bool kMarks = true;
// Fields left out at the end of a row take their defaults: no phantoms, no marks, no tag rule. An
// empty Tag{} is not the same as none, as it gives the guard a rule without a secondary tag. By
// the default values, three neighbours of a cyber shepherd give 1.5, while a sentry overlord needs
// three together for a single 1.
constexpr GuardTraits kGuards[] = {
    {"T_StdSentry", StdSentry, "StdSentry_Base"},
    {"T_ShadowSentry", ShadowSentry, "ShadowSentry_Base", Timed},
    {"T_ShadowHunter", ShadowHunter, "ShadowHunter_Base", Timed, !kMarks, Tag{}},
    {"T_Commander", Commander, "Commander_Base", None, kMarks},
    {"T_SentryOverlord", SentryOverlord, "SentryOverlord_Base", None, kMarks, Tag{EItemTag::None, 3, 1}},
    {"T_CyberShepherd", CyberShepherd, "CyberShepherd_Base", None, !kMarks, Tag{EItemTag::Mana, 0, 0.5f}},
    {"T_BlastMarshal", BlastMarshal, "BlastMarshal_Base", None, kMarks, Tag{EItemTag::Explosive}},
    {"T_FrostEffigy", FrostEffigy, "FrostEffigy_Base", OnTrigger, !kMarks, Tag{EItemTag::Freeze, 3}},
    {"T_BastionMarshal", BastionMarshal, "BastionMarshal_Base", None, kMarks, Tag{EItemTag::Defend}},
    {"T_BloodboundSentry", BloodboundSentry, "BloodboundSentry_Base", Timed, !kMarks,
     Tag{EItemTag::Blood, 3}},
    {"T_GroveWarden", GroveWarden, "GroveWarden_Base", OnTrigger, !kMarks, Tag{EItemTag::Nature, 3}},
    {"T_PrismMarshal", PrismMarshal, "PrismMarshal_Base", Timed, !kMarks, Tag{EItemTag::Laser}},
};

}  // namespace

// The id must match exactly. The result points into the constant table, so it stays valid and
// configurations can hold a reference to it.
const GuardTraits* GuardTraits::Find(std::string_view id) {
    const auto* guard = std::ranges::find(kGuards, id, &GuardTraits::id);
    return guard == std::end(kGuards) ? nullptr : guard;
}

bool GuardTowerRules::IsGuardFamilyTowerId(std::string_view id) {
    return GuardTraits::Find(id) != nullptr;
}

bool GuardTowerRules::IsGuardFamilyTower(const TowerBase* tower) {
    // A tower without data is judged by its specified id.
    return tower && IsGuardFamilyTowerId(tower->Data() ? tower->Data()->ID : tower->specifiedID);
}

bool GuardTowerRules::IsAdjacentLink(const GridUnit* towerGridUnit, const ILinkable* link) {
    return link && GridUnitAdjacencyUtility::AreAdjacentNoAlloc(
                       towerGridUnit, PocketDimensionAdjacency::GetEffectiveGrid(link->GetSceneObject()));
}

std::int32_t GuardTowerRules::CountAdjacentGuardFamilyItems(const TowerBase* tower) {
    if (!tower) return 0;
    const GridUnit* unit = PocketDimensionAdjacency::GetEffectiveGrid(&tower->Object());
    // IsAdjacentLink has to come first, because it turns down an empty link before that is
    // dereferenced. A link to something other than a tower yields null, which the family test
    // rejects.
    return static_cast<std::int32_t>(std::ranges::count_if(tower->links, [&](const Ref<ILinkable>& link) {
        return IsAdjacentLink(unit, link.Get()) &&
               IsGuardFamilyTower(link->GetSceneObject()->TryGet<TowerBase>());
    }));
}

bool GuardTowerRules::IsLinkableWeaponTower(const TowerBase* tower) {
    return tower && !tower->IsDead() && tower->Data() && tower->Object().IsActive() && !tower->IsBasement() &&
           tower->Data()->ItemType != static_cast<std::int32_t>(EItemType::DIABLE) && !tower->IsMortgaged() &&
           !SkillUtils::IsWallTower(tower);
}

std::optional<Vector2> GuardTowerRuntimeQuery::TryGetDynamicTowerPosition(const TowerBase* tower) {
    // The result is empty without a tower, a registry or a formation, and also when the formation
    // has no position to give.
    const GuardFormationService* formation =
        tower && tower->GuardFormations() ? tower->GuardFormations()->TryGet(tower) : nullptr;
    return formation ? formation->TryGetCurrentWorldPosition() : std::nullopt;
}

Vector2 GuardTowerRuntimeQuery::GetTowerPosition(const TowerBase* tower) {
    if (!tower) return {};
    const auto body = TryGetDynamicTowerPosition(tower);
    // The formation's position wins over the transform.
    return body ? *body : GetPhysicalPosition(*tower);
}

// The body of a tower that is being dragged catches up only at the next physics step, so the transform is
// read.
Vector2 GuardTowerRuntimeQuery::GetPhysicalPosition(const TowerBase& tower) {
    return tower.Transform().Position().XY();
}

void GuardTowerRuntimeQuery::AppendActiveShadowPhantomSnapshots(
    const TowerBase* tower, std::vector<GuardShadowPhantomSnapshot>& results) {
    // Entries are added behind those already in the list, which lets the shepherd put its own
    // position there first.
    if (tower && tower->GuardPhantoms()) tower->GuardPhantoms()->AppendSnapshots(tower, results);
}

}  // namespace game
