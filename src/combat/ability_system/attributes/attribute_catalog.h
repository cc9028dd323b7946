#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/ordered_map.h"

#include <string>
#include <string_view>
#include <vector>

namespace game {

struct GameplayAttributeDebugSnapshot;

// One float stat: its name, range and the way its percentages work.
struct GameplayAttributeDefinition {
    std::string assetId;
    float minimum = 0;
    float maximum = 0;
    // Percentages never touch the flat bonuses.
    bool percentAffectsBaseOnly = false;
    float minimumPercentFactor = 0;
    // −50 % of the base divides by 1.5 in place of halving.
    bool negativeBasePercentUsesReciprocal = false;

    GameplayAttributeDefinition() = default;
    GameplayAttributeDefinition(std::string assetId, float minimum, float maximum,
                                bool percentAffectsBaseOnly, float minimumPercentFactor,
                                bool negativeBasePercentUsesReciprocal);
};

// The last word on one unit's stat. The default one limits nothing.
struct GameplayAttributeLimits {
    bool isConfigured = false;
    float minimum = 0;
    float maximum = 0;
    // The value may exceed this by at most `maximumBonus`.
    float bonusBase = 0;
    float maximumBonus = 0;

    GameplayAttributeLimits() = default;
    GameplayAttributeLimits(float minimum, float maximum, float bonusBase, float maximumBonus);

    float Apply(float value, GameplayAttributeDebugSnapshot* debug = nullptr) const;
};

class GameplayAttributeCatalog {
public:
    GameplayAttributeId Register(GameplayAttributeDefinition definition);
    void Seal() { sealed_ = true; }
    bool IsSealed() const { return sealed_; }
    std::int32_t Count() const { return static_cast<std::int32_t>(definitions_.size()); }
    const GameplayAttributeDefinition& Get(GameplayAttributeId id) const;
    GameplayAttributeId Resolve(std::string_view assetId) const;

private:
    engine::OrderedMap<std::string, GameplayAttributeId> idsByAssetId_;
    std::vector<GameplayAttributeDefinition> definitions_;
    bool sealed_ = false;
};

}  // namespace game
