/*
 * Feeds typed values into one running SHA-256 and returns its digest behind a prefix. The order of
 * calls is part of the result, and lengths keep neighbours apart: the texts "ab", "c" and "a",
 * "bc" give different streams.
 */
#include "combat/content/definitions/content_version.h"

#include <bit>

namespace game {

ContentVersion& ContentVersion::Text(std::string_view value) {
    // Seven bits a byte, lowest first; the high bit says that more follow.
    std::size_t length = value.size();
    engine::Bytes bytes;
    // A length of 300 becomes 0xAC, its low seven bits with the high bit set, then 0x02. An empty
    // text still adds one zero byte.
    for (; length >= 0x80; length >>= 7) bytes.push_back(static_cast<std::uint8_t>(length | 0x80));
    bytes.push_back(static_cast<std::uint8_t>(length));
    hash_.Append(bytes);
    hash_.Append(value);
    return *this;
}

ContentVersion& ContentVersion::Int(std::int32_t value) {
    const auto bits = static_cast<std::uint32_t>(value);
    // Shifting fixes the byte order on any machine.
    const std::uint8_t bytes[] = {static_cast<std::uint8_t>(bits), static_cast<std::uint8_t>(bits >> 8),
                                  static_cast<std::uint8_t>(bits >> 16),
                                  static_cast<std::uint8_t>(bits >> 24)};
    hash_.Append(bytes);
    return *this;
}

ContentVersion& ContentVersion::Float(float value) {
    // Hashes the exact bits: 1.0 gives 00 00 80 3F.
    return Int(std::bit_cast<std::int32_t>(value));
}

ContentVersion& ContentVersion::Flag(bool value) {
    const std::uint8_t byte[] = {value};
    hash_.Append(byte);
    return *this;
}

ContentVersion& ContentVersion::Texts(const std::vector<std::string>& values) {
    Int(static_cast<std::int32_t>(values.size()));
    for (const std::string& value : values) Text(value);
    return *this;
}

std::string ContentVersion::Finish(std::string_view prefix) {
    return std::string(prefix) + hash_.FinishHex();
}

}  // namespace game
