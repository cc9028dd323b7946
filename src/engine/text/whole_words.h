#pragma once

#include <string_view>

namespace engine {

// Words of a language without blanks, such as Chinese, with blanks between them. Lines then end between words
// where there is room. A single character belongs to whatever stands before it. The list takes the place of
// the one before; an empty one leaves only numbers whole.
void KeepWordsWhole(std::string_view words);

// Whether a line that ends between the two characters tears one of those words, or a number from what it
// counts. What the list doesn't hold is taken for two words.
bool IsWithinWord(char32_t before, char32_t after);

}  // namespace engine
