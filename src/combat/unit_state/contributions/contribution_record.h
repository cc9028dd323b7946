#pragma once

#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"

// The insides of AttributeContributionService, for its own .cpp files.
namespace game {

// One live bonus. The service's indices all lead here.
struct AttributeContributionService::Contribution {
    AttributeContributionHandle handle;
    std::int32_t objectId = 0;
    EntityHandle entity;
    EntityHandle origin;
    EUnitProperty property = EUnitProperty::None;
    EPropertyBonusType bonus = EPropertyBonusType::None;
    // As it was given: a percentage is not divided yet.
    GameplayModifierValue value;
    // Set for those that Set made.
    InternedText sourceKey;
    std::string ruleId;
    UnitStatePtr state;
    UnitAttributeSourcePtr source;
    // The neighbours in the list of one scene object, newest first.
    Contribution* previous = nullptr;
    Contribution* next = nullptr;
};

// All that a new bonus is made of.
struct AttributeContributionService::Creation {
    engine::SceneObject* owner = nullptr;
    std::int32_t objectId = 0;
    AbilitySystemComponent* asc = nullptr;
    EUnitProperty property = EUnitProperty::None;
    EPropertyBonusType bonus = EPropertyBonusType::None;
    GameplayModifierValue value;
    std::string_view sourceKey = {};
    std::string_view ruleId = {};
    EntityHandle origin = {};
    AttributeSourceIdentityPtr identity = nullptr;
    std::span<const AttributeDependencyInput> dependencies = {};
    const GameplayStateCommandContext* context = nullptr;
    SourceChangeBatch* batch = nullptr;
};

// The value of a unit's source for a bonus as it was given.
GameplayModifierValue ScaleContribution(EUnitProperty property, EPropertyBonusType bonus,
                                        const GameplayModifierValue& value);

}  // namespace game
