/*
 * Derives each roll by hashing seed, round, key, use count and salt, so the same calls in the same
 * order give the same results. Counters and picked ids live in two lookups; picking ids copies
 * both into the saved state, but a plain roll doesn't, so SyncRuntimeCachesToState has to run
 * before saving. LoadRuntimeCachesFromState replaces both lookups.
 */
#include "run/difficulty/difficulty_rolls.h"

#include "engine/base/format.h"
#include "engine/base/hash.h"
#include "engine/base/numbers.h"
#include "run/difficulty/difficulty_enemy.h"

#include <algorithm>

namespace game {
namespace {

constexpr std::string_view kResist = "Enemy_Execute_Resist";

}  // namespace

// Hashes from 2^31 up turn negative, which is why index and chance take the absolute value first.
std::int32_t DifficultyRolls::ComputeStableHash(std::string_view text) {
    return static_cast<std::int32_t>(Fnv1a32(text));
}

std::int32_t DifficultyRolls::ConsumeCounter(std::string_view key) {
    return randomCounterLookup_[std::string(key)]++;
}

std::int32_t DifficultyRolls::GetDeterministicValue(std::string_view key, std::int32_t extraSalt) {
    const std::string_view rollKey = IsBlank(key) ? "difficulty" : key;
    const std::int32_t count = ConsumeCounter(rollKey);
    // Saved runs depend on this exact text, such as "12345:3:k:0:0"; another order or separator
    // would change their later rolls.
    return ComputeStableHash(
        Format("{0}:{1}:{2}:{3}:{4}", RandomState().RootSeed, CurrentRound(), rollKey, count, extraSalt));
}

std::int32_t DifficultyRolls::GetDeterministicIndex(std::string_view key, std::int32_t maxExclusive,
                                                    std::int32_t extraSalt) {
    // Leaves before the roll, which keeps the counter as it is and avoids dividing by 0.
    if (maxExclusive < 1) return 0;
    return static_cast<std::int32_t>(AbsoluteValue(GetDeterministicValue(key, extraSalt)) % maxExclusive);
}

std::vector<std::int32_t> DifficultyRolls::SelectDeterministicEntityIds(
    std::string_view cacheKey, std::span<const std::int32_t> sourceEntityIds, std::int32_t count) {
    if (sourceEntityIds.empty() || count < 1) return {};
    // An empty kept list counts as not picked yet, so the key can be tried again.
    if (const auto found = randomResultLookup_.find(cacheKey);
        found != randomResultLookup_.end() && !found->second.IntList.empty())
        return found->second.IntList;

    std::vector<std::int32_t> pool(sourceEntityIds.begin(), sourceEntityIds.end());
    std::erase_if(pool, [](std::int32_t id) { return id <= 0; });
    const std::int32_t wanted = std::min(count, static_cast<std::int32_t>(pool.size()));
    std::vector<std::int32_t> picked;
    for (std::int32_t pick = 0; pick < wanted; ++pick) {
        const auto chosen =
            pool.begin() + GetDeterministicIndex(cacheKey, static_cast<std::int32_t>(pool.size()), pick);
        picked.push_back(*chosen);
        // Taking the entry out keeps it from being picked again; an id listed twice can still come
        // up twice.
        pool.erase(chosen);
    }
    randomResultLookup_[std::string(cacheKey)] = {.Key = std::string(cacheKey), .IntList = picked};
    SyncRuntimeCachesToState();
    return picked;
}

bool DifficultyRolls::TryRollEnemyExecuteResist(const IDifficultyEnemy* enemy, std::string_view actionKey) {
    if (!enemy || !HasModifier(kResist)) return false;
    const float chance = GetResolvedValue(kResist);
    // Written this way, NaN is turned away too.
    if (!(chance > 0)) return false;
    const std::string key = Format("{0}:{1}:{2}", kResist, actionKey, enemy->PersistenceEntityId());
    // The remainder is 0 to 99, so a chance of 92 resists on 91 but not on 92, and 100 always
    // resists.
    return AbsoluteValue(GetDeterministicValue(key, 0)) % 100 < RoundToInt(chance);
}

void DifficultyRolls::SyncRuntimeCachesToState() {
    RunDifficultyRandomState& state = RandomState();
    // The state is rewritten from the sorted lookups, so its order doesn't depend on the order of
    // use.
    state.Counters.clear();
    for (const auto& [key, count] : randomCounterLookup_) state.Counters.push_back({key, count});
    state.ResultCache.clear();
    for (const auto& [key, result] : randomResultLookup_) state.ResultCache.push_back(result);
}

void DifficultyRolls::LoadRuntimeCachesFromState() {
    const RunDifficultyRandomState& state = RandomState();
    randomCounterLookup_.clear();
    for (const DifficultyRandomCounter& counter : state.Counters)
        if (!IsBlank(counter.Key)) randomCounterLookup_[counter.Key] = counter.Count;
    randomResultLookup_.clear();
    for (const DifficultyRandomResultRecord& result : state.ResultCache)
        if (!IsBlank(result.Key)) randomResultLookup_[result.Key] = result;
}

}  // namespace game
