#pragma once

#include "catalog/damage/damage_info.h"
#include "combat/ability_system/values/handles.h"

#include <functional>
#include <optional>
#include <unordered_map>

namespace game {

class EnemyBase;
class SheepRuntimeService;
struct ProjectileHitRuleSpec;

// How a bomb sheep explodes. The default one is no bomb.
class BombSheepSnapshot {
public:
    float Radius = 0;
    std::int32_t Damage = 0;
    // Of the tower's attack; it counts only where Damage is 0.
    float DamagePercent = 0;
    // In percent: that an enemy in the blast becomes a bomb sheep itself.
    float InfectChance = 0;
    std::string SheepEnemyId = "BombSheep";
    std::string SourceId;
    game::DamageType DamageType = game::DamageType::Normal;

    static BombSheepSnapshot FromHitRule(const ProjectileHitRuleSpec& rule);
    static std::string ResolveSheepSourceId(const TowerBase* tower, const std::string& fallback);
    // Null once the tower has left the fight.
    TowerBase* SourceTower() const;
    // With the tower's attack and id as they are now, so that the bomb outlasts the tower.
    BombSheepSnapshot FreezeForArm() const;

private:
    Ref<TowerBase> sourceTower_;
    EntityHandle sourceEntity_;
};

// The sheep that will explode. The first arming of a life stays, and is given out once.
class BombSheepRegistry {
public:
    bool IsArmed(std::int32_t objectId, EntityHandle entity) const;
    void Arm(const EnemyBase* sheep, const BombSheepSnapshot& snapshot);
    std::optional<BombSheepSnapshot> TryConsume(std::int32_t objectId, EntityHandle entity);
    void Remove(std::int32_t objectId) { entries_.erase(objectId); }
    void Clear() { entries_.clear(); }

private:
    std::unordered_map<std::int32_t, std::pair<EntityHandle, BombSheepSnapshot>> entries_;
};

// What towers add to the chance that their bomb sheep infect others.
class BombSheepInfectionService {
public:
    explicit BombSheepInfectionService(const SheepRuntimeService& runtime) : runtime_(runtime) {}

    // In percent; 0 takes the bonus away.
    void Set(const TowerBase* tower, float chance);
    float Resolve(const TowerBase* tower, float baseChance) const;
    void Remove(std::int32_t objectId) { bonuses_.erase(objectId); }
    void Clear() { bonuses_.clear(); }

private:
    const SheepRuntimeService& runtime_;
    std::unordered_map<std::int32_t, std::pair<EntityHandle, float>> bonuses_;
};

class BombSheepExplosionService {
public:
    explicit BombSheepExplosionService(SheepRuntimeService& runtime) : runtime_(runtime) {}

    // Those whom it infects are spared the blast.
    void ExplodeAndInfect(SceneObject* fallbackSource, Vector3 position, const BombSheepSnapshot& snapshot);

private:
    void Infect(Vector2 center, float radius, const BombSheepSnapshot& snapshot,
                const std::function<void(EnemyBase*)>& onTransformed, std::vector<SceneObject*>& infected);

    SheepRuntimeService& runtime_;
};

}  // namespace game
