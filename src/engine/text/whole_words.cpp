/*
 * Breaks a word list down into pairs of neighbouring characters, held in one shared table that
 * KeepWordsWhole replaces and IsWithinWord looks up.
 */
#include "engine/text/whole_words.h"

#include "engine/base/text.h"
#include "engine/base/unicode.h"

#include <set>
#include <utility>

namespace engine {
namespace {

struct WholeWords {
    std::set<std::pair<char32_t, char32_t>> pairs;
    std::set<char32_t> endings;
};
WholeWords known;

}  // namespace

void KeepWordsWhole(std::string_view words) {
    known = {};
    for (const std::string& word : SplitAny(words, {" ", "\n", "\r"}, EmptyParts::Drop)) {
        std::size_t at = 0;
        char32_t before = NextCharacter(word, at);
        if (at == word.size()) known.endings.insert(before);
        while (at < word.size()) {
            const char32_t after = NextCharacter(word, at);
            // A word ABC gives the pairs AB and BC: the exchange hands out the left character and
            // keeps the right one for the next round.
            known.pairs.emplace(std::exchange(before, after), after);
        }
    }
}

bool IsWithinWord(char32_t before, char32_t after) {
    constexpr char32_t kFirstIdeograph = 0x4E00;
    // Below this bound the list is not asked, even for characters it holds.
    if (after < kFirstIdeograph) return false;
    return IsDigit(before) || known.endings.contains(after) || known.pairs.contains({before, after});
}

}  // namespace engine
