/*
 * Moves the damage left in a hit from a unit to one armor connector gene among its links.
 * TryTransferPostArmorDamage rejects hits that can't move, lets SelectReceiver pick the gene,
 * commits a marked copy to it and zeroes the original.
 */
#include "mechanics/links/connector_damage_transfer_service.h"

#include "combat/statuses/host_damage_commit.h"
#include "field/entities/gene_base.h"
#include "mechanics/links/grid_adjacency_rules.h"

namespace game {

// More armor, then more health, then the older gene.
bool ConnectorDamageTransferService::IsHigherPriority(const GeneBase& candidate, const GeneBase& best) {
    const auto rank = [](const GeneBase& gene) {
        // Tuples compare from left to right, so armor 5 with 10 health beats armor 4 with 90. The
        // id is negated to let the smaller one win.
        return std::tuple(gene.Armor(), gene.Hp(), -gene.Object().InstanceId());
    };
    return rank(candidate) > rank(best);
}

GeneBase* ConnectorDamageTransferService::SelectReceiver(ILinkable& protectedUnit) {
    GeneBase* best = nullptr;
    for (const Ref<ILinkable>& unit : protectedUnit.GetLinks()) {
        auto* gene = dynamic_cast<GeneBase*>(unit.Get());
        if (!gene || gene->ContentId() != ArmorConnectorId || gene->IsDead() || gene->Hp() <= 0) continue;
        if (!best || IsHigherPriority(*gene, *best)) best = gene;
    }
    return best;
}

bool ConnectorDamageTransferService::TryTransferPostArmorDamage(ILinkable* protectedUnit, DamageInfo& hit) {
    if (!protectedUnit || hit.armorConnectorDamageTransferred || hit.damage <= 0 ||
        LinkEffectReach::IsCutOffFromGenes(protectedUnit->GetSceneObject()))
        return false;
    GeneBase* receiver = SelectReceiver(*protectedUnit);
    if (!receiver) return false;

    DamageInfo moved = hit.CloneForDamageTransfer();
    // Set before the commit, so that a transfer attempted from within it is refused and linked
    // connector genes can't pass the hit around.
    moved.armorConnectorDamageTransferred = true;
    moved.hitObj = moved.targetObj = receiver->Object();
    moved.hitPosition = receiver->Transform().Position();
    HostDamageCommit::CommitDamage(receiver, moved);
    hit.damage = 0;
    return true;
}

}  // namespace game
