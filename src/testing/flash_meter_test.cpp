/*
 * Feeds the meter films of flat colours and checks on which side of the safe share each one falls,
 * for brightness and for red separately.
 */
#include "testing/flash_meter.h"

#include <gtest/gtest.h>

namespace game {
namespace {

using engine::Color32;

// Three seconds in which the left part of the picture changes between two colours.
struct Film {
    const char* name;
    int flashesPerSecond;
    double part;
    Color32 dark, bright;
    bool isSafe, isRedSafe;
};

constexpr Color32 kBlack{0, 0, 0}, kWhite{255, 255, 255}, kGrey{128, 128, 128}, kLightGrey{140, 140, 140},
    kPale{232, 232, 232}, kDarkRed{90, 0, 0};

TEST(FlashMeter, FindsWhatTheGuidelineForbidsAndNothingElse) {
    // The small part covers 5 of 80 columns of spots, and 5 of the 26 in a window is 0.19, below
    // 0.25. The pale grey has a luminance of about 0.81, so neither state is dark enough to count.
    // Dark red changes luminance by only 0.02, but red by about 33, over its limit of 20.
    const Film films[]{{"five a second", 5, 0.5, kBlack, kWhite, false, true},
                       {"three a second", 3, 0.5, kBlack, kWhite, true, true},
                       {"four a second", 4, 0.5, kBlack, kWhite, false, true},
                       {"a small part", 5, 0.06, kBlack, kWhite, true, true},
                       {"faint", 5, 0.5, kGrey, kLightGrey, true, true},
                       {"both states bright", 5, 0.5, kPale, kWhite, true, true},
                       {"dark red", 5, 0.5, kBlack, kDarkRed, true, false}};
    for (const Film& film : films) {
        FlashMeter meter;
        engine::Bitmap picture{640, 360, std::vector<Color32>(640 * 360, kBlack)};
        for (int frame = 0; frame < 180; ++frame) {
            // A flash is two changes: at five a second the state flips every 6 frames, beginning
            // dark.
            const bool isBright = frame * film.flashesPerSecond * 2 / 60 % 2 == 1;
            for (int i = 0; i < 640 * 360; ++i)
                if (i % 640 < 640 * film.part)
                    picture.pixels[static_cast<std::size_t>(i)] = isBright ? film.bright : film.dark;
            meter.Add(picture);
        }
        EXPECT_EQ(meter.General() <= FlashMeter::kSafeShare, film.isSafe) << film.name << meter.General();
        EXPECT_EQ(meter.Red() <= FlashMeter::kSafeShare, film.isRedSafe) << film.name << meter.Red();
    }
}

}  // namespace
}  // namespace game
