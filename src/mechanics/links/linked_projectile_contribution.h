#pragma once

#include "combat/content/rules/linked_rules.h"

namespace game {

// What one gene, or the tower itself, adds to a tower's shots. What the numbers mean depends on the kind.
struct LinkedProjectileContribution {
    LinkedProjectileRuleKind Kind{};
    Ref<SceneObject> SourceObject;
    float Magnitude = 0;
    float Duration = 0;
    std::int32_t Value = 0;
    std::int32_t AuxiliaryValue = 0;
    std::int32_t Requirement = 0;
    std::int32_t Count = 0;
    float TickInterval = 0;
    float AuxiliaryMagnitude = 0;
    float TertiaryMagnitude = 0;
    float AreaBonusPercent = 0;
    bool ApplyOncePerSource = false;

    static LinkedProjectileContribution From(const LinkedProjectileRule& rule, SceneObject* source);
};

}  // namespace game
