#pragma once

#include "core/prelude.h"

#include <optional>

namespace game {

// How a speech bubble hops while its text is typed.
struct TypingBounce {
    struct Bounce {
        float height, seconds;
    };

    float bounceHeight = 0.1f;
    float bounceDuration = 0.2f;
    // Of letters, which say less than an ideograph, only every so many hop.
    std::int32_t nonChineseBounceInterval = 3;
    float nonChineseBounceHeightScale = 0.65f;
    float nonChineseBounceDurationScale = 1.15f;
    float punctuationBounceHeightScale = 0.5f;

    // Hangul, kana and ideographs.
    static bool IsCjk(char32_t character);
    // None when the bubble keeps still. `letterCount` counts the letters of one line.
    std::optional<Bounce> BounceOf(char32_t character, std::int32_t& letterCount) const;
};

}  // namespace game
