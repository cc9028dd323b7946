#pragma once

#include "combat/content/rules/linked_rules.h"
#include "combat/statuses/status_session.h"

namespace game {

// Gives a tower the rules that its linked genes add to its shots.
class LinkedProjectileBindingService {
public:
    explicit LinkedProjectileBindingService(const StatusSession&) {}

    // UNBUILT: must register the gene.
    void RegisterSource(SceneObject*, EntityHandle, const LinkedProjectileRuleSet&) {}
    // UNBUILT: must forget the gene.
    void RemoveSource(std::int32_t /*objectId*/) {}
    // UNBUILT: must add the gene's rules to the tower.
    void ApplySource(SceneObject*, AbilitySystemComponent*, std::int32_t /*sourceId*/,
                     std::int32_t /*count*/) {}
    // UNBUILT: must register the tower as a target, and give it the ability of linked shots.
    void EnsureAbility(SceneObject*, AbilitySystemComponent*) {}
    // UNBUILT: must set the tower's own rules.
    void SetDirectProviders(TowerBase*, AbilitySystemComponent*, const LinkedProjectileRuleSet&) {}
    // UNBUILT: must drop the tower's own rules.
    void ClearDirectProviders(SceneObject*) {}
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
    // UNBUILT: must set what the tags of its neighbours add to the tower's own rules.
    void SetDirectTagMagnitude(SceneObject*, float) {}
};

}  // namespace game
