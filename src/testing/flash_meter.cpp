#include "testing/flash_meter.h"

#include "engine/base/exact_math.h"

#include <algorithm>
#include <cmath>

namespace game {
namespace {

// In pixels, between the spots that are looked at.
constexpr int kStep = 8;
// Changes of relative luminance, and how dark the darker state has to be.
constexpr float kLightLimit = 0.1f, kDark = 0.8f;
// Red is measured in the unit of the guideline, which knows no state that is too bright.
constexpr float kRedUnit = 320, kRedLimit = 20, kAnyRed = 1e9f, kSaturated = 0.8f;

float ToLinear(std::uint8_t channel) {
    static const std::array<float, 256> values = [] {
        std::array<float, 256> made{};
        for (std::size_t i = 0; i < made.size(); ++i) {
            const float share = static_cast<float>(i) / 255;
            made[i] =
                share <= 0.04045f ? share / 12.92f : engine::exact::Pow((share + 0.055f) / 1.055f, 2.4f);
        }
        return made;
    }();
    return values[channel];
}

}  // namespace

void FlashMeter::Swing::Follow(float value, float limit, float dark, int frame) {
    if (isRising_ ? value >= extreme_ : value <= extreme_) {
        extreme_ = value;
    } else if (std::abs(value - extreme_) >= limit && std::min(value, extreme_) < dark) {
        turns_[next_] = frame;
        next_ = (next_ + 1) % turns_.size();
        extreme_ = value;
        isRising_ = !isRising_;
    }
}

void FlashMeter::Add(const engine::Bitmap& picture) {
    const auto columns = static_cast<std::size_t>(picture.width / kStep),
               rows = static_cast<std::size_t>(picture.height / kStep);
    spots_.resize(columns * rows);
    for (std::size_t i = 0; i < spots_.size(); ++i) {
        const engine::Color32 pixel = picture.At(static_cast<int>(i % columns) * kStep + kStep / 2,
                                                 static_cast<int>(i / columns) * kStep + kStep / 2);
        const float red = ToLinear(pixel.r), green = ToLinear(pixel.g), blue = ToLinear(pixel.b);
        spots_[i].light.Follow(0.2126f * red + 0.7152f * green + 0.0722f * blue, kLightLimit, kDark, frame_);
        const bool isSaturated = red > 0 && red >= kSaturated * (red + green + blue);
        spots_[i].red.Follow(isSaturated ? (red - green - blue) * kRedUnit : 0, kRedLimit, kAnyRed, frame_);
    }
    general_ = std::max(general_, WorstShare(columns, &Spot::light));
    red_ = std::max(red_, WorstShare(columns, &Spot::red));
    ++frame_;
}

double FlashMeter::WorstShare(std::size_t columns, Swing Spot::*swing) const {
    // To somebody before an ordinary screen, 10 degrees are a third of its width and as high as a quarter.
    const std::size_t width = columns / 3, height = std::min(columns / 4, spots_.size() / columns);
    // How many spots flash below and to the left of each.
    const std::size_t stride = columns + 1;
    std::vector<int> sums(stride * (spots_.size() / columns + 1));
    int worst = 0;
    for (std::size_t i = 0; i < spots_.size(); ++i) {
        const std::size_t x = i % columns + 1, y = i / columns + 1, at = y * stride + x;
        sums[at] =
            sums[at - 1] + sums[at - stride] - sums[at - stride - 1] + (spots_[i].*swing).IsHarmful(frame_);
        if (x >= width && y >= height)
            worst = std::max(worst, sums[at] - sums[at - width] - sums[at - height * stride] +
                                        sums[at - height * stride - width]);
    }
    return static_cast<double>(worst) / static_cast<double>(width * height);
}

}  // namespace game
