#pragma once

#include "engine/render/bitmap.h"

#include <array>
#include <cstdint>
#include <vector>

namespace game {

// Tells whether a film may harm people with photosensitive epilepsy, by the limits of WCAG 2.3.1. It has 60
// pictures a second, and its camera stands still: a pattern that only travels through the picture doesn't
// flash.
class FlashMeter {
public:
    // More than three flashes a second are harmful when they fill more of any 10 degrees of the view.
    static constexpr double kSafeShare = 0.25;

    void Add(const engine::Bitmap& picture);

    // The largest share of any 10 degrees that flashed more than three times in any second.
    double General() const { return general_; }
    // Of saturated red, less is enough to count as a flash.
    double Red() const { return red_; }

private:
    // The brightness of a spot as it goes up and down. Smaller changes than the limit don't count.
    class Swing {
    public:
        Swing() { turns_.fill(-kSecond); }
        void Follow(float value, float limit, float dark, int frame);
        bool IsHarmful(int frame) const { return frame - turns_[next_] < kSecond; }

    private:
        static constexpr int kSecond = 60;
        // The last four flashes, each of which goes up and down.
        std::array<int, 8> turns_;
        std::size_t next_ = 0;
        float extreme_ = 1e9f;
        bool isRising_ = false;
    };
    struct Spot {
        Swing light, red;
    };

    double WorstShare(std::size_t columns, Swing Spot::*swing) const;

    std::vector<Spot> spots_;
    int frame_ = 0;
    double general_ = 0, red_ = 0;
};

}  // namespace game
