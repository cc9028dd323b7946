#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "core/prelude.h"
#include "engine/base/function_ref.h"
#include "engine/base/ordered_map.h"

namespace game {

class ProjectileHitRuleWriter;
class TowerBase;
class TowerMechanicRuntimeService;
struct StatusSession;

// What units have for a number of fights (rage, life steal, weight), and which neighbours protect their
// armor. A grant for N rounds ends with the N-th fight; a second one from the same source adds to the first
// and keeps the longer duration.
class TowerModifierRuntimeService {
public:
    static constexpr std::string_view TowerMechanicDamageNegateProvider = "TowerMechanicLinks";

    TowerModifierRuntimeService(const StatusSession& session, const TowerMechanicRuntimeService& mechanics)
        : session_(session), mechanics_(mechanics) {}
    void Dispose();
    bool Active() const;

    // ---- life steal
    void AddTemporaryLifeSteal(TowerBase* tower, std::int32_t sourceObjectId, std::int32_t stack,
                               std::int32_t durationRounds);
    bool HasTemporaryLifeSteal(const TowerBase* tower) const { return GetTemporaryLifeStealStack(tower) > 0; }
    std::int32_t GetTemporaryLifeStealStack(const TowerBase* tower) const;
    std::int32_t GetTemporaryLifeStealStackFromSelf(const TowerBase* tower) const;
    void AppendTemporaryLifeStealRule(TowerBase* tower, ProjectileHitRuleWriter& writer) const;

    // ---- rage: a stack is one percent of attack, and a greater one also of attack speed and range
    void AddTemporaryRage(TowerBase* tower, SceneObject* source, std::int32_t stack,
                          std::int32_t durationRounds, bool isGreater);
    // The gene holds exactly these stacks until the fight ends.
    void SetDynamicGeneTemporaryRage(TowerBase* tower, SceneObject* source, std::int32_t stacks,
                                     bool isGreater = false);
    void GetTemporaryRageStacks(const TowerBase* tower, std::int32_t& rageStack,
                                std::int32_t& greaterRageStack) const;
    void RemoveTemporaryRageSource(std::int32_t sourceObjectId);
    void PrepareForUnitReload(const TowerBase* tower);
    void NotifyUnitRestored(TowerBase* tower);
    // From the stacks that the tower's state has kept.
    void RestoreRetainedRage(TowerBase* tower);

    // ---- weight
    void AddTemporaryWeight(SceneObject* target, std::int32_t sourceObjectId, std::string_view sourceKey,
                            float weight, std::int32_t durationRounds);
    // Only what the tower has given itself.
    float GetTemporaryWeightContribution(const TowerBase* tower) const;

    // ---- neighbours that protect armor; one counts as often as its link is applied
    void ApplyTowerMechanicLinkProvider(SceneObject* target, SceneObject* source,
                                        std::int32_t applicationCount);
    void ClearTowerMechanicLinkProviders(SceneObject* target);
    float GetTowerMechanicKeepArmorPercent(const SceneObject* owner) const;
    float GetTowerMechanicDamageNegateChancePct(const SceneObject* target) const;

    // Once at the end of each fight.
    void AdvanceTemporaryCombatModifiers();
    // Ends what the object has, and what it has given.
    void OnEntityReleased(std::int32_t objectId);

private:
    struct TemporaryLifeStealContribution {
        std::int32_t SourceObjectId = 0, RemainingRounds = 0, Stack = 0;
    };
    struct TemporaryRageContribution {
        std::int32_t SourceObjectId = 0, RemainingRounds = 0, Stack = 0;
        bool IsGreater = false;
        UnitId Source;
    };
    struct TemporaryWeightContribution {
        std::int32_t SourceObjectId = 0, RemainingRounds = 0;
        float Weight = 0;
        std::string SourceKey;
    };
    struct TemporaryRageTargetRegistration {
        Ref<TowerBase> Tower;
        EntityHandle Entity;
        std::vector<TemporaryRageContribution> Contributions;
        AttributeContributionHandle AttackSource, SpeedSource, RangeSource;

        bool IsCurrent() const;
        std::int32_t Stacks(bool isGreater) const;
    };
    struct TemporaryWeightTargetRegistration {
        Ref<SceneObject> OwnerObject;
        std::vector<TemporaryWeightContribution> Contributions;
    };
    struct TowerModifierLinkTargetRegistration {
        Ref<SceneObject> OwnerObject;
        std::vector<std::pair<std::int32_t, Ref<SceneObject>>> Sources;
    };
    using Rage = TemporaryRageTargetRegistration;

    std::shared_ptr<Rage> FindRage(const TowerBase* tower) const;
    std::shared_ptr<Rage> EnsureRage(TowerBase& tower);
    // Lets `change` edit the rage of each tower; it answers whether it did.
    void ChangeRage(FunctionRef<bool(std::int32_t towerId, Rage&)> change);
    static void ExpireRage(Rage& rage);
    static void AddRetainedRage(Rage& rage, std::int32_t normal, std::int32_t greater);
    static void PersistRetainedRage(const Rage& rage);
    void RefreshTemporaryRageBonuses(Rage& rage) const;
    void RemoveTemporaryRageSources(Rage& rage) const;
    void RemoveLifeSteal(
        FunctionRef<bool(std::int32_t towerId, const TemporaryLifeStealContribution&)> isOver);
    void RemoveWeight(FunctionRef<bool(std::int32_t targetId, const TemporaryWeightContribution&)> isOver);
    void RemoveLinkProviders(FunctionRef<bool(std::int32_t targetId, std::int32_t sourceId)> isOver);
    void RefreshDamageNegateChance(SceneObject* target) const;

    const StatusSession& session_;
    const TowerMechanicRuntimeService& mechanics_;
    // All by the id of the unit's object, which is never reused.
    OrderedMap<std::int32_t, std::vector<TemporaryLifeStealContribution>> lifeStealTargets_;
    // Shared, because whoever hears of a changed attack may release the tower.
    OrderedMap<std::int32_t, std::shared_ptr<Rage>> rageTargets_;
    OrderedMap<std::int32_t, TemporaryWeightTargetRegistration> weightTargets_;
    OrderedMap<std::int32_t, TowerModifierLinkTargetRegistration> linkTargets_;
    bool disposed_ = false;
};

}  // namespace game
