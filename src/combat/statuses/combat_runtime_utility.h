#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

namespace engine {
class SceneObject;
}

namespace game {

class EnemyBase;
class GridUnit;
class TowerBase;
struct BulletInfo;

// Small rules that the combat services share. Whatever is missing gives 0, false or null.
struct CombatRuntimeUtility {
    // Adds the amount, and tells how many whole thresholds that makes; the rest stays.
    static std::int32_t ConsumeThreshold(std::int64_t& accumulated, std::int32_t amount,
                                         std::int32_t threshold);
    static std::int32_t SaturatingMultiply(std::int32_t value, std::int32_t multiplier);
    // The dragon and obstacles get nothing.
    static void AddArmorToSelfAndAdjacent(TowerBase* tower, std::int32_t armor);
    static std::int32_t GetPoisonStack(const EnemyBase* enemy);
    static bool HasWound(const EnemyBase* enemy);
    static TowerBase* ResolveSourceTower(TowerBase* preferredTower, const BulletInfo* bulletInfo,
                                         SceneObject* sourceObject);
    static std::string BuildSourceKey(std::string_view prefix, const SceneObject* sourceObject);
    static EnemyBase* TryGetEnemy(SceneObject* targetObject);
    // Each once, however many colliders it has.
    static std::vector<Ref<EnemyBase>> FindEnemiesInRadius(Vector3 position, float radius);
    // Replaces what the list holds.
    static void FindEnemiesInRadius(Vector3 position, float radius, std::vector<Ref<EnemyBase>>& enemies);
    static std::int32_t CountEnemiesInRadius(Vector3 position, float radius,
                                             const std::function<bool(const EnemyBase*)>& predicate = {});
    // "Down" as the unit itself sees it, however it was turned.
    static TowerBase* TryGetLocalDownTarget(const SceneObject* sourceObject);
    static Vector2Int GetLocalDownOffset(const GridUnit* unit);
};

struct GameplayRuntimeUtility {
    // A key for virtual coins; each salt gives one object another key.
    static std::int32_t BuildSourceKey(const SceneObject* sourceObject, std::string_view salt = {});
    static std::string BuildEffectId(std::string_view idBase, const SceneObject* sourceObject,
                                     const SceneObject* targetObject = nullptr);
    static std::int32_t UpdateVirtualCoin(std::int32_t& registeredCoin, std::int32_t sourceKey,
                                          std::int32_t desiredCoin, std::int32_t sourceOwnerId);
    static void ClearVirtualCoin(std::int32_t& registeredCoin, std::int32_t sourceKey);
    static void ShowSpikeFloatingText(Vector3 position, std::int32_t delta);
    static void ShowStatFloatingText(SceneObject* unitObject, std::string_view localizedKey, float delta,
                                     std::string_view suffix = {});
    // With one decimal, and without it when it is 0.
    static std::string FormatFloatingValue(float value);
    static bool IsCombat();
};

}  // namespace game
