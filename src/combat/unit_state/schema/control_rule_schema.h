#pragma once

#include "combat/ability_system/values/handles.h"

namespace game {

class AbilitySystemComponent;
class GameplayAttributeCatalog;

// The float attributes that slowing, freezing, cold and wounds read and change.
class ControlRuleSchema {
public:
    explicit ControlRuleSchema(GameplayAttributeCatalog& catalog);

    GameplayAttributeId SlowWeakening;
    GameplayAttributeId ExtraFrozenTime;
    GameplayAttributeId WoundDamageBonusPerStack;
    GameplayAttributeId ColdSlowReduction;
    GameplayAttributeId ColdFrozenDurationReduction;

    // 1 when nothing weakens slows, 0 when the owner can't be slowed.
    float GetSlowStrength(const AbilitySystemComponent& owner) const;
    float GetFrozenExtension(const AbilitySystemComponent& owner) const;
};

}  // namespace game
