#pragma once

#include <algorithm>
#include <cstdint>

namespace game {

// Everybody who gives or reads life steal keeps it within these bounds.
struct LifestealStackLimit {
    static constexpr std::int32_t Maximum = 99999;

    static constexpr std::int32_t Clamp(std::int64_t stacks) {
        return static_cast<std::int32_t>(std::clamp<std::int64_t>(stacks, 0, Maximum));
    }
};

}  // namespace game
