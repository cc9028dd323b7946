#pragma once

#include <array>
#include <string_view>
#include <utility>

namespace engine {

namespace detail {

// Compilers spell the argument out as "… kValue = game::DamageType::Fire …", and as "(game::DamageType)14"
// where the number has no name.
template <auto kValue>
constexpr std::string_view SpelledOut() {
    std::string_view text = __PRETTY_FUNCTION__;
    text.remove_prefix(text.rfind("kValue = ") + 9);
    return text.substr(0, text.find_first_of(";]"));
}

template <auto kValue>
constexpr bool IsNamed() {
    return SpelledOut<kValue>().front() != '(';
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

template <class Enum, std::size_t... kIndices>
constexpr auto NamesOf(std::index_sequence<kIndices...>) {
    std::array<std::string_view, sizeof...(kIndices)> names{SpelledOut<static_cast<Enum>(kIndices)>()...};
    for (std::string_view& name : names) name.remove_prefix(name.rfind(':') + 1);
    return names;
}

}  // namespace detail

// All values of an enumeration that counts up from 0. The compiler knows them, so nobody has to name the last
// one, and a new one is never forgotten.
template <class Enum>
constexpr auto kEvery = detail::EnumeratorsFrom0<Enum>();

// The name of such a value, as the code writes it: "Fire". Empty for a number that has none.
template <class Enum>
constexpr std::string_view EnumeratorName(Enum value) {
    constexpr auto kNames = detail::NamesOf<Enum>(std::make_index_sequence<kEvery<Enum>.size()>());
    const auto index = static_cast<std::size_t>(value);
    return index < kNames.size() ? kNames[index] : std::string_view();
}

}  // namespace engine
