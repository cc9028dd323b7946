#pragma once

#include "core/vocabulary/item_tag.h"

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

namespace game {

// What the content registry asks the running game. The folders that know the answers set these; unset means
// that there is no run.
struct RunRules {
    // Whether the run's difficulty has this modifier.
    static inline std::function<bool(std::string_view modifierId)> hasDifficultyModifier;
    // The token tags that the player owns; none while tokens play no part.
    static inline std::function<std::optional<std::vector<EItemTag>>()> ownedTokenTags;
};

}  // namespace game
