#pragma once

#include <cstdint>

namespace game {

// Figures of collisions, enemy damage and poison, for whoever hunts a slow frame: put a Record call where the
// work is done, and flush once a frame. The game as it stands calls none of them. Ticks are those of
// std::chrono::steady_clock.
class RuntimePerformanceProfiler {
public:
    static void RecordProjectileCollision(int snapshotCount, int rawResultCount, int hitEventCount);
    static void RecordLightPhysicsQuery(int candidateCount, int narrowHitCount, std::int64_t pairCheckCount,
                                        int pairWorkItemCount, int pairCheckBudget, int maxPairCellEntryCount,
                                        std::int64_t maxCellPairCheckCount);
    static void RecordEnemyDamage(std::int64_t takeDamageTicks, std::int64_t damageResolvingTicks,
                                  std::int64_t onHpChangedTicks);
    static void RecordExCritSourceContextMissing();
    static void RecordGetArmorOnCritSourceContextMissing();
    static void RecordPoisonApply(std::int64_t elapsedTicks);
    static void RecordPoisonSourceContextFallback();
    static void FlushFrameCounters();
    static std::int64_t ToNanoseconds(std::int64_t stopwatchTicks);
};

}  // namespace game
