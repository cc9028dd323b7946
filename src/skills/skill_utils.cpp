#include "skills/skill_utils.h"

#include "combat/statuses/wound_runtime_service.h"
#include "engine/base/numbers.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "skills/new_meta_skill_helpers.h"

#include <algorithm>

namespace game {
namespace {

template <class Item>
bool Carries(const Item* item, EItemTag tag) {
    return item && (item->HasTag(tag) || (item->Data() && SkillUtils::HasItemTag(item->Data()->Tags, tag)));
}

bool IsLivingItemWithTag(const GridUnit& unit, EItemTag tag) {
    if (const TowerBase* tower = unit.TryGet<TowerBase>()) return !tower->IsDead() && Carries(tower, tag);
    const GeneBase* gene = unit.TryGet<GeneBase>();
    return gene && !gene->IsDead() && Carries(gene, tag);
}

}  // namespace

bool SkillUtils::IsWallTower(const TowerBase* tower) {
    return tower && tower->IsWall();
}

bool SkillUtils::IsAttackableTower(const TowerBase* tower) {
    return NewMetaSkillHelpers::IsOnField(tower) && tower->attackSolver && tower->UnitState() &&
           !ApproximatelyZero(tower->ReadPropertyValue(EUnitProperty::AttackSpeed));
}

bool SkillUtils::HasItemTag(std::span<const EItemTag> tags, EItemTag tag) {
    return std::ranges::find(tags, tag) != tags.end();
}

bool SkillUtils::HasItemTag(const TowerBase* tower, EItemTag tag) {
    return Carries(tower, tag);
}

bool SkillUtils::HasItemTag(const GeneBase* gene, EItemTag tag) {
    return Carries(gene, tag);
}

bool SkillUtils::AreGridUnitsAdjacent(GridUnit* a, GridUnit* b) {
    return LinkManager::AreAdjacent(a, b);
}

std::int32_t SkillUtils::CountAdjacentUnitsWithTag(GridUnit* origin, EItemTag tag) {
    if (!origin) return 0;
    const auto neighbours = PocketDimensionAdjacency::GetNeighborUnits(&origin->Object());
    return static_cast<std::int32_t>(std::ranges::count_if(
        neighbours, [&](const GridUnit* unit) { return IsLivingItemWithTag(*unit, tag); }));
}

void SkillUtils::TryCollectAdjacentUnit(Vector2Int gridPosition, const GridUnit* origin,
                                        std::vector<GridUnit*>& units) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    const GridTile* tile = map ? map->GetTileByGridPos(gridPosition) : nullptr;
    GridUnit* unit = tile ? tile->gridUnit.Get() : nullptr;
    if (unit && unit != origin && std::ranges::count(units, unit) == 0) units.push_back(unit);
}

std::int32_t SkillUtils::GetWoundStack(EnemyBase* enemy) {
    return enemy && enemy->Wounds() ? enemy->Wounds()->GetWoundStack(enemy) : 0;
}

}  // namespace game
