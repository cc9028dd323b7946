#pragma once

#include <array>
#include <string_view>

namespace game {

// The name of an enumerator whose values count up from 0; "?" beyond the table.
template <class E, std::size_t N>
constexpr std::string_view NameIn(const std::array<std::string_view, N>& names, E value) {
    const auto index = static_cast<std::size_t>(value);
    return index < N ? names[index] : "?";
}

}  // namespace game
