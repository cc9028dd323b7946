#pragma once

#include <cstdint>

namespace game {

struct ProjectileRuleMath {
    // UNBUILT: must add the extra pools that the target's poison earns.
    static std::int32_t ResolveToxicPoolCount(std::int32_t baseCount, std::int32_t /*poisonStacks*/,
                                              std::int32_t /*stacksPerExtraPool*/,
                                              std::int32_t /*extraPoolsPerStep*/,
                                              std::int32_t /*maxExtraPools*/) {
        return baseCount;
    }
};

}  // namespace game
