#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

class ProjectileHitRuleWriter;

class TowerBase;

// What towers have for a while: rage, life steal, kept armor.
class TowerModifierRuntimeService {
public:
    // UNBUILT: must add rage for so many rounds.
    void AddTemporaryRage(TowerBase*, SceneObject* /*source*/, std::int32_t /*stack*/,
                          std::int32_t /*durationRounds*/, bool /*isGreater*/) {}
    // UNBUILT: must set the rage that genes give.
    void SetDynamicGeneTemporaryRage(TowerBase*, SceneObject* /*source*/, std::int32_t /*stack*/) {}
    // UNBUILT: must answer the tower's temporary life steal.
    std::int32_t GetTemporaryLifeStealStack(const TowerBase*) const { return {}; }
    // UNBUILT: must forget the tower.
    void OnEntityReleased(std::int32_t /*objectId*/) {}
    // UNBUILT: must say whether the tower has any.
    bool HasTemporaryLifeSteal(const TowerBase*) const { return false; }
    // UNBUILT: must add one rule of life steal with the sum of them.
    void AppendTemporaryLifeStealRule(TowerBase*, ProjectileHitRuleWriter&) {}
};

}  // namespace game
