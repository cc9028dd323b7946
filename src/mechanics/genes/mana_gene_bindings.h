#pragma once

#include <memory>
#include <string>
#include <vector>

#include "combat/content/genes/gene_runtime_configurations.h"
#include "mechanics/genes/mana_gene_runtime_service.h"

namespace game {

class FieldItem;

// A unit that mana genes are linked to.
struct ManaGeneTargetRegistration {
    Ref<SceneObject> OwnerObject;
    EntityHandle Entity;
    AbilityHandle ProjectileAbility;
    std::vector<ManaGeneRuntimeService::LinkPtr> Links;
    std::string AstralWeightSourceKey;
    float AppliedAstralWeight = 0;
    bool RefreshingAstralWeight = false;
};

// What one mana gene does to one unit. The plain one only names the unit for its gene.
class ManaGeneLinkBinding {
public:
    virtual ~ManaGeneLinkBinding() = default;

    // False when the link can't work; it is removed then.
    virtual bool Activate() { return true; }
    virtual void Dispose() {}
    virtual void Tick() {}
    virtual void OnTargetManaDeltaChanged(std::int32_t /*delta*/) {}
    virtual void OnCombatEnd() {}
    virtual bool RequiresProjectileAbility() const { return false; }
    virtual void AppendProjectileRules(ProjectileHitRuleWriter&) const {}
    virtual bool TrySettlePoison(std::int32_t /*attackSerial*/, EnemyBase&) { return false; }

    // The service fills these in before it activates the link.
    ManaGeneRuntimeService::SourcePtr Source;
    ManaGeneRuntimeService::TargetPtr Target;
    // Null when the unit is a gene.
    Ref<TowerBase> TargetTower;
    std::int32_t ApplicationCount = 1;
    bool IsActive = false;
};

// One mana gene on the field; there is a class for each kind.
class ManaGeneSourceBinding : public std::enable_shared_from_this<ManaGeneSourceBinding> {
public:
    using LinkPtr = ManaGeneRuntimeService::LinkPtr;

    static ManaGeneRuntimeService::SourcePtr Create(ManaGeneRuntimeService& runtime, GeneBase& gene,
                                                    EntityHandle entity,
                                                    const ManaGeneRuntimeConfiguration& configuration);
    ManaGeneSourceBinding(ManaGeneRuntimeService& runtime, GeneBase& gene, EntityHandle entity,
                          ManaGeneRuntimeConfiguration configuration);
    virtual ~ManaGeneSourceBinding() = default;

    virtual void Activate() {}
    virtual void Dispose() {}
    virtual bool ProvidesLinkEffects() const { return false; }
    // Null for a unit that this kind doesn't act on. The tower is null for a gene.
    virtual LinkPtr CreateLink(const TowerBase* /*tower*/) { return nullptr; }
    virtual void OnManaTotalChanged(std::int32_t /*total*/) {}
    // Of the gene itself, and never below 1.
    virtual void OnManaGained(std::int32_t /*amount*/) {}
    virtual void OnCombatEnd() {}
    virtual void OnShopEntered() {}
    virtual void OnGeneStateRestored() {}
    // What an astral anchor multiplies weight by.
    virtual float CurrentMultiplier() const { return 1; }
    // The attack that a watering can owes, or that a nest has given in this round.
    virtual float TooltipAttack() const { return 0; }

    // Null once the gene is gone.
    SceneObject* OwnerObject() const;

    ManaGeneRuntimeService& Runtime;
    const Ref<GeneBase> Gene;
    const std::int32_t ObjectId;
    const EntityHandle Entity;
    const ManaGeneRuntimeConfiguration Rule;
    std::vector<LinkPtr> Links;
    bool IsActive = false;

protected:
    std::int32_t ManaThreshold() const { return std::max(1, Rule.manaThreshold); }
    // Counts a gain, in combat only, and answers the thresholds that it completes.
    std::int32_t CountCombatMana(std::int32_t amount);

    // Toward the next threshold.
    std::int64_t accumulatedMana_ = 0;

private:
    // The kinds that work through guards and phantoms.
    static ManaGeneRuntimeService::SourcePtr CreateGuardKind(
        ManaGeneRuntimeService& runtime, GeneBase& gene, EntityHandle entity,
        const ManaGeneRuntimeConfiguration& configuration);
};

}  // namespace game
