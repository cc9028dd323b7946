#pragma once

#include "combat/ability_system/attributes/modifier.h"
#include "combat/ability_system/definitions/effect_types.h"
#include "combat/ability_system/tags/tag_query.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace game {

class GameplayEffectDefinition;
class GameplayEffectLogic;
class ICustomEffectStateFactory;

// Fill in what differs from an instant effect without consequences, then Build().
struct GameplayEffectDefinitionBuilder {
    std::string assetId;
    GameplayEffectDurationType durationType = GameplayEffectDurationType::Instant;
    float duration = 0;  // seconds
    float period = 0;    // seconds; 0: not periodic
    GameplayEffectPeriodExecutionPolicy periodExecutionPolicy = GameplayEffectPeriodExecutionPolicy::CatchUp;
    // The first period is due at once.
    bool executePeriodicOnApplication = false;
    GameplayTagQuery applicationRequirements;  // the owner must match to get the effect,
    GameplayTagQuery ongoingRequirements;      // and for the effect to act;
    GameplayTagQuery removalRequirements;      // matching this one ends it,
    GameplayTagQuery blockedByTags;            // and this one refuses it. Empty ones do nothing.
    std::vector<GameplayTagId> effectTags;     // what it is
    std::vector<GameplayTagId> grantedTags;    // what it gives its owner,
    std::vector<GameplayTagId> immunityTags;   // and what it protects from
    std::vector<AttributeModifierDefinition> modifiers;
    GameplayEffectStackingPolicy stacking;
    GameplayEffectCueSet cues;
    std::shared_ptr<GameplayEffectLogic> logic;
    std::shared_ptr<ICustomEffectStateFactory> customStateFactory;

    std::shared_ptr<const GameplayEffectDefinition> Build() const;
};

// One kind of effect. Never changes; its logic is shared by all effects of the kind.
class GameplayEffectDefinition {
public:
    explicit GameplayEffectDefinition(const GameplayEffectDefinitionBuilder& builder);

    const std::string& AssetId() const { return data_.assetId; }
    GameplayEffectDurationType DurationType() const { return data_.durationType; }
    float Duration() const { return data_.duration; }
    float Period() const { return data_.period; }
    GameplayEffectPeriodExecutionPolicy PeriodExecutionPolicy() const { return data_.periodExecutionPolicy; }
    bool ExecutePeriodicOnApplication() const { return data_.executePeriodicOnApplication; }
    const GameplayTagQuery& ApplicationRequirements() const { return data_.applicationRequirements; }
    const GameplayTagQuery& OngoingRequirements() const { return data_.ongoingRequirements; }
    const GameplayTagQuery& RemovalRequirements() const { return data_.removalRequirements; }
    const GameplayTagQuery& BlockedByTags() const { return data_.blockedByTags; }
    std::span<const GameplayTagId> EffectTags() const { return data_.effectTags; }
    std::span<const GameplayTagId> GrantedTags() const { return data_.grantedTags; }
    std::span<const GameplayTagId> ImmunityTags() const { return data_.immunityTags; }
    std::span<const AttributeModifierDefinition> Modifiers() const { return data_.modifiers; }
    const GameplayEffectStackingPolicy& Stacking() const { return data_.stacking; }
    const GameplayEffectCueSet& Cues() const { return data_.cues; }
    GameplayEffectLogic& Logic() const { return *data_.logic; }
    // Null for effects without a state of their own.
    ICustomEffectStateFactory* CustomStateFactory() const { return data_.customStateFactory.get(); }

private:
    GameplayEffectDefinitionBuilder data_;
};

}  // namespace game
