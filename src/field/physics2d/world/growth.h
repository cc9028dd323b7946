#pragma once

#include <bit>
#include <cstddef>

namespace game {

// Room for at least `count` items, by powers of two: lists that are filled anew in each step soon stop
// allocating, though each step needs a little more or less.
template <class List>
void ReserveByDoubling(List& list, std::size_t count) {
    if (list.capacity() < count) list.reserve(std::bit_ceil(count));
}

}  // namespace game
