#pragma once

#include "combat/content/reader/mechanism_table.h"
#include "core/vocabulary/unit_property.h"

namespace game {

// One bonus that a gene gives to linked towers. The limits hold for the property as long as the bonus does.
struct AttributeContributionSpec {
    EUnitProperty property{};
    EPropertyBonusType bonusType{};
    float magnitude = 0;
    std::optional<float> minimum = {};
    std::optional<float> maximum = {};
};

// Up to three of them.
struct AttributeContributionSet {
    std::string contentId = {};
    std::int32_t count = 0;
    AttributeContributionSpec first = {};
    AttributeContributionSpec second = {};
    AttributeContributionSpec third = {};

    // 0 to 2.
    const AttributeContributionSpec& Get(std::int32_t index) const;

    static const MechanismTable<AttributeContributionSet>& Table();
};

}  // namespace game
