#pragma once

#include <array>
#include <string_view>

namespace engine {

namespace detail {

// Compilers spell the argument out as "… kValue = game::DamageType::Fire …", and as "(game::DamageType)14"
// where the number has no name.
template <auto kValue>
constexpr bool IsNamed() {
    constexpr std::string_view kText = __PRETTY_FUNCTION__;
    return kText[kText.rfind("kValue = ") + 9] != '(';
}

template <class Enum, int kCount = 0>
constexpr auto EnumeratorsFrom0() {
    if constexpr (IsNamed<static_cast<Enum>(kCount)>()) {
        return EnumeratorsFrom0<Enum, kCount + 1>();
    } else {
        std::array<Enum, static_cast<std::size_t>(kCount)> all{};
        for (int i = 0; i < kCount; ++i) all[static_cast<std::size_t>(i)] = static_cast<Enum>(i);
        return all;
    }
}

}  // namespace detail

// All values of an enumeration that counts up from 0. The compiler knows them, so nobody has to name the last
// one, and a new one is never forgotten.
template <class Enum>
constexpr auto kEvery = detail::EnumeratorsFrom0<Enum>();

}  // namespace engine
