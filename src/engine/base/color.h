#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace engine {

// Four floats that may exceed 1: a tint of 1.15 brightens.
struct Color {
    float r = 1, g = 1, b = 1, a = 1;

    constexpr bool operator==(const Color&) const = default;
    constexpr Color operator*(const Color& o) const { return {r * o.r, g * o.g, b * o.b, a * o.a}; }
    constexpr Color operator*(float f) const { return {r * f, g * f, b * f, a * f}; }
    constexpr Color operator+(const Color& o) const { return {r + o.r, g + o.g, b + o.b, a + o.a}; }
    constexpr Color operator-(const Color& o) const { return {r - o.r, g - o.g, b - o.b, a - o.a}; }
    constexpr Color WithAlpha(float alpha) const { return {r, g, b, alpha}; }

    static constexpr Color White() { return {1, 1, 1, 1}; }
    static constexpr Color Black() { return {0, 0, 0, 1}; }
    static constexpr Color Clear() { return {0, 0, 0, 0}; }
};
constexpr Color LerpUnclamped(const Color& a, const Color& b, float t) {
    return a + (b - a) * t;
}

struct Color32 {
    std::uint8_t r = 255, g = 255, b = 255, a = 255;
    constexpr bool operator==(const Color32&) const = default;
};

// Clamped, × 255, rounded half to even.
Color32 ToColor32(const Color& color);
Color ToColor(Color32 color);

// "#RGB", "#RGBA", "#RRGGBB", "#RRGGBBAA" (either letter case) or one of the plain names ("red", "white" …).
bool TryParseColor(std::string_view text, Color& color);
// "RRGGBBAA", upper-case.
std::string ToHex(const Color& color);

}  // namespace engine
