#pragma once

#include "mechanics/links/link_sources.h"
#include "mechanics/links/linked_projectile_contribution.h"

#include <span>

namespace game {

class UnitAttributeSource;
class UnitState;

// How two contributions of one kind become one.
struct LinkedProjectileMergeRules {
    static void AddOrMerge(std::vector<LinkedProjectileContribution>& providers,
                           const LinkedProjectileContribution& candidate);
    static bool CanMerge(const LinkedProjectileContribution& current,
                         const LinkedProjectileContribution& candidate);
    static void Merge(LinkedProjectileContribution& current, const LinkedProjectileContribution& candidate);
    // Of a charm that is added that many times. What only the strongest of several charms gives wouldn't grow
    // by that.
    static void Strengthen(LinkedProjectileContribution& contribution, std::int32_t times);
};

// What one tower has for its shots.
class LinkedProjectileTargetRegistration : public LinkTarget {
public:
    // The merged view of all that it has received; a shot reads nothing else.
    std::vector<LinkedProjectileContribution> Providers;
    // The tower's own rules, and how much its tag effect strengthens them.
    LinkedProjectileRuleSet DirectProviders;
    float DirectTagMagnitude = 0;

    void AddContribution(std::int32_t sourceId, const LinkedProjectileContribution& contribution);
    void RemoveSource(std::int32_t sourceId);
    void ClearLinkedContributions();
    void ReleaseEntity();
    // A tower with the balloon rule gains attack as its projectiles grow.
    void RefreshBalloonAttack();

private:
    struct Received {
        std::int32_t sourceId;
        LinkedProjectileContribution contribution;
    };

    void RemoveBalloonAttack();

    std::vector<Received> contributions_;
    std::shared_ptr<UnitState> balloonState_;
    std::shared_ptr<const UnitAttributeSource> balloonAttackSource_;
    float balloonMultiplier_ = 0;
};

// Which genes change shots, and what each tower has from them.
class LinkedProjectileRegistry {
public:
    using Sources = LinkSources<LinkedProjectileRuleSet>;
    using TargetPtr = std::shared_ptr<LinkedProjectileTargetRegistration>;

    explicit LinkedProjectileRegistry(const StatusSession& session) : sources_(session) {}

    void RegisterSource(SceneObject& gene, EntityHandle entity, const LinkedProjectileRuleSet& rules);
    void RemoveSource(std::int32_t objectId);
    Sources::RegistrationPtr FindLiveSource(std::int32_t objectId) const {
        return sources_.FindLive(objectId);
    }
    bool HasLiveSource(std::int32_t objectId) const { return FindLiveSource(objectId) != nullptr; }

    // A tower with a new entity begins with nothing.
    TargetPtr BindTarget(SceneObject& tower, EntityHandle entity);
    LinkedProjectileTargetRegistration* FindTarget(const SceneObject* tower) const;
    std::span<const LinkedProjectileContribution> ProvidersOf(const SceneObject* tower) const;
    // Null and 0 for what is not registered.
    const LinkedProjectileRuleSet* DirectProvidersOf(const SceneObject* tower) const;
    float DirectTagMagnitudeOf(const SceneObject* tower) const;
    const LinkedProjectileRuleSet* SourceRulesOf(const SceneObject* gene) const;
    // Among its own rules or its linked ones.
    bool TargetHasProvider(const SceneObject* tower, LinkedProjectileRuleKind kind) const;
    void ClearLinkedContributions(const SceneObject* tower);

    void ReleaseEntity(std::int32_t objectId, bool forgetReusableState);
    void Clear();

private:
    std::vector<TargetPtr> CopyTargets() const;

    Sources sources_;
    std::unordered_map<std::int32_t, TargetPtr> targets_;
};

}  // namespace game
