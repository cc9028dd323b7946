#pragma once

#include "combat/ability_system/values/handles.h"
#include "combat/content/towers/sheep_configuration.h"

#include <unordered_map>

namespace game {

class AbilitySystemComponent;
class ProjectileHitRuleWriter;
class SheepRuntimeService;

// The chance of each sheep weapon to transform what it hits.
class SheepWeaponRuleService {
public:
    explicit SheepWeaponRuleService(const SheepRuntimeService& runtime) : runtime_(runtime) {}

    void Set(EntityHandle tower, const SheepWeaponConfiguration& configuration);
    void Remove(EntityHandle tower) { configurations_.erase(tower); }
    // Adds the chance to the shot that the tower is building.
    void Append(const AbilitySystemComponent& owner, ProjectileHitRuleWriter& writer) const;
    void Clear() { configurations_.clear(); }

private:
    const SheepRuntimeService& runtime_;
    std::unordered_map<EntityHandle, SheepWeaponConfiguration> configurations_;
};

}  // namespace game
