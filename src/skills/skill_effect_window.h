#pragma once

#include <algorithm>
#include <cstdint>

namespace game {

// The time for which an effect lasts. Whoever extends it gets a token; a later extension or a cancellation
// makes that token void, so that only the newest waiter ends the effect.
class SkillEffectWindow {
public:
    // 0 while no window is open.
    float EndTime() const { return endTime_; }
    void SetEndTime(float endTime) { endTime_ = endTime; }

    // Adds to the time that is left.
    std::int32_t Extend(float now, float duration) {
        endTime_ = std::max(endTime_, now) + std::max(kShortest, duration);
        return ++version_;
    }
    bool IsPending(std::int32_t token, float now) const { return token == version_ && now < endTime_; }
    bool TryExpire(std::int32_t token, float now) {
        if (token != version_ || now < endTime_) return false;
        endTime_ = 0;
        return true;
    }
    void Cancel() {
        ++version_;
        endTime_ = 0;
    }

private:
    static constexpr float kShortest = 0.1f;
    std::int32_t version_ = 0;
    float endTime_ = 0;
};

}  // namespace game
