/*
 * Decides for a typed character whether the speech bubble hops, and how high and how long, keeping
 * no state beyond the letter count its caller passes in.
 */
#include "tutorials/dialogue/typing_bounce.h"

#include "engine/base/unicode.h"

#include <algorithm>

namespace game {

bool TypingBounce::IsCjk(char32_t character) {
    constexpr std::pair<char32_t, char32_t> kBlocks[] = {{0x1100, 0x11FF}, {0x3040, 0x30FF}, {0x3130, 0x318F},
                                                         {0x31F0, 0x31FF}, {0x3400, 0x4DBF}, {0x4E00, 0x9FFF},
                                                         {0xAC00, 0xD7AF}, {0xF900, 0xFAFF}};
    return std::ranges::any_of(
        kBlocks, [&](auto block) { return character >= block.first && character <= block.second; });
}

std::optional<TypingBounce::Bounce> TypingBounce::BounceOf(char32_t character,
                                                           std::int32_t& letterCount) const {
    if (IsWhiteSpace(character)) return {};
    if (IsCjk(character)) return Bounce{bounceHeight, bounceDuration};
    const bool isMark = IsPunctuation(character) || IsSymbol(character);
    // Marks leave the count alone, so they hop without shifting the rhythm of the letters. With an
    // interval of 3, "abcdef" hops at c and f. The floor of 1 keeps an interval of 0 from dividing
    // by zero.
    if (!isMark && ++letterCount % std::max(1, nonChineseBounceInterval) != 0) return {};
    return Bounce{bounceHeight * (isMark ? punctuationBounceHeightScale : nonChineseBounceHeightScale),
                  bounceDuration * nonChineseBounceDurationScale};
}

}  // namespace game
