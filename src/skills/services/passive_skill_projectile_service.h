#pragma once

#include "core/prelude.h"
#include "engine/base/ordered_map.h"

#include <memory>
#include <string_view>

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntimeSpawnCapture;
class ProjectileHitRuleWriter;
class TowerBase;
struct StatusSession;

// What skills add to every shot of a tower: a chance of poison, life steal, a chance to execute.
class PassiveSkillProjectileService {
public:
    explicit PassiveSkillProjectileService(const StatusSession& session) : session_(session) {}
    void Dispose();

    // Replaces what this source gave the tower; all zeros take it back. Chances are percentages.
    void Set(TowerBase* tower, std::string_view source, float poisonChance, std::int32_t poisonStacks,
             std::int32_t lifestealStacks, float executeChance);
    std::int32_t GetLifesteal(const TowerBase* tower, std::string_view source) const;
    std::int32_t GetTotalLifesteal(const TowerBase* tower) const;
    void Append(TowerBase* tower, ProjectileHitRuleWriter& writer, BulletRuntimeSpawnCapture& capture) const;
    void Release(const SceneObject* owner);

private:
    struct Registration;
    const Registration* TryGetCurrent(const TowerBase* tower) const;

    const StatusSession& session_;
    // By the instance id of the tower's object.
    OrderedMap<std::int32_t, std::shared_ptr<Registration>> registrations;
    bool disposed = false;
};

}  // namespace game
