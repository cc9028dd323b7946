#pragma once

#include "engine/base/event.h"

#include <map>

namespace engine {

// What the player's keyboard prints on its keys. The game knows a key by its place, with the code of what a
// US keyboard has there: the hand lies on the same four keys everywhere, but a French one reads Z Q S D.
class KeyLayout {
public:
    using Signs = std::map<std::int32_t, char32_t>;

    // The layout of the running game; a US one until a window tells.
    static KeyLayout& Shared();

    // Whether a US keyboard has a key that types this letter, digit or sign without Shift.
    static bool IsUsSign(std::int32_t code);

    // By the codes of their places.
    void Set(Signs signs);
    Event<> changed;

    // Of a key with a letter, digit or sign: "Z", "Ö". Empty for all others.
    std::string NameOf(std::int32_t place) const;
    // The key that prints the sign; the US place when none does.
    std::int32_t PlaceOf(std::int32_t sign) const;
    // Before keys went by their place, they went by what they print, if that was a letter, digit or sign of a
    // US keyboard. This is the place of a key that was known so.
    std::int32_t PlaceOfPrinted(std::int32_t code) const;

private:
    char32_t SignAt(std::int32_t place) const;
    bool HasOtherAlphabet() const;

    Signs signs_;
};

}  // namespace engine
