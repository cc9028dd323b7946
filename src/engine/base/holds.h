#pragma once

#include <algorithm>

namespace engine {

// Whether the list has an element equal to `value`.
template <class List, class Value>
constexpr bool Holds(const List& list, const Value& value) {
    return std::find(std::begin(list), std::end(list), value) != std::end(list);
}

}  // namespace engine
