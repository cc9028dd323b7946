#pragma once

#include "combat/content/rules/linked_rules.h"
#include "combat/statuses/status_session.h"

#include <memory>

namespace game {

class LinkedProjectileRegistry;
class LinkedProjectileTargetRegistration;
class ProjectileEffectSpecWriter;
class ProjectileHitRuleWriter;
class ProjectileSpawnModifierWriter;

// Gives a tower the rules that its linked genes add to its shots, and the ability that puts them on each
// shot. Calls about units that are no longer what they were do nothing.
class LinkedProjectileBindingService {
public:
    explicit LinkedProjectileBindingService(const StatusSession& session) : session_(session) {}
    void Dispose() { disposed_ = true; }
    bool IsActive() const { return !disposed_ && session_.isActive(); }
    const StatusSession& Session() const { return session_; }

    void RegisterSource(SceneObject* gene, EntityHandle entity, const LinkedProjectileRuleSet& rules);
    void RemoveSource(std::int32_t objectId);
    bool ContainsSource(std::int32_t objectId) const;
    // Replaces what this gene has given the tower before.
    void ApplySource(SceneObject* tower, AbilitySystemComponent* system, std::int32_t sourceId,
                     std::int32_t applicationCount);
    // For a tower whose shots get something without any provider.
    bool EnsureAbility(SceneObject* tower, AbilitySystemComponent* system) {
        return Bind(tower, system) != nullptr;
    }

    // ---- a tower's own rules
    void SetDirectProviders(TowerBase* tower, AbilitySystemComponent* system,
                            const LinkedProjectileRuleSet& rules);
    void ClearDirectProviders(SceneObject* tower);
    void SetDirectTagMagnitude(const SceneObject* tower, float magnitude);
    std::int32_t GetDirectLifeStealStack(const TowerBase* tower) const;

    // ---- for the ability
    bool IsCurrentOwner(const AbilitySystemComponent* system) const;
    void AppendProviders(EntityHandle tower, ProjectileEffectSpecWriter*& effects,
                         ProjectileHitRuleWriter& rules, ProjectileSpawnModifierWriter& modifiers) const;

private:
    LinkedProjectileRegistry& Registry() const;
    LinkedProjectileTargetRegistration* FindTarget(const SceneObject* tower) const;
    // Null when the tower can't have the ability.
    std::shared_ptr<LinkedProjectileTargetRegistration> Bind(SceneObject* tower,
                                                             AbilitySystemComponent* system);

    const StatusSession& session_;
    bool disposed_ = false;
};

}  // namespace game
