#pragma once

namespace engine {

// Whether a line that ends between the two characters tears a common Chinese word, or a number from what it
// counts. Chinese has no blanks, so only a list can tell, and what it doesn't hold is taken for two words.
bool IsWithinChineseWord(char32_t before, char32_t after);

}  // namespace engine
