#pragma once

#include "engine/base/text.h"
#include "run/difficulty/run_difficulty_state.h"

#include <map>
#include <span>
#include <string_view>

namespace game {

class IDifficultyEnemy;

// Random choices of difficulty that a run repeats after a saved game: hashes of the run's seed, the round, a
// key that names the choice, and how often it was made. The run's difficulty manager derives from it.
class DifficultyRolls {
public:
    virtual ~DifficultyRolls() = default;

    static std::int32_t ComputeStableHash(std::string_view text);

    // How often the key was used before.
    std::int32_t ConsumeCounter(std::string_view key);
    // Uses the key once; a blank one is "difficulty".
    std::int32_t GetDeterministicValue(std::string_view key, std::int32_t extraSalt);
    // 0 ≤ result < maxExclusive. 0, and the key isn't used, when there is nothing to choose.
    std::int32_t GetDeterministicIndex(std::string_view key, std::int32_t maxExclusive,
                                       std::int32_t extraSalt);
    // Once picked, a key keeps its ids, whatever the source holds by then.
    std::vector<std::int32_t> SelectDeterministicEntityIds(std::string_view cacheKey,
                                                           std::span<const std::int32_t> sourceEntityIds,
                                                           std::int32_t count);

    // Whether the enemy resists "Execute" or another such action.
    bool TryRollEnemyExecuteResist(const IDifficultyEnemy* enemy, std::string_view actionKey);
    bool ShouldIgnoreSheepTransform(const IDifficultyEnemy* enemy) {
        return TryRollEnemyExecuteResist(enemy, "Sheep");
    }

    // Writes what was rolled into the state that is saved with the run, and reads it back.
    void SyncRuntimeCachesToState();
    void LoadRuntimeCachesFromState();

protected:
    virtual RunDifficultyRandomState& RandomState() = 0;
    virtual std::int32_t CurrentRound() const = 0;  // −1 without a level.
    virtual bool HasModifier(std::string_view modifierId) const = 0;
    virtual float GetResolvedValue(std::string_view modifierId) const = 0;

private:
    std::map<std::string, std::int32_t, OrdinalLess> randomCounterLookup_;
    std::map<std::string, DifficultyRandomResultRecord, OrdinalLess> randomResultLookup_;
};

}  // namespace game
