/*
 * Gives the combat services shared helpers: whole-number arithmetic kept inside the damage range,
 * lookups from scene objects to towers and enemies, keys built from instance ids, virtual coin
 * entries and floating text. It holds no state of its own; running totals and registered coins
 * belong to the caller, who passes them in by reference. The smaller helpers carry the larger
 * ones: counting enemies goes through the radius search, effect ids through the text source key,
 * and stat texts through one function that picks the buff or debuff look.
 */
#include "combat/statuses/combat_runtime_utility.h"

#include <algorithm>
#include <cmath>

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/poison_runtime_service.h"
#include "combat/statuses/wound_runtime_service.h"
#include "core/language/localization_kit.h"
#include "economy/virtual_coin_manager.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "field/bullets/bullet_info.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/links/link_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"

namespace game {
namespace {

constexpr std::string_view kFloatingTextTable = "FloatingText";

// A missing object counts as id 0, so keys built without an object all share that id.
std::int32_t IdOf(const SceneObject* object) {
    return object ? object->InstanceId() : 0;
}

void ShowStatText(Vector3 position, const std::string& text, bool isBuff) {
    FloatingTextManager* texts = FloatingTextManager::TryGetExisting();
    if (!texts) return;
    if (isBuff)
        texts->ShowStatBuffChange(position, text);
    else
        texts->ShowStatDebuffChange(position, text);
}

}  // namespace

// With 7 accumulated, an amount of 6 and a threshold of 5, the total is 13: the call returns 2 and
// leaves 3. An amount below 1 leaves the accumulated value untouched.
std::int32_t CombatRuntimeUtility::ConsumeThreshold(std::int64_t& accumulated, std::int32_t amount,
                                                    std::int32_t threshold) {
    if (amount < 1) return 0;
    const std::int64_t total = accumulated + amount;
    // A threshold below 1 counts as 1, which keeps the division from failing on 0; then nothing is
    // left over.
    const std::int64_t step = std::max(threshold, 1);
    accumulated = total % step;
    // The clamp limits just the returned count. The remainder is already stored, so thresholds
    // above the limit are dropped and not carried over.
    return DamageIntMath::ClampToDamageInt(total / step);
}

// The product is taken in 64 bits, so it can't overflow before the clamp. Either factor below 1
// gives 0, so two negatives don't make a positive.
std::int32_t CombatRuntimeUtility::SaturatingMultiply(std::int32_t value, std::int32_t multiplier) {
    return value < 1 || multiplier < 1 ? 0
                                       : DamageIntMath::ClampToDamageInt(std::int64_t{value} * multiplier);
}

// The tower itself gets the armor before any check of unit type; those checks apply to the
// neighbours.
void CombatRuntimeUtility::AddArmorToSelfAndAdjacent(TowerBase* tower, std::int32_t armor) {
    if (armor < 1 || !tower) return;
    tower->AddArmor(armor);
    // The list starts with the tower's own unit, so a neighbour list that names it, or names a
    // wide unit twice, doesn't give armor twice.
    std::vector<const GridUnit*> handled{tower->gridUnit.Get()};
    for (GridUnit* unit : PocketDimensionAdjacency::GetNeighborUnits(&tower->Object())) {
        if (!unit || unit->UnitType() == GridUnitType::Basement ||
            unit->UnitType() == GridUnitType::Obstacle || std::ranges::find(handled, unit) != handled.end())
            continue;
        handled.push_back(unit);
        if (auto* item = unit->Object().TryGet<FieldItem>(); item && !item->IsDead()) item->AddArmor(armor);
    }
}

std::int32_t CombatRuntimeUtility::GetPoisonStack(const EnemyBase* enemy) {
    const PoisonRuntimeService* poison = enemy ? enemy->PoisonRuntime() : nullptr;
    return poison ? poison->GetPoisonStack(enemy) : 0;
}

bool CombatRuntimeUtility::HasWound(const EnemyBase* enemy) {
    const WoundRuntimeService* wounds = enemy ? enemy->Wounds() : nullptr;
    return wounds && wounds->GetWoundStack(enemy) > 0;
}

// The given tower wins, then the tower that the bullet came from, then the source object. A bullet
// whose source has no tower doesn't end the search.
TowerBase* CombatRuntimeUtility::ResolveSourceTower(TowerBase* preferredTower, const BulletInfo* bulletInfo,
                                                    SceneObject* sourceObject) {
    if (preferredTower) return preferredTower;
    if (bulletInfo && bulletInfo->sourceObj)
        if (auto* tower = bulletInfo->sourceObj->TryGet<TowerBase>()) return tower;
    return sourceObject ? sourceObject->TryGet<TowerBase>() : nullptr;
}

// The prefix "Burn" and the instance id 42 give "Burn_42".
std::string CombatRuntimeUtility::BuildSourceKey(std::string_view prefix, const SceneObject* sourceObject) {
    return std::string(prefix) + '_' + std::to_string(IdOf(sourceObject));
}

EnemyBase* CombatRuntimeUtility::TryGetEnemy(SceneObject* targetObject) {
    return targetObject ? targetObject->TryGetAbove<EnemyBase>() : nullptr;
}

std::vector<Ref<EnemyBase>> CombatRuntimeUtility::FindEnemiesInRadius(Vector3 position, float radius) {
    std::vector<Ref<EnemyBase>> enemies;
    FindEnemiesInRadius(position, radius, enemies);
    return enemies;
}

void CombatRuntimeUtility::FindEnemiesInRadius(Vector3 position, float radius,
                                               std::vector<Ref<EnemyBase>>& enemies) {
    // Cleared before the checks, so a radius of 0 or missing physics leaves an empty list and not
    // the last result.
    enemies.clear();
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (radius <= 0 || !physics) return;
    ScratchList<Ref<LightCollider2D>> colliders;
    physics->Queries().OverlapCircle({position.x, position.y}, radius, LayerMask{Layers::kEnemy}, *colliders);
    for (const Ref<LightCollider2D>& collider : colliders) {
        // Several colliders can lead to one enemy. The search through the result keeps the first
        // and holds the order in which the query gave them.
        EnemyBase* enemy = collider ? TryGetEnemy(&collider->Object()) : nullptr;
        if (enemy && std::ranges::find(enemies, enemy, &Ref<EnemyBase>::Get) == enemies.end())
            enemies.emplace_back(enemy);
    }
}

// An empty predicate counts all the enemies found; it has to be tested first, because calling an
// empty std::function throws.
std::int32_t CombatRuntimeUtility::CountEnemiesInRadius(
    Vector3 position, float radius, const std::function<bool(const EnemyBase*)>& predicate) {
    ScratchList<Ref<EnemyBase>> enemies;
    FindEnemiesInRadius(position, radius, *enemies);
    const auto counts = [&](const Ref<EnemyBase>& enemy) { return !predicate || predicate(enemy.Get()); };
    return static_cast<std::int32_t>(std::ranges::count_if(*enemies, counts));
}

Vector2Int CombatRuntimeUtility::GetLocalDownOffset(const GridUnit* unit) {
    // The index is the number of quarter turns, wrapped by & 3: 5 turns read entry 1, {-1, 0}, and
    // -1 reads entry 3, {1, 0}. A unit without a cells group counts as not turned.
    static constexpr Vector2Int kDownAfterTurns[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};
    return kDownAfterTurns[unit && unit->CellsGroup() ? unit->GetRotationTimes() & 3 : 0];
}

TowerBase* CombatRuntimeUtility::TryGetLocalDownTarget(const SceneObject* sourceObject) {
    const GridMapManager* grid = GridMapManager::TryGetExisting();
    const GridUnit* unit = sourceObject ? sourceObject->TryGet<GridUnit>() : nullptr;
    if (!grid || !unit) return nullptr;
    const Vector3 position = unit->Transform().Position();
    const GridTile* tile =
        grid->GetTileByGridPos(grid->WorldPosToGridPos({position.x, position.y}) + GetLocalDownOffset(unit));
    // The tile one step down can still belong to the unit itself when it covers several cells;
    // that counts as no target.
    return tile && tile->gridUnit && tile->gridUnit.Get() != unit
               ? tile->gridUnit->Object().TryGet<TowerBase>()
               : nullptr;
}

// The arithmetic is unsigned, so a large id wraps around instead of overflowing a signed number.
// Id 10 without a salt gives 3970. std::hash promises equal results only within one run of the
// program, so a salted key holds just for that run.
std::int32_t GameplayRuntimeUtility::BuildSourceKey(const SceneObject* sourceObject, std::string_view salt) {
    std::uint32_t key = static_cast<std::uint32_t>(IdOf(sourceObject)) * 397u;
    if (!salt.empty()) key ^= static_cast<std::uint32_t>(std::hash<std::string_view>()(salt));
    return static_cast<std::int32_t>(key);
}

// The base "Slow" with source 12 and target 30 gives "Slow_12_30", and without a target "Slow_12".
std::string GameplayRuntimeUtility::BuildEffectId(std::string_view idBase, const SceneObject* sourceObject,
                                                  const SceneObject* targetObject) {
    const std::string id = CombatRuntimeUtility::BuildSourceKey(idBase, sourceObject);
    return targetObject ? CombatRuntimeUtility::BuildSourceKey(id, targetObject) : id;
}

std::int32_t GameplayRuntimeUtility::UpdateVirtualCoin(std::int32_t& registeredCoin, std::int32_t sourceKey,
                                                       std::int32_t desiredCoin, std::int32_t sourceOwnerId) {
    // A negative wish becomes 0. The caller's value is written before the manager is called, so
    // whatever that call sets off reads the new number.
    const std::int32_t coins = registeredCoin = std::max(0, desiredCoin);
    VirtualCoinManager::SetSourceValue(sourceKey, coins, sourceOwnerId);
    return coins;
}

void GameplayRuntimeUtility::ClearVirtualCoin(std::int32_t& registeredCoin, std::int32_t sourceKey) {
    VirtualCoinManager::Unregister(sourceKey);
    registeredCoin = 0;
}

void GameplayRuntimeUtility::ShowSpikeFloatingText(Vector3 position, std::int32_t delta) {
    if (delta == 0) return;
    // A negative number brings its own minus sign, so just the plus has to be added.
    const std::string label = LocalizationKit::GetLocalizedText(kFloatingTextTable, "Spike");
    ShowStatText(position, label + (delta > 0 ? " +" : " ") + std::to_string(delta), delta > 0);
}

void GameplayRuntimeUtility::ShowStatFloatingText(SceneObject* unitObject, std::string_view localizedKey,
                                                  float delta, std::string_view suffix) {
    if (!unitObject || ApproximatelyZero(delta)) return;
    // The sign is written here, so the number goes in without one. A delta of 1.25 shows as "
    // +1.2", because halves round to the even digit.
    const std::string text = LocalizationKit::GetLocalizedText(kFloatingTextTable, localizedKey) +
                             (delta > 0 ? " +" : " -") + FormatFloatingValue(std::abs(delta)) +
                             std::string(suffix);
    // With a link manager the text goes through it, together with the unit; otherwise it appears
    // straight at the unit's position.
    if (LinkManager* links = LinkManager::TryGetExisting())
        links->ShowAuxiliaryStatChange(unitObject, text, delta > 0);
    else
        ShowStatText(unitObject->Transform().Position(), text, delta > 0);
}

std::string GameplayRuntimeUtility::FormatFloatingValue(float value) {
    const std::int64_t tenths = ToInt64(RoundHalfToEven(std::abs(value) * 10));
    // The minus depends on the rounded value, so -0.04 gives "0" and not "-0".
    std::string text = (value < 0 && tenths != 0 ? "-" : "") + std::to_string(tenths / 10);
    if (tenths % 10 != 0) text += '.' + std::to_string(tenths % 10);
    return text;
}

bool GameplayRuntimeUtility::IsCombat() {
    return LevelManager::CurrentState() == LevelState::Combat;
}

}  // namespace game
