#pragma once

#include <cstdint>
#include <string>

namespace engine {

// Keys and mouse buttons in one series of numbers. They are stored in players' preferences, so none may
// change. Letters, digits and punctuation are their lower-case ASCII codes.
namespace key {
constexpr std::int32_t kNone = 0, kBackspace = 8, kTab = 9, kReturn = 13, kPause = 19, kEscape = 27,
                       kSpace = 32, kBackQuote = 96, kDelete = 127;
constexpr std::int32_t kKeypad0 = 256, kKeypadPeriod = 266, kKeypadDivide = 267, kKeypadMultiply = 268,
                       kKeypadMinus = 269, kKeypadPlus = 270, kKeypadEnter = 271, kKeypadEquals = 272;
constexpr std::int32_t kUp = 273, kDown = 274, kRight = 275, kLeft = 276, kInsert = 277, kHome = 278,
                       kEnd = 279, kPageUp = 280, kPageDown = 281, kF1 = 282, kF12 = 293;
constexpr std::int32_t kNumLock = 300, kCapsLock = 301, kScrollLock = 302, kRightShift = 303,
                       kLeftShift = 304, kRightControl = 305, kLeftControl = 306, kRightAlt = 307,
                       kLeftAlt = 308, kRightMeta = 309, kLeftMeta = 310, kLeftWindows = 311,
                       kRightWindows = 312, kPrint = 316, kMenu = 319;
// Left, right, middle, then the extra buttons.
constexpr std::int32_t kMouse0 = 323, kMouse1 = 324, kMouse2 = 325, kMouse3 = 326, kMouse4 = 327;
constexpr std::int32_t kLast = 330;
}  // namespace key

// "A", "F1", "Home", "Mouse0"; a code that nothing has shows as its number.
std::string KeyName(std::int32_t code);

}  // namespace engine
