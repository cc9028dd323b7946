#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "combat/statuses/status_session.h"
#include "combat/unit_state/values/unit_id.h"
#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/base/ordered_map.h"
#include "mechanics/genes/gene_acid_pool_runtime_service.h"
#include "mechanics/genes/gene_target_link_index.h"
#include "mechanics/links/suspended_links.h"

namespace game {

class DirectionalGeneService;
class DynamicGeneGuardRuntimeService;
class DynamicGeneLink;
class FieldItem;
class GeneBase;
class GuardFormationService;
class GuardPhantomService;
enum class DynamicGeneKind : std::uint8_t;
class LevelManager;
struct DynamicGeneSource;
struct GeneDefinition;
struct SeedEventPayload;

// Genes whose effect follows coins, weight, health, kills or mana, or grows during play. It keeps a source
// for each gene and a link for each unit that a gene reaches; both are in dynamic_gene_records.h.
class DynamicGeneRuntimeService : public Receiver {
public:
    // Shared, so that one which is removed from inside its own effect outlives that call.
    using SourcePtr = std::shared_ptr<DynamicGeneSource>;
    using LinkPtr = std::shared_ptr<DynamicGeneLink>;

    // The gravity anchor multiplies the weight that astral anchors have given, so they must leave this out.
    static constexpr std::string_view GravityAnchorWeightKey = "Gene.GravityAnchor";

    explicit DynamicGeneRuntimeService(const StatusSession& session);
    ~DynamicGeneRuntimeService();

    // The session makes and owns it.
    DirectionalGeneService* DirectionalGenes = nullptr;
    GeneAcidPoolRuntimeService* AcidPools() { return &acidPools_; }
    const StatusSession& Session() const { return session_; }
    bool IsSessionCurrent() const { return !disposed_ && session_.isActive(); }

    // ---- called by the session
    void InitializeDynamicGeneGameplay();
    // A gene that fails is logged once, and holds up no other.
    void TickDynamicGeneGameplay(float deltaSeconds);
    // What depends on weight is computed here, once a frame.
    void FlushWeightConsumers();
    void ShutdownDynamicGeneGameplay();
    void DisposeRuntime();

    // ---- sources and links
    void RegisterDynamicGeneSource(GeneBase* gene, EntityHandle entity, const GeneDefinition& definition);
    void RemoveDynamicGeneSource(std::int32_t objectId);
    bool HasDynamicGeneSource(std::int32_t objectId, const SceneObject* source) const;
    void ApplyDynamicGeneLink(SceneObject* target, AbilitySystemComponent* system, std::int32_t sourceId,
                              std::int32_t applicationCount, std::span<const UnitId> route);
    void ClearDynamicGeneLinks(const SceneObject* target);
    LinkSuspension& Suspension() { return suspendedLinks_; }
    const OrderedMap<std::int32_t, SourcePtr>& DynamicGeneSources() const { return sources_; }
    // In the order in which they were made.
    const std::vector<LinkPtr>& DynamicGeneLinks() const { return links_; }

    // ---- what links ask for when they begin, end or change
    void RefreshGravityAnchorWeight(SceneObject* target);
    void RefreshHealMultiplier(FieldItem* host) const;

    // ---- questions
    // Whether no usable link of that kind counts more often for the same unit. Among equals it is the first.
    bool IsStrongestOfItsKind(const DynamicGeneLink& link) const;
    // True when a blood pact takes the rage in the tower's place.
    bool TryAbsorbGeneRage(const TowerBase* tower, std::int32_t stacks);
    float ResolveGlacialCupFreezeChance(const TowerBase* tower) const;
    float GetPhantomRecyclerAttackContribution(const SceneObject* target) const;
    // In percent.
    float ResolveGeneFruitDamageBonus(const TowerBase* tower) const;
    float ResolveGeneFruitFreezeDuration(const TowerBase* tower) const;
    // The life steal or bounces that this gene has earned for the tower's shots.
    std::int32_t ResolveDynamicGeneProjectileStacks(const SceneObject* source, const TowerBase* tower) const;
    // For tooltips. Null, and 0, for an object that is no dynamic gene.
    const GeneDefinition* TryGetSourceDefinition(std::int32_t objectId) const;
    std::int32_t GetLargestRuntimeStacks(std::int32_t objectId) const;

    // ---- called by the guards' service
    std::int32_t ResolveGuardPhantomProjectileCount(const TowerBase* tower) const;
    void AttachDynamicGeneShadowRefractions(GuardPhantomService* spawner, const TowerBase* tower) const;
    void ClearDynamicGenePhantomLinks(const GuardPhantomService* spawner) const;
    GuardFormationService* TryResolveGuardFormation(const TowerBase* tower) const;
    void HandleGuardPhantomExpired();

private:
    static constexpr std::string_view kBloodleadWeightKey = "Gene.BloodleadIngot";
    static constexpr std::string_view kPhantomWeightKey = "Gene.PhantomWeight";
    static constexpr std::string_view kYggdrasilWeightKey = "Gene.YggdrasilSeed";

    void EnsureDynamicGeneSubscriptions();
    static void ReleaseDynamicGeneOwnedState(DynamicGeneSource& source);
    bool CanLink(const DynamicGeneSource& source, const SceneObject& target) const;
    template <class Match>
    std::vector<LinkPtr> TakeLinks(Match match);
    std::vector<LinkPtr> HealersOf(std::int32_t targetId) const;
    void RenewHealing();
    LinkPtr ResumeOrMakeLink(const SourcePtr& source, FieldItem& host, const AbilitySystemComponent& system,
                             std::int32_t applicationCount, std::span<const UnitId> route);
    // Good until the next change of links.
    std::span<const LinkPtr> LinksTo(const SceneObject* target) const;
    std::span<const LinkPtr> LinksTo(const TowerBase* tower) const;
    // Copies, for walks whose steps may change anything.
    std::vector<SourcePtr> SourcesOf(DynamicGeneKind kind) const;
    std::vector<LinkPtr> LinksOf(const DynamicGeneSource& source) const;
    std::int32_t CountActivePhantoms() const;

    // ---- every frame: dynamic_gene_effects.cpp
    void TickSource(DynamicGeneSource& source, float deltaSeconds, bool inCombat);
    void TickLink(DynamicGeneLink& link, float deltaSeconds, bool inCombat);
    static bool ConsumesWeightAttribute(const DynamicGeneLink& link);
    static void RefreshDynamicGeneAttribute(DynamicGeneLink& link, bool showWeightText = false);
    static void RefreshDynamicGeneCoins(const DynamicGeneSource& source);
    // The one gilded shadow for which phantoms count as coins; null without any.
    const DynamicGeneSource* ShadowThatCounts() const;
    void RefreshGildedShadowVirtualCoins(const DynamicGeneSource& source, bool counts) const;

    // ---- answers to events: dynamic_gene_growth.cpp
    void OnDynamicGeneCombatStart();
    void OnDynamicGeneCombatEnd();
    void OnDynamicGeneShopEntered();
    void OnDynamicGeneEnemyDead(EnemyBase* enemy, const std::string& sourceId);
    void OnDynamicGeneFrozenDeath(EnemyBase* enemy, const std::string& sourceId);
    void OnDynamicGeneEnemyKilled(EnemyBase* enemy, std::int32_t killerEntityId);
    void OnDynamicGeneTowerDestroyed(TowerBase* tower);
    void OnDynamicGeneDestroyed(GeneBase* gene);
    void OnDynamicGeneSeedPlaced(const SeedEventPayload& seed);
    void OnDynamicGeneManaChanged(const SceneObject* owner, std::int32_t delta);
    static void OnBloodleadOverheal(DynamicGeneSource& source, std::int32_t amount);
    TowerBase* FindSeedingTower(const SeedEventPayload& seed) const;
    void ApplyPhantomRecyclerGrowth(std::int32_t expiredPhantomCount);
    void ApplyPhantomWeightGrowth(std::int32_t expiredPhantomCount);
    void ApplyDynamicGeneDestroyedWeight(const FieldItem* destroyed);
    static void SaveGrowth(DynamicGeneSource& source);

    const StatusSession& session_;
    // By the gene's object id.
    OrderedMap<std::int32_t, SourcePtr> sources_;
    std::vector<LinkPtr> links_;
    GeneTargetLinkIndex<DynamicGeneLink> targetLinks_;
    SuspendedLinks<LinkPtr> suspendedLinks_;
    // Those of each unit whose links have been updated since the last tick, as they were before.
    std::map<std::int32_t, std::vector<LinkPtr>> formerHealers_;
    std::vector<SourcePtr> tickSources_;
    std::vector<LinkPtr> tickLinks_;
    GeneAcidPoolRuntimeService acidPools_;
    std::shared_ptr<DynamicGeneGuardRuntimeService> guardIntegration_;
    Ref<LevelManager> dynamicGeneLevelManager_;
    SubscriptionBag subscriptions_, levelSubscriptions_;
    bool pendingGuillotineWeightFloatingText_ = false;
    bool disposed_ = false;
};

}  // namespace game
