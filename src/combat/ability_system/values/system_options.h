#pragma once

#include <cstdint>

namespace game {

// Start sizes and limits of one world. Tables grow as needed; only the last two are rules. Sizes per entity
// are read whenever an ability system is created.
struct GameplaySystemOptions {
    std::int32_t initialEntityCapacity = 64;
    std::int32_t initialAbilityCapacityPerEntity = 16;
    std::int32_t initialExecutionCapacityPerEntity = 8;
    std::int32_t initialEffectCapacityPerEntity = 16;
    std::int32_t initialModifierCapacityPerEntity = 32;
    std::int32_t initialEventListenerCapacityPerEntity = 16;
    std::int32_t initialCueCapacityPerEntity = 8;
    std::int32_t initialSchedulerCapacity = 128;
    std::int32_t initialCommandCapacity = 64;
    std::int32_t initialProjectileCapacity = 256;
    std::int32_t maxScheduledCallbacksPerTick = 256;
    float targetWaitPollingIntervalSeconds = 0.05f;
};

// Numbers worlds for the life of the process, from 1. A construction that fails later has used up its number.
std::int32_t TakeGameplayWorldId();

}  // namespace game
