#pragma once

#include "combat/content/rules/linked_rules.h"
#include "combat/statuses/status_session.h"

namespace game {

class GeneBase;

// The genes that give their neighbours spikes.
class LinkedSpikeRegistry {
public:
    explicit LinkedSpikeRegistry(const StatusSession&) {}

    // UNBUILT: must register the gene.
    void Register(GeneBase*, EntityHandle, const LinkedSpikeProvider&) {}
    // UNBUILT: must forget the gene.
    void Remove(std::int32_t /*objectId*/) {}
    // UNBUILT: must say whether the object is such a gene.
    bool Contains(std::int32_t /*objectId*/) const { return false; }
    // UNBUILT: must give the unit the gene's spikes.
    void Apply(SceneObject*, AbilitySystemComponent*, std::int32_t /*sourceId*/, std::int32_t /*count*/) {}
};

}  // namespace game
