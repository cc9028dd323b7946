#pragma once

#include "combat/content/rules/linked_rules.h"
#include "engine/base/ordered_map.h"
#include "mechanics/links/link_sources.h"
#include "mechanics/links/suspended_links.h"

namespace game {

using LinkedCombatSourceRegistration = LinkSources<LinkedCombatRuleSet>::Registration;

// One rule of a gene on one unit, with its progress.
struct LinkedCombatContribution {
    LinkedCombatRule rule;
    std::int32_t sourceId = 0;
    float elapsed = 0;
    std::int32_t counter = 0;

    // Each gives the mana that is due.
    std::int32_t AdvanceInterval(float seconds);
    std::int32_t AdvanceKill();
    void ResetInterval() { elapsed = 0; }
};

// What one unit has from its linked genes.
struct LinkedCombatTargetRegistration : LinkTarget {
    std::vector<LinkedCombatContribution> Contributions;

    void RemoveSource(std::int32_t sourceId);
    void ReleaseEntity();
};

// Which genes give armor or mana in combat, and to whom. Units are known by the instance ids of their
// objects.
class LinkedCombatRegistry {
public:
    using SourcePtr = std::shared_ptr<const LinkedCombatSourceRegistration>;
    using TargetPtr = std::shared_ptr<LinkedCombatTargetRegistration>;

    explicit LinkedCombatRegistry(const StatusSession& session);

    void RegisterSource(SceneObject& gene, EntityHandle entity, const LinkedCombatRuleSet& rules);
    // What it has given goes from every unit at once.
    void RemoveSource(std::int32_t objectId);
    SourcePtr FindLiveSource(std::int32_t objectId) const { return sources_.FindLive(objectId); }
    bool IsCurrentSource(const LinkedCombatContribution& contribution) const {
        return FindLiveSource(contribution.sourceId) != nullptr;
    }

    // A unit with a new entity begins with nothing.
    TargetPtr BindTarget(SceneObject& unit, EntityHandle entity);
    TargetPtr FindTarget(const SceneObject* unit) const;
    bool IsCurrentTarget(const LinkedCombatTargetRegistration& target) const;
    // In the order of their first links.
    const OrderedMap<std::int32_t, TargetPtr>& Targets() const { return targets_; }
    void ClearTargetContributions(const SceneObject* unit);
    // Replaces what the gene has given the unit before with so many copies of each of its rules.
    void SetContributions(LinkedCombatTargetRegistration& target,
                          const LinkedCombatSourceRegistration& source, std::int32_t applicationCount);
    LinkSuspension& Suspension() { return suspended_; }
    // Kills stay counted.
    void ResetIntervals();

    void ReleaseEntity(std::int32_t objectId, bool forgetReusableState);
    void Clear();

private:
    const StatusSession& session_;
    LinkSources<LinkedCombatRuleSet> sources_;
    OrderedMap<std::int32_t, TargetPtr> targets_;
    SuspendedLinks<std::vector<LinkedCombatContribution>> suspended_;
};

}  // namespace game
