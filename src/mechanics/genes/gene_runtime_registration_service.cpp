/*
 * Ties a gene's object to the runtime services that its definition names, and undoes those ties by
 * object id. RegisterGene releases what the object had, runs the set-up for certain content ids,
 * offers the gene to the connector and topology services and asks the session for an entity. With
 * a valid entity, RegisterFeatures hands the gene to the remaining services; without one, the gene
 * waits in pendingGenes_ until RegisterPendingGenes tries again. ReleaseObject is the counterpart
 * of these registrations, so a new kind of feature needs a line in both places. After Dispose,
 * RegisterGene refuses.
 */
#include "mechanics/genes/gene_runtime_registration_service.h"

#include "combat/content/definitions/content_catalog.h"
#include "combat/content/genes/gene_definition.h"
#include "combat/statuses/damage_lifecycle_service.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "core/logging/game_log.h"
#include "engine/scene/object.h"
#include "field/entities/gene_base.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "mechanics/genes/dynamic_gene_runtime_service.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "mechanics/genes/gene_laser_network_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/links/linked_combat_session.h"
#include "mechanics/links/linked_projectile_binding_service.h"
#include "mechanics/links/linked_sheep_growth_service.h"
#include "mechanics/links/linked_spike_registry.h"
#include "mechanics/links/topology_gene_service.h"
#include "mechanics/towers/sheep_runtime_service.h"
#include "mechanics/weight/fixed_weight_service.h"
#include "skills/mechanical_seed_runtime.h"
#include "skills/night_market_piggy_bank.h"
#include "skills/night_market_piggy_growth.h"

namespace game {

namespace {

constexpr std::string_view kLanolinVial = "P_LanolinVial", kRedFruitTree = "P_RedFruitTree";

// A new feature has to be listed here as well as in RegisterFeatures. Otherwise a gene that has
// nothing else is turned away by RegisterGene before it gets an entity. Connectors and topology
// genes are absent because RegisterGene asks their services directly.
bool NeedsCombatRuntime(const GeneRuntimeDefinition& runtime) {
    const GeneDefinition& gene = runtime.definition;
    return gene.fixedWeight || gene.fixedAssetCoinValue || gene.linkedProjectiles.count > 0 ||
           gene.linkedCombat.count > 0 || gene.attributes.count > 0 || gene.manaGrowth ||
           runtime.manaRuntime || gene.linkedSpike || gene.sheepAttackPerKill || gene.HasDynamicBehavior() ||
           gene.economyCharge || gene.damageLifecycle || runtime.laserNetwork || runtime.lanolinVial;
}

}  // namespace

bool GeneRuntimeRegistrationService::IsLifecycleFreeContent(std::string_view contentId) {
    return CombatContentDefinitionCatalog::IsLifecycleFree(contentId);
}

// A gene that still waits for its entity counts as managed too, as RegisterGene records its id on
// that path as well. Once this service is disposed or the session is inactive, the answer is false
// whatever ids are left.
bool GeneRuntimeRegistrationService::IsManaged(const GeneBase* gene) const {
    return !disposed_ && session_.isActive() && gene &&
           migratedObjectIds_.Contains(gene->Object().InstanceId());
}

bool GeneRuntimeRegistrationService::RegisterGene(GeneBase* gene, const GeneRuntimeDefinition& runtime) {
    // These refusals come before anything is released, so an earlier registration stays as it was.
    if (disposed_ || !session_.isActive() || !gene || !gene->Data()) return false;
    registerDefinition_(gene->AttributeDefinition());
    const std::int32_t id = gene->Object().InstanceId();
    // An older waiting entry has to go, or RegisterPendingGenes would later bring back its
    // outdated definition.
    pendingGenes_.Remove(id);
    // Services that the new definition no longer asks for would otherwise keep their old entry.
    ReleaseObject(id, {});

    // The set-up by content id comes before the lifecycle check, so it also runs for content that
    // skips the services below.
    if (runtime.contentId == MechanicalSeedRuntime::MechanicalSeedGeneId)
        MechanicalSeedRuntime::EnsureInstance();
    if (runtime.contentId == NightMarketPiggyBankFactory::PiggyBankGeneId)
        NightMarketPiggyGrowth::EnsureFor(gene);
    if (runtime.contentId == kRedFruitTree) session_.services.Obstacles()->EnsurePlantSubscriptions();
    const bool isLifecycleFree = IsLifecycleFreeContent(runtime.contentId);
    if (!isLifecycleFree) {
        const CombatHostServices& services = session_.services;
        // Both services are asked, even when the first has taken the gene. One yes is enough to go
        // on without a feature from NeedsCombatRuntime.
        const bool isConnector =
            runtime.connector && services.Connectors()->TryRegisterGene(gene, *runtime.connector);
        const bool isTopologyGene = services.TopologyGenes()->Register(gene, runtime.contentId);
        if (!isConnector && !isTopologyGene && !NeedsCombatRuntime(runtime)) return false;
    }

    // Lifecycle-free content gets a source type and no features. If it has no valid entity, its id
    // is still recorded at the end, but it isn't queued for another try.
    if (const EntityHandle entity = session_.EnsureEntity(&gene->Object()); entity.IsValid()) {
        session_.sourceTypes.RegisterSource(entity, runtime.contentId);
        if (!isLifecycleFree) RegisterFeatures(*gene, entity, runtime);
    } else if (!isLifecycleFree) {
        // Takes back a connector or topology entry made above, so that the gene doesn't wait half
        // registered. This drops the id as well, which is added again below.
        ReleaseObject(id, {});
        GameLog::LogWarning(gene->ContentId() + " 的新 GAS 实体仍在延迟回收，本次不会回退到旧 GE。");
        // The definition is copied because the caller's reference may be gone by the time of the
        // next try.
        pendingGenes_.InsertOrAssign(id, PendingGene{gene, std::make_shared<GeneRuntimeDefinition>(runtime)});
    }
    migratedObjectIds_.Add(id);
    return true;
}

void GeneRuntimeRegistrationService::RegisterPendingGenes() {
    if (pendingGenes_.empty()) return;
    bool hasRegistered = false;
    // The map is moved out first. RegisterGene removes from pendingGenes_ and this loop adds to
    // it, which would disturb an iteration over the member itself.
    for (const auto& [id, pending] : std::exchange(pendingGenes_, {})) {
        GeneBase* gene = pending.gene.Get();
        // Genes that vanished, died or were switched off while they waited are not queued again.
        if (!gene || gene->IsDead() || !gene->Object().IsActive()) continue;
        // Asking for the entity here first spares a gene that must go on waiting another warning
        // and another copy of its definition.
        if (session_.EnsureEntity(&gene->Object()).IsValid())
            hasRegistered |= RegisterGene(gene, *pending.runtime);
        else
            pendingGenes_.InsertOrAssign(id, pending);
    }
    // Their neighbours were linked to them while they had nothing to give.
    if (LinkManager* links = LinkManager::TryGetExisting(); links && hasRegistered) links->UpdateLinks();
}

// Needs a valid entity and an object whose earlier entries are released; RegisterGene sees to
// both.
void GeneRuntimeRegistrationService::RegisterFeatures(GeneBase& gene, EntityHandle entity,
                                                      const GeneRuntimeDefinition& runtime) {
    const CombatHostServices& services = session_.services;
    const GeneDefinition& has = runtime.definition;
    SceneObject* object = &gene.Object();
    if (has.economyCharge) services.EconomyCharge()->Register(&gene, *has.economyCharge);
    if (has.damageLifecycle) services.DamageLifecycle()->Register(&gene, *has.damageLifecycle);
    if (runtime.laserNetwork) services.GeneLaserNetworks()->Register(&gene, *runtime.laserNetwork);
    if (has.HasDynamicBehavior()) services.DynamicGenes()->RegisterDynamicGeneSource(&gene, entity, has);
    if (has.attributes.count > 0)
        services.AttributeRuntime()->SetAttributeProvider(object->InstanceId(),
                                                          {object, entity, has.attributes});
    if (has.fixedAssetCoinValue) services.FixedAssets()->Register(object, *has.fixedAssetCoinValue);
    if (has.fixedWeight) services.FixedWeights()->Register(object, has.fixedWeight->weight);
    if (has.linkedProjectiles.count > 0)
        services.LinkedProjectileBindings()->RegisterSource(object, entity, has.linkedProjectiles);
    if (has.linkedCombat.count > 0) services.LinkedCombat()->RegisterSource(object, entity, has.linkedCombat);
    if (has.linkedSpike) services.LinkedSpikes()->Register(&gene, entity, *has.linkedSpike);
    if (has.sheepAttackPerKill)
        services.SheepRuntime()->LinkedSheepGrowth()->RegisterSource(&gene, entity, *has.sheepAttackPerKill);
    ManaGeneRuntimeService& mana = *services.ManaRuntime()->ManaGenes();
    if (has.manaGrowth) mana.RegisterManaGeneGrowthSource(&gene, *has.manaGrowth);
    if (runtime.manaRuntime) mana.RegisterManaGeneRuntimeSource(&gene, entity, *runtime.manaRuntime);
    if (runtime.contentId == kLanolinVial && runtime.lanolinVial)
        services.SheepRuntime()->LanolinVial()->Register(&gene, *runtime.lanolinVial);
}

// Asks the services by id without checking what the gene had registered, so the object itself
// isn't needed. The expected entity matters to the connector service alone, and the calls from
// this class pass an empty handle.
void GeneRuntimeRegistrationService::ReleaseObject(std::int32_t objectId, EntityHandle expectedEntity) {
    const CombatHostServices& services = session_.services;
    services.AttributeRuntime()->RemoveAttributeProvider(objectId);
    services.LinkedProjectileBindings()->RemoveSource(objectId);
    services.LinkedCombat()->RemoveSource(objectId);
    services.LinkedSpikes()->Remove(objectId);
    services.SheepRuntime()->LinkedSheepGrowth()->RemoveSource(objectId);
    services.ManaRuntime()->ManaGenes()->RemoveManaGeneGrowthSource(objectId);
    services.ManaRuntime()->ManaGenes()->RemoveManaGeneRuntimeSource(objectId);
    services.DynamicGenes()->RemoveDynamicGeneSource(objectId);
    services.EconomyCharge()->Remove(objectId);
    services.DamageLifecycle()->Remove(objectId);
    services.Connectors()->RemoveSource(objectId, expectedEntity);
    services.TopologyGenes()->Remove(objectId);
    services.GeneLaserNetworks()->Remove(objectId);
    services.SheepRuntime()->LanolinVial()->Remove(objectId);
    services.FixedAssets()->Remove(objectId);
    services.FixedWeights()->Release(objectId);
    migratedObjectIds_.Remove(objectId);
}

void GeneRuntimeRegistrationService::Dispose() {
    // Setting the flag first makes a second call do nothing and has RegisterGene refuse genes
    // while the releases run.
    if (std::exchange(disposed_, true)) return;
    // The loop below takes the front id each time, because ReleaseObject removes the id that it is
    // given; without that removal it would not end. The id is passed by value, so it outlives its
    // entry in the set.
    pendingGenes_.clear();
    while (!migratedObjectIds_.empty()) ReleaseObject(*migratedObjectIds_.begin(), {});
}

}  // namespace game
