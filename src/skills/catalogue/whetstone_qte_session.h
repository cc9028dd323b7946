#pragma once

#include "engine/base/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace game {

// The whetstone's game: a marker sweeps a bar, and each of three presses should find it in a window that
// narrows. Places on the bar go from 0 to 1, and so do the random numbers that place the window.
class WhetstoneQteSession {
public:
    static constexpr float TimeLimit = 10;
    static constexpr std::int32_t AttemptLimit = 3;

    bool Active = false;
    std::int32_t Attempts = 0, Successes = 0;
    float Elapsed = 0, AttemptElapsed = 0, WindowStart = 0;

    float Remaining() const { return std::max(0.0f, TimeLimit - Elapsed); }
    float Marker() const { return 1 - std::abs(std::fmod(AttemptElapsed, 2.0f) - 1); }
    float WindowWidth() const { return 0.4f - 0.1f * static_cast<float>(std::min(Attempts, 2)); }

    void Begin(float random) {
        *this = {};
        Active = true;
        SetWindow(random);
    }
    void SetWindow(float random) { WindowStart = engine::Clamp01(random) * (1 - WindowWidth()); }
    // True for a hit.
    bool Submit(float nextRandom) {
        if (!Active) return false;
        const bool hits = Marker() >= WindowStart && Marker() <= WindowStart + WindowWidth();
        if (hits) ++Successes;
        Active = ++Attempts < AttemptLimit && Remaining() > 0;
        if (Active) {
            AttemptElapsed = 0;
            SetWindow(nextRandom);
        }
        return hits;
    }
    // True when this ran the time out.
    bool Tick(float seconds) {
        if (!Active) return false;
        Elapsed = std::min(TimeLimit, Elapsed + std::max(0.0f, seconds));
        AttemptElapsed += std::max(0.0f, seconds);
        Active = Elapsed < TimeLimit;
        return !Active;
    }
    void Cancel() { Active = false; }
};

}  // namespace game
