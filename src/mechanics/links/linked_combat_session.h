#pragma once

#include "combat/content/rules/linked_rules.h"
#include "combat/statuses/status_session.h"

namespace game {

// What linked genes do for their neighbours in combat.
class LinkedCombatSession {
public:
    explicit LinkedCombatSession(const StatusSession&) {}

    // UNBUILT: must follow the start and the end of the level's combats.
    void BindLevel(LevelManager*) {}
    // UNBUILT: must register the gene.
    void RegisterSource(SceneObject*, EntityHandle, const LinkedCombatRuleSet&) {}
    // UNBUILT: must forget the gene.
    void RemoveSource(std::int32_t /*objectId*/) {}
    // UNBUILT: must say whether the object is such a gene.
    bool HasLiveSource(std::int32_t /*objectId*/) const { return false; }
    // UNBUILT: must add the gene's rules to the unit.
    void Apply(SceneObject*, AbilitySystemComponent*, std::int32_t /*sourceId*/, std::int32_t /*count*/) {}
    // UNBUILT: must drop what the unit has from its links.
    void ClearTargetContributions(const SceneObject*) {}
    // UNBUILT: must forget the object.
    void ReleaseEntity(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: must run the timed rules.
    void Tick(float /*deltaSeconds*/) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
