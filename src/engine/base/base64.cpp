/*
 * Turns bytes into Base64 text and back, three bytes to four letters. Both ways gather a group in
 * the low 24 bits of a number and cut it up again from the top.
 */
#include "engine/base/base64.h"

#include "engine/base/error.h"

#include <array>

namespace engine {
namespace {

constexpr char kLetters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The inverse of kLetters, built at compile time; -1 marks every other byte, '=' among them.
constexpr std::array<std::int8_t, 256> kValues = [] {
    std::array<std::int8_t, 256> values{};
    values.fill(-1);
    for (int i = 0; i < 64; ++i)
        values[static_cast<unsigned char>(kLetters[i])] = static_cast<std::int8_t>(i);
    return values;
}();

[[noreturn]] void ThrowDamaged() {
    throw Error(ErrorKind::Format, "The text is no valid Base64.");
}

bool IsBlankByte(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

}  // namespace

std::string EncodeBase64(ByteSpan bytes) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        const std::size_t count = std::min<std::size_t>(bytes.size() - i, 3);
        std::uint32_t bits = 0;
        for (std::size_t j = 0; j < 3; ++j) bits = (bits << 8) | (j < count ? bytes[i + j] : 0u);
        // A group of n bytes needs n + 1 letters: a single byte gives two letters and "==".
        for (std::size_t j = 0; j < 4; ++j) text += j <= count ? kLetters[(bits >> (18 - 6 * j)) & 63] : '=';
    }
    return text;
}

Bytes DecodeBase64(std::string_view text) {
    Bytes bytes;
    bytes.reserve(text.size() / 4 * 3);
    std::uint32_t bits = 0;
    int letters = 0, padding = 0;
    for (const char c : text) {
        if (IsBlankByte(c)) continue;
        const int value = kValues[static_cast<unsigned char>(c)];
        // Once padding has begun, only more of it may follow, two at most in the whole text.
        if (c == '=') {
            if (++padding > 2) ThrowDamaged();
        } else if (value < 0 || padding > 0) {
            ThrowDamaged();
        }
        // Never cleared between groups: four letters shift the old bits above the lowest 24, and
        // the cast to a byte cuts them off.
        bits = (bits << 6) | (c == '=' ? 0u : static_cast<std::uint32_t>(value));
        if (++letters < 4) continue;
        for (int j = 0; j < 3 - padding; ++j)
            bytes.push_back(static_cast<std::uint8_t>(bits >> (16 - 8 * j)));
        letters = 0;
    }
    // Text whose last group lacks its padding is refused as well.
    if (letters != 0) ThrowDamaged();
    return bytes;
}

}  // namespace engine
