#pragma once

#include "combat/content/rules/linked_rules.h"
#include "engine/base/function_ref.h"
#include "engine/base/ordered_map.h"
#include "mechanics/links/link_sources.h"

namespace game {

class LevelManager;

// One rule of a gene on one unit, with its progress. It begins anew with every link update.
struct LinkedCombatContribution {
    LinkedCombatRule rule;
    std::int32_t sourceId = 0;
    float elapsed = 0;
    std::int32_t counter = 0;

    // Each gives the mana that is due.
    std::int32_t AdvanceInterval(float seconds);
    std::int32_t AdvanceKill();
};

// What linked genes do for their neighbours in combat: armor when it starts, and mana as time passes, for
// kills, and for frozen enemies.
class LinkedCombatSession : public Receiver {
public:
    static constexpr std::int32_t CombatStartEventId = 1195593043;

    explicit LinkedCombatSession(const StatusSession& session);
    void BindLevel(LevelManager* level);
    void Dispose();

    void RegisterSource(SceneObject* gene, EntityHandle entity, const LinkedCombatRuleSet& rules);
    void RemoveSource(std::int32_t objectId);
    bool HasLiveSource(std::int32_t objectId) const { return sources_.FindLive(objectId) != nullptr; }
    // Replaces what this gene has given the unit before with so many copies of each of its rules.
    void Apply(SceneObject* target, AbilitySystemComponent* system, std::int32_t sourceId,
               std::int32_t applicationCount);
    void ClearTargetContributions(const SceneObject* target);
    void ReleaseEntity(std::int32_t objectId, bool forgetReusableState);

    void Tick(float deltaSeconds);
    // For the unit's passive ability.
    void ApplyCombatStartArmor(EntityHandle entity);

private:
    struct Target : LinkTarget {
        std::vector<LinkedCombatContribution> Contributions;
    };
    using TargetPtr = std::shared_ptr<Target>;

    bool IsActive() const { return !disposed_ && session_.isActive(); }
    bool IsCurrent(const Target& target) const;
    void OnCombatStart();
    void OnCombatEnd();
    void OnEnemyFrozen(EnemyBase* enemy, bool fromWaterPuddle);
    void OnEnemyKilled(EnemyBase* enemy, std::int32_t killerId);
    void DispatchMana(LinkedCombatTrigger trigger,
                      FunctionRef<std::int32_t(Target&, LinkedCombatContribution&)> amountDue);

    const StatusSession& session_;
    LinkSources<LinkedCombatRuleSet> sources_;
    OrderedMap<std::int32_t, TargetPtr> targets_;
    Ref<LevelManager> level_;
    SubscriptionBag levelEvents_;
    Subscription freezes_;
    bool disposed_ = false;
};

}  // namespace game
