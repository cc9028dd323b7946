#pragma once

namespace game {

// A hasty burst of presses is one press to whoever has spent by it what the player won't want to spend twice.
// Times are unscaled.
class PressBurst {
public:
    void Begin(double now) { began_ = last_ = now; }

    // Whoever still presses after a second means it.
    bool Lasts(double now) const { return now - last_ < kLongestGap && now - began_ < kLongest; }

    // False when the press isn't one of the burst's.
    bool Takes(double now) {
        if (!Lasts(now)) return false;
        last_ = now;
        return true;
    }

private:
    static constexpr double kLongestGap = 0.4, kLongest = 1;

    double began_ = -kLongest, last_ = -kLongest;
};

}  // namespace game
