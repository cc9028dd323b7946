#pragma once

#include "combat/ability_system/values/handles.h"
#include "combat/unit_state/values/unit_id.h"
#include "core/prelude.h"
#include "mechanics/genes/gene_acid_pool_runtime_service.h"

#include <cstdint>
#include <span>

namespace engine {
class SceneObject;
}

namespace game {

class AbilitySystemComponent;
class DirectionalGeneService;
class GeneBase;
class TowerBase;
struct GeneDefinition;

// Genes whose effect changes during play.
class DynamicGeneRuntimeService {
public:
    // The session makes and owns it.
    DirectionalGeneService* DirectionalGenes = nullptr;

    GeneAcidPoolRuntimeService* AcidPools() { return &acidPools_; }

    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    void BindDependencies(Dependencies&&...) {}
    // UNBUILT: must listen to the level, mana, seeds and weight.
    void InitializeDynamicGeneGameplay() {}
    // UNBUILT: must run the genes.
    void TickDynamicGeneGameplay(float /*deltaSeconds*/) {}
    // UNBUILT: must apply the changes of weight.
    void FlushWeightConsumers() {}
    // UNBUILT: must start the gene.
    void RegisterDynamicGeneSource(GeneBase*, EntityHandle, const GeneDefinition&) {}
    // UNBUILT: must stop it.
    void RemoveDynamicGeneSource(std::int32_t /*objectId*/) {}
    // UNBUILT: must say whether this object's gene is registered under the id.
    bool HasDynamicGeneSource(std::int32_t /*objectId*/, SceneObject* /*source*/) const { return {}; }
    // UNBUILT: must give the gene's effect to the target.
    void ApplyDynamicGeneLink(SceneObject* /*target*/, AbilitySystemComponent*, std::int32_t /*sourceId*/,
                              std::int32_t /*count*/, std::span<const UnitId> /*route*/) {}
    // UNBUILT: must take them all back.
    void ClearDynamicGeneLinks(SceneObject* /*target*/) {}
    // UNBUILT: must answer how long the tower's fruits freeze.
    float ResolveGeneFruitFreezeDuration(const TowerBase*) const { return {}; }
    // UNBUILT: must answer the stacks that the gene adds to a shot.
    std::int32_t ResolveDynamicGeneProjectileStacks(SceneObject* /*source*/, const TowerBase*) const {
        return {};
    }
    // UNBUILT: must stop every gene.
    void DisposeRuntime() {}
    // UNBUILT: must give the attack that linked phantom recyclers add.
    float GetPhantomRecyclerAttackContribution(const SceneObject*) const { return 0; }
    // UNBUILT: must let a blood pact take the rage.
    bool TryAbsorbGeneRage(const TowerBase*, std::int32_t /*stacks*/) { return false; }
    // UNBUILT: must answer the definition of a registered source.
    const GeneDefinition* TryGetSourceDefinition(std::int32_t /*objectId*/) const { return nullptr; }
    // UNBUILT: must answer the largest RuntimeStacks among the usable links of this source.
    std::int32_t GetLargestRuntimeStacks(std::int32_t /*objectId*/) const { return 0; }

private:
    GeneAcidPoolRuntimeService acidPools_;
};

}  // namespace game
