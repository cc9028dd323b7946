#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "engine/base/hash.h"

namespace game {

// Turns a source key into a positive id that is the same in every run.
struct StableGameplayProviderId {
    static std::int32_t Resolve(std::string_view sourceKey) {
        return std::max(1, static_cast<std::int32_t>(engine::Fnv1a32(sourceKey) & 0x7fffffffu));
    }
};

}  // namespace game
