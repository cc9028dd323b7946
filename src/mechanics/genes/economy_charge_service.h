#pragma once

#include <optional>
#include "core/prelude.h"
#include "engine/scene/object.h"

#include <cstdint>

namespace game {

struct EconomyChargeSnapshot {
    float attackPercent = 0;
};
class GeneBase;
class ILinkable;
struct EconomyChargeConfiguration;

// Items that charge during combat and then pay.
class EconomyChargeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit EconomyChargeService(Dependencies&&...) {}

    // UNBUILT: must charge the items.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: must apply the changes of weight.
    void FlushWeightConsumers() {}
    // UNBUILT: must queue the removal of a source, link or mortgage.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must count the sources.
    std::int32_t SourceCount() const { return {}; }
    // UNBUILT: must count their links.
    std::int32_t LinkCount() const { return {}; }
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must register the gene.
    void Register(GeneBase*, const EconomyChargeConfiguration&) {}
    // UNBUILT: must say whether the object is such a gene.
    bool ContainsSource(std::int32_t /*objectId*/) const { return false; }
    // UNBUILT: must link the gene to the unit.
    void ApplyLink(SceneObject* /*target*/, std::int32_t /*sourceId*/) {}
    // UNBUILT: must link the gene to the unit through a connector.
    void ApplyConnectorLink(SceneObject* /*target*/, SceneObject* /*source*/) {}
    // UNBUILT: must drop the unit's links.
    void ClearLinks(SceneObject* /*target*/) {}
    // UNBUILT: must follow which genes may act.
    void RefreshAvailability() {}
    // UNBUILT: must hand the mortgages on the unit to their service.
    void CollectMortgageLinks(ILinkable*) {}
    // UNBUILT: must shorten the item's charge.
    void Accelerate(const SceneObject*, float /*seconds*/) const {}
    // UNBUILT: must answer the gene's numbers.
    std::optional<EconomyChargeSnapshot> TryGetSnapshot(const GeneBase*) const { return {}; }
};

}  // namespace game
