#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "combat/content/genes/gene_configurations.h"
#include "combat/statuses/status_session.h"
#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/function_ref.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ref.h"
#include "mechanics/links/suspended_links.h"

namespace game {

class GameplayCatalogSet;
class GeneBase;
class LevelManager;
class ManaGeneLinkBinding;
class ManaGeneSourceBinding;
class ProjectileHitRuleWriter;
struct ManaGeneRuntimeConfiguration;
struct ManaGeneRuntimeDefinitions;
struct ManaGeneTargetRegistration;

// Genes that count the mana which they, or the units linked to them, gain. None of them spends any. Each has
// a binding of its kind, and one link for each unit that it reaches; see mana_gene_bindings.h.
class ManaGeneRuntimeService {
public:
    // Shared, so that one which is removed from inside its own effect outlives that call.
    using SourcePtr = std::shared_ptr<ManaGeneSourceBinding>;
    using LinkPtr = std::shared_ptr<ManaGeneLinkBinding>;
    using TargetPtr = std::shared_ptr<ManaGeneTargetRegistration>;

    explicit ManaGeneRuntimeService(const StatusSession& session);
    const StatusSession& Session() const { return session_; }

    // ---- called by the session
    static AbilityRuntimeId RegisterManaGeneGameplayDefinitions(GameplayCatalogSet& catalogs);
    void InitializeManaGeneGameplay(const ManaGeneRuntimeDefinitions& definitions);
    // Runs the spawners that phantom boxes own.
    void Tick();
    void ShutdownManaGeneGameplay();
    void Shutdown();
    void OnManaGeneGameplayEntityReleased(std::int32_t objectId, bool forgetReusableState);

    // ---- genes
    void RegisterManaGeneRuntimeSource(GeneBase* gene, EntityHandle entity,
                                       const ManaGeneRuntimeConfiguration& configuration);
    void RemoveManaGeneRuntimeSource(std::int32_t objectId);
    // Manablight and manafire keep their growth in their own state.
    void RegisterManaGeneGrowthSource(GeneBase* gene, const ManaGeneGrowthConfiguration& configuration);
    void RemoveManaGeneGrowthSource(std::int32_t objectId) { growthSources_.Remove(objectId); }
    void NotifyManaGeneRestored(GeneBase* gene);

    // ---- steps of an update of the links
    bool TryGetManaGeneLinkSource(std::int32_t objectId, const SceneObject* source) const;
    void ApplyManaGeneLink(SceneObject* target, AbilitySystemComponent* system, std::int32_t sourceId,
                           std::int32_t applicationCount);
    void ClearManaGeneLinks(const SceneObject* target);
    LinkSuspension& Suspension() { return suspendedLinks_; }

    // ---- shots
    std::int32_t ResolveManablightProjectilePoisonStack(const SceneObject* source,
                                                        std::int32_t baseStack) const;
    float ResolveManafireTNTBonusDamagePercent(const SceneObject* source) const;
    void AppendManaGeneProjectileRules(EntityHandle tower, ProjectileHitRuleWriter& writer) const;
    // True when the orb has spent a charge on the enemy's poison.
    bool TryConsumeBlightedManaSettlement(TowerBase* tower, std::int32_t sourceObjectId,
                                          std::int32_t attackSerial, EnemyBase* enemy) const;

    // ---- tooltips; empty for any other gene
    std::optional<float> TryGetManaWateringCanPendingAttack(const SceneObject* source) const;
    std::optional<float> TryGetManaNestRoundAttack(const SceneObject* source) const;

    // ---- what bindings ask for
    // Each of the genes, and each unit linked to any of them, gains the amount once.
    void AwardMana(std::span<const SourcePtr> genes, std::int32_t amount);
    // Over a copy: a link may be gone by its turn.
    void ForEachActiveLink(std::span<const LinkPtr> links, FunctionRef<void(ManaGeneLinkBinding&)> visit);
    void RefreshAstralTarget(ManaGeneTargetRegistration& target);

private:
    struct ManaGeneGrowthRegistration {
        Ref<GeneBase> Gene;
        ManaGeneGrowthConfiguration Config;

        void Submit(std::int32_t gainedMana) const;
    };

    struct ManaGeneAward {
        Ref<SceneObject> TargetObject;
        EntityHandle Entity;
    };
    // The copies that one dispatch walks. Mana that it gives may start another, which has its own.
    struct ManaGeneDispatchWorkspace {
        std::vector<SourcePtr> Sources;
        std::vector<LinkPtr> Links;
        std::vector<TargetPtr> Targets;
        std::vector<ManaGeneAward> Awards;
    };

    void WithWorkspace(FunctionRef<void(ManaGeneDispatchWorkspace&)> work);
    void EnsureLevelSubscription();
    SourcePtr FindSource(const SceneObject* gene) const;
    TargetPtr FindTarget(const SceneObject* unit) const;
    std::vector<SourcePtr> CopySources() const;
    TargetPtr EnsureTarget(SceneObject& unit, EntityHandle entity);
    bool EnsureProjectileAbility(ManaGeneTargetRegistration& target, AbilitySystemComponent& system) const;
    // Into and out of the lists of both its ends.
    static void AttachLink(const LinkPtr& link);
    static void DetachLink(const LinkPtr& link);
    void EndLink(const LinkPtr& link);
    void GiveBackLink(const LinkPtr& link);
    void RemoveLink(const LinkPtr& link);
    void ClearTarget(ManaGeneTargetRegistration& target);
    std::int32_t ReadGrowth(const SceneObject* source, ManaGeneGrowthKind kind) const;

    void OnManaGeneDeltaChanged(const SceneObject* unit, std::int32_t delta);
    void OnManaGeneCombatEnd();
    void OnManaGeneWeightChanged();
    void OnManaFruitSeedActivated();
    void OnManaGeneTotalChanged(const SceneObject* unit, std::int32_t total) const;
    void OnManaGeneGrowthManaChanged(const SceneObject& unit, std::int32_t gainedMana) const;
    void OnManaGeneLevelStateChanged(LevelState state) const;
    void OnManaGeneUnitWeightChanged(const SceneObject* unit);
    void ClearAstralWeight(ManaGeneTargetRegistration& target) const;

    const StatusSession& session_;
    // All three by object id.
    OrderedMap<std::int32_t, ManaGeneGrowthRegistration> growthSources_;
    OrderedMap<std::int32_t, SourcePtr> sources_;
    OrderedMap<std::int32_t, TargetPtr> targets_;
    SuspendedLinks<LinkPtr> suspendedLinks_;
    std::vector<ManaGeneDispatchWorkspace> workspacePool_;
    AbilityRuntimeId projectileAbilityId_;
    Ref<LevelManager> levelManager_;
    SubscriptionBag subscriptions_;
    Subscription combatEnd_;
    // Seeds that were activated since the mana fruits last paid.
    std::int64_t sharedManaFruitActivationProgress_ = 0;
    // Above 0 while anchors change weights themselves.
    std::int32_t astralWeightRefreshDepth_ = 0;
};

}  // namespace game
