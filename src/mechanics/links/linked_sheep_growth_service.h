#pragma once

#include "combat/statuses/status_session.h"

namespace game {

class GeneBase;

// The genes that let a tower grow with every sheep it kills.
class LinkedSheepGrowthService {
public:
    // UNBUILT: must register the gene.
    void RegisterSource(GeneBase*, EntityHandle, float /*attackPerKill*/) {}
    // UNBUILT: must forget the gene.
    void RemoveSource(std::int32_t /*objectId*/) {}
    // UNBUILT: must say whether the object is such a gene.
    bool ContainsSource(std::int32_t /*objectId*/) const { return false; }
    // UNBUILT: must link the gene to the tower.
    void ApplyProvider(SceneObject*, AbilitySystemComponent*, std::int32_t /*sourceId*/,
                       std::int32_t /*count*/) {}
    // UNBUILT: must drop what the tower has from its links.
    void ClearProviders(SceneObject*) {}
    // UNBUILT: must forget the tower.
    void RemoveTarget(std::int32_t /*objectId*/) {}
    // UNBUILT: must let the tower with this persistence id grow by what its links give.
    void NotifySheepKilled(std::int32_t /*killerEntityId*/) {}
    // UNBUILT: must drop everything.
    void Dispose() {}
};

}  // namespace game
