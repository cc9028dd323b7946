/*
 * Gives effects a fixed set of calls for timing their phases, none of which measures. A caller
 * takes a scope from Begin, does its work and calls Dispose; no step keeps state, so the order of
 * the calls does not matter.
 */
#pragma once

#include <cstdint>
#include <typeinfo>

namespace game {

enum class GameplayRuntimePerformancePhase : std::int32_t {
    ApplyTo,
    OnApply,
    Added,
    Removed,
    Tick,
    Triggered,
    OnHitBefore,
    OnHit,
    OnHurt,
    OnDamaged,
    OnTowerDamaged,
    OnDead,
    OnKill,
    RuntimeSpawn,
    RuntimeTick,
    RuntimeHit,
    RuntimeEnd,
    RuntimeEndEffect,
    AttackDecorator
};

// EffectType begins as null, so test it before asking it for a name.
struct GameplayRuntimePerformanceMetricSnapshot {
    const std::type_info* EffectType = nullptr;
    GameplayRuntimePerformancePhase Phase{};
    std::int32_t ActiveInstanceCount = 0, PeakActiveInstanceCount = 0;
    std::int32_t CurrentFrameCallCount = 0, TotalCallCount = 0;
    float CurrentFrameSelfMilliseconds = 0, CurrentFrameInclusiveMilliseconds = 0;
    float RecentAverageSelfMilliseconds = 0, AverageSelfMicroseconds = 0, PeakInclusiveMilliseconds = 0;
};

struct GameplayRuntimePerformanceScope {
    void Dispose() {}
};

// The door for timing single effects. No build measures them: every operation is free and answers nothing.
class GameplayRuntimePerformanceMonitor {
public:
    // Stays false right after StartCapture too, so a branch guarded by it is never taken.
    static bool IsCapturing() { return false; }
    static std::int32_t SessionFrameCount() { return 0; }
    static std::int32_t MetricCount() { return 0; }
    static std::int32_t ActiveInstanceCount() { return 0; }
    static void StartCapture() {}
    static void StopCapture() {}
    static void ClearCapture() {}
    // For an effect, or for its type.
    template <class Effect>
    static GameplayRuntimePerformanceScope Begin(const Effect&, GameplayRuntimePerformancePhase) {
        // Neither argument is read, so an object of whatever type compiles as Effect.
        return {};
    }
};

}  // namespace game
