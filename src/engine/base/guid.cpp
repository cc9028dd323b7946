#include "engine/base/guid.h"

#include "engine/base/hash.h"

#include <random>

namespace engine {

std::string NewGuid() {
    // Straight from the system: a generator seeded with less would repeat ids.
    std::random_device device;
    std::array<std::uint8_t, 16> bytes;
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(device());
    bytes[6] = static_cast<std::uint8_t>((bytes[6] & 0x0F) | 0x40);  // version 4
    bytes[8] = static_cast<std::uint8_t>((bytes[8] & 0x3F) | 0x80);
    return ToHex(bytes);
}

std::string NewGuidWithHyphens() {
    std::string text = NewGuid();
    for (const std::size_t at : {8, 13, 18, 23}) text.insert(at, 1, '-');
    return text;
}

}  // namespace engine
