/*
 * Gives a tower permanent attack for each sheep it kills, as much as its linked genes grant. Genes
 * register first, then ApplyProvider records on the tower what each is worth, and a reported kill
 * pays that out. Objects are known by instance ID together with their entity, so a reused object
 * doesn't inherit old links.
 */
#include "mechanics/links/linked_sheep_growth_service.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/unit_state/state/unit_state.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "mechanics/genes/gene_runtime_utility.h"

namespace game {

namespace {

bool IsSameUnit(const FieldItem* unit, EntityHandle entity) {
    // The state must have a current entity as well; a stored handle alone doesn't prove that the
    // unit is still there.
    return unit && unit->UnitState() && unit->UnitState()->HasCurrentEntity() &&
           unit->CombatEntity() == entity;
}

}  // namespace

void LinkedSheepGrowthService::RegisterSource(GeneBase* gene, EntityHandle entity, float attackPerKill) {
    if (disposed_ || !IsSameUnit(gene, entity)) return;
    // Also drops what the earlier registration gave to towers, so the gene has to be applied again
    // after this.
    RemoveSource(gene->Object().InstanceId());
    sources_[gene->Object().InstanceId()] = {gene, entity, attackPerKill};
}

void LinkedSheepGrowthService::RemoveSource(std::int32_t objectId) {
    if (sources_.erase(objectId) == 0) return;
    for (auto& [id, target] : targets_) target.Contributions.erase(objectId);
}

const LinkedSheepGrowthService::SourceRegistration* LinkedSheepGrowthService::FindCurrent(
    std::int32_t objectId) const {
    // A stale source counts as absent but isn't erased here.
    const auto found = sources_.find(objectId);
    return found != sources_.end() && IsSameUnit(found->second.Gene.Get(), found->second.Entity)
               ? &found->second
               : nullptr;
}

void LinkedSheepGrowthService::ApplyProvider(SceneObject* object, AbilitySystemComponent* system,
                                             std::int32_t sourceId, std::int32_t applicationCount) {
    const SourceRegistration* source = FindCurrent(sourceId);
    TowerBase* tower = object ? object->TryGet<TowerBase>() : nullptr;
    if (!source || !system || !system->IsOperational() || !IsSameUnit(tower, system->Owner())) return;
    TargetRegistration& target = targets_[object->InstanceId()];
    // A new entity on the same object starts with no contributions.
    if (target.Entity != system->Owner()) target = {tower, system->Owner(), {}};
    // Set and not added: at 2 per kill, 3 applications give 6, and applying again with 1 gives 2.
    target.Contributions[sourceId] = source->AttackPerKill * static_cast<float>(applicationCount);
}

void LinkedSheepGrowthService::ClearProviders(SceneObject* target) {
    if (target) RemoveTarget(target->InstanceId());
}

void LinkedSheepGrowthService::NotifySheepKilled(std::int32_t killerEntityId) {
    const auto found = std::ranges::find_if(targets_, [&](const auto& entry) {
        const TargetRegistration& target = entry.second;
        return IsSameUnit(target.Tower.Get(), target.Entity) &&
               target.Tower->Persistence()->EntityID() == killerEntityId;
    });
    if (found == targets_.end()) return;
    // Works on a copy, so the loop stays valid if the added attack leads to links being changed.
    const TargetRegistration killer = found->second;
    for (const auto& [sourceId, attack] : killer.Contributions)
        if (const SourceRegistration* source = FindCurrent(sourceId))
            GeneRuntimeUtility::AddPermanentAttack(killer.Tower.Get(), attack, "Growth.Sheep",
                                                   source->Gene->UnitState()->Id(), source->Gene->ContentId(),
                                                   "1", "Attack");
}

void LinkedSheepGrowthService::Dispose() {
    // Blocks later registrations. With no sources left, ApplyProvider can't create targets either.
    disposed_ = true;
    sources_.clear();
    targets_.clear();
}

}  // namespace game
