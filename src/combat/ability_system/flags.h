/*
 * Gives an enum typed bit operators once kIsFlagSet is specialized for it: the FlagSet concept
 * then admits it to the templates, while other enums are left alone.
 */
#pragma once

#include <type_traits>

namespace game {

// Set to true beside an enum whose members are bits, to give it | & ~ and HasAny.
template <class E>
inline constexpr bool kIsFlagSet = false;

template <class E>
concept FlagSet = std::is_enum_v<E> && kIsFlagSet<E>;

template <FlagSet E>
constexpr E operator|(E a, E b) {
    using Bits = std::underlying_type_t<E>;
    return static_cast<E>(static_cast<Bits>(a) | static_cast<Bits>(b));
}
template <FlagSet E>
constexpr E operator&(E a, E b) {
    using Bits = std::underlying_type_t<E>;
    return static_cast<E>(static_cast<Bits>(a) & static_cast<Bits>(b));
}
template <FlagSet E>
constexpr E operator~(E a) {
    // Also sets bits that no member names, so the result serves as a mask for &.
    return static_cast<E>(~static_cast<std::underlying_type_t<E>>(a));
}
template <FlagSet E>
constexpr E& operator|=(E& a, E b) {
    return a = a | b;
}
template <FlagSet E>
constexpr E& operator&=(E& a, E b) {
    return a = a & b;
}
template <FlagSet E>
constexpr bool HasAny(E set, E bits) {
    // One shared bit is enough: set 2 and bits 3 give true, bits 0 gives false.
    return (set & bits) != E{};
}

}  // namespace game
