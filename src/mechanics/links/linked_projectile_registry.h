#pragma once

#include "combat/content/rules/linked_rules.h"
#include "combat/statuses/status_session.h"
#include "mechanics/links/linked_projectile_contribution.h"

namespace game {

// Which genes change shots, and what each tower has from them.
class LinkedProjectileRegistry {
public:
    explicit LinkedProjectileRegistry(const StatusSession&) {}

    // UNBUILT: must say whether the object changes the shots of its neighbours.
    bool HasLiveSource(std::int32_t /*objectId*/) const { return false; }
    // UNBUILT: must say whether the tower has such a rule.
    bool TargetHasProvider(const SceneObject*, LinkedProjectileRuleKind) const { return false; }
    // UNBUILT: must drop what the tower has from its links.
    void ClearLinkedContributions(const SceneObject*) {}
    // UNBUILT: must forget the object.
    void ReleaseEntity(std::int32_t /*objectId*/, bool /*forget*/) {}
    // UNBUILT: must forget everything.
    void Clear() {}
    // UNBUILT: must list what the tower has from its links, in order.
    std::span<const LinkedProjectileContribution> ProvidersOf(const SceneObject* /*tower*/) const {
        return {};
    }
    // UNBUILT: these two must answer a tower's own rules, and what tags add to them.
    const LinkedProjectileRuleSet* DirectProvidersOf(const SceneObject*) const { return nullptr; }
    float DirectTagMagnitudeOf(const SceneObject*) const { return 0; }
    // UNBUILT: must answer the rules of a registered gene.
    const LinkedProjectileRuleSet* SourceRulesOf(const SceneObject*) const { return nullptr; }
};

}  // namespace game
