/*
 * Converts colours between floats, bytes and text. Parsing tries the table of names first and then
 * hex digits. Writing goes through the byte form, so ToHex loses whatever a channel has above 1.
 */
#include "engine/base/color.h"

#include "engine/base/hash.h"
#include "engine/base/numbers.h"
#include "engine/base/parse.h"

namespace engine {
namespace {

struct NamedColor {
    std::string_view name;
    Color color;
};

constexpr NamedColor kNames[] = {
    {"red", {1, 0, 0, 1}},
    {"green", {0, 0.5f, 0, 1}},
    {"blue", {0, 0, 1, 1}},
    {"white", {1, 1, 1, 1}},
    {"black", {0, 0, 0, 1}},
    {"yellow", {1, 0.92f, 0.016f, 1}},
    {"orange", {1, 0.5f, 0, 1}},
    {"purple", {0.63f, 0.13f, 0.94f, 1}},
    {"grey", {0.5f, 0.5f, 0.5f, 1}},
    {"gray", {0.5f, 0.5f, 0.5f, 1}},
    {"cyan", {0, 1, 1, 1}},
    {"magenta", {1, 0, 1, 1}},
    {"lightblue", {0.68f, 0.85f, 0.9f, 1}},
};

// Clamped before scaling, so the result fits a byte: 1.15 gives 255, and 0.5 gives 127.5, which
// rounds to 128.
std::uint8_t ToByte(float channel) {
    // A NaN ends at 0.
    return static_cast<std::uint8_t>(RoundToInt(Clamp01(channel) * 255));
}

}  // namespace

Color32 ToColor32(const Color& color) {
    return {ToByte(color.r), ToByte(color.g), ToByte(color.b), ToByte(color.a)};
}

Color ToColor(Color32 c) {
    return {static_cast<float>(c.r) / 255, static_cast<float>(c.g) / 255, static_cast<float>(c.b) / 255,
            static_cast<float>(c.a) / 255};
}

// Names must match exactly, in lower case. On failure `color` keeps its old value, as it is
// assigned only after all digits have proved good.
bool TryParseColor(std::string_view text, Color& color) {
    for (const NamedColor& named : kNames)
        if (named.name == text) {
            color = named.color;
            return true;
        }
    if (text.empty() || text.front() != '#') return false;
    text.remove_prefix(1);
    const bool isShort = text.size() == 3 || text.size() == 4;
    if (!isShort && text.size() != 6 && text.size() != 8) return false;
    // Alpha stays 1 when the text gives only three channels.
    float channels[4] = {1, 1, 1, 1};
    const std::size_t width = isShort ? 1 : 2;
    for (std::size_t i = 0; i * width < text.size(); ++i) {
        const int high = HexDigit(text[i * width]);
        // With one digit per channel this is the same character as `high`, so "8" reads as "88": 8
        // * 16 + 8 = 136.
        const int low = HexDigit(text[i * width + width - 1]);
        if (high < 0 || low < 0) return false;
        channels[i] = static_cast<float>(high * 16 + low) / 255;
    }
    color = {channels[0], channels[1], channels[2], channels[3]};
    return true;
}

std::string ToHex(const Color& color) {
    const Color32 c = ToColor32(color);
    return ToHex(std::array{c.r, c.g, c.b, c.a}, HexCase::Upper);
}

}  // namespace engine
