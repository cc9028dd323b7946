#include "engine/base/guid.h"

#include "engine/base/error.h"
#include "engine/base/hash.h"

#include <unistd.h>

namespace engine {

std::string NewGuid() {
    // Straight from the system, in one call: a generator seeded with less would repeat ids, and
    // std::random_device takes 20 µs for each four bytes on some machines.
    std::array<std::uint8_t, 16> bytes;
    if (getentropy(bytes.data(), bytes.size()) != 0)
        ThrowInvalidOperation("The system gives no random bytes.");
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
