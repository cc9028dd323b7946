/*
 * Turns a run's seed and a list of integer keys into numbers that repeat for the same input,
 * without keeping state. Hash folds the keys into 32 bits, Value01 and Range shape the result, and
 * the context versions put the chest's own numbers before the caller's keys.
 */
#include "skills/loot/loot_chest_determinism.h"

namespace game {
namespace {

constexpr std::uint32_t kGolden = 0x9E3779B9;

}  // namespace

// Each step can be reversed, as both multipliers are odd, so two different values never give the
// same result.
std::uint32_t LootChestDeterminism::Mix(std::uint32_t value) {
    value ^= value >> 16;
    value *= 0x7FEB352Du;
    value ^= value >> 15;
    value *= 0x846CA68Bu;
    return value ^ (value >> 16);
}

std::uint32_t LootChestDeterminism::Hash(std::int32_t runSeed, Keys keys) {
    // Mix turns 0 into 0; the constant keeps a seed of 0 from starting there.
    std::uint32_t hash = Mix(static_cast<std::uint32_t>(runSeed) ^ kGolden);
    for (const std::int32_t key : keys)
        hash = Mix(hash ^ (kGolden + (hash << 6) + (hash >> 2) + static_cast<std::uint32_t>(key)));
    return hash;
}

float LootChestDeterminism::Value01(std::int32_t runSeed, Keys keys) {
    return static_cast<float>(Hash(runSeed, keys)) * 0x1p-32f;
}

std::int32_t LootChestDeterminism::Range(std::int32_t runSeed, std::int32_t minInclusive,
                                         std::int32_t maxExclusive, Keys keys) {
    if (maxExclusive <= minInclusive) return minInclusive;
    // In unsigned numbers: the span may be wider than an int32.
    const auto least = static_cast<std::uint32_t>(minInclusive);
    // From -5 to 5 the subtraction wraps round to 10; a hash of 23 then gives 3, and so -2.
    const std::uint32_t span = static_cast<std::uint32_t>(maxExclusive) - least;
    return static_cast<std::int32_t>(least + Hash(runSeed, keys) % span);
}

std::vector<std::int32_t> LootChestDeterminism::BuildContextKeys(const LootChestSeedContext& context,
                                                                 Keys keys) {
    // This order is part of the hash: moving or adding a number changes every draw made from a
    // context.
    std::vector<std::int32_t> all{context.Round, context.ChestSequence, context.ChestType,
                                  context.ChestSource, context.RerollIndex};
    all.insert(all.end(), keys.begin(), keys.end());
    return all;
}

float LootChestDeterminism::ContextValue01(const LootChestSeedContext* context, Keys keys) {
    return context ? Value01(context->RunSeed, BuildContextKeys(*context, keys)) : 0;
}

std::int32_t LootChestDeterminism::ContextRange(const LootChestSeedContext* context,
                                                std::int32_t minInclusive, std::int32_t maxExclusive,
                                                Keys keys) {
    if (!context) return minInclusive;
    return Range(context->RunSeed, minInclusive, maxExclusive, BuildContextKeys(*context, keys));
}

}  // namespace game
