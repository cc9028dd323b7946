#pragma once

#include "skills/loot/loot_chest_seed_context.h"

#include <span>
#include <vector>

namespace game {

// Random choices that repeat after a saved game: a hash of the run's seed and of keys that name the choice.
// Saved chests rely on every bit of it.
class LootChestDeterminism {
public:
    using Keys = std::span<const std::int32_t>;

    static std::uint32_t Hash(std::int32_t runSeed, Keys keys);
    static std::uint32_t Mix(std::uint32_t value);

    // From 0 up to and including 1: the highest hashes round to it.
    static float Value01(std::int32_t runSeed, Keys keys);
    // The minimum when there is nothing between the two.
    static std::int32_t Range(std::int32_t runSeed, std::int32_t minInclusive, std::int32_t maxExclusive,
                              Keys keys);

    // The numbers of the context, without the seed, then the draw's own.
    static std::vector<std::int32_t> BuildContextKeys(const LootChestSeedContext& context, Keys keys);
    // Without a context: 0, and the minimum.
    static float ContextValue01(const LootChestSeedContext* context, Keys keys);
    static std::int32_t ContextRange(const LootChestSeedContext* context, std::int32_t minInclusive,
                                     std::int32_t maxExclusive, Keys keys);
};

}  // namespace game
