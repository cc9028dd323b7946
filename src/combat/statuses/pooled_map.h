#pragma once

#include <memory_resource>
#include <unordered_map>
#include <unordered_set>

namespace game {

// A hash table that uses the memory of its erased entries again. Statuses come and go with every hit, and
// must not allocate for that. It can't be moved: its entries live in its own pool.
template <class Table>
class PooledTable : private std::pmr::unsynchronized_pool_resource, public Table {
public:
    PooledTable() : Table(typename Table::allocator_type(static_cast<std::pmr::memory_resource*>(this))) {}
};

template <class Key, class Value>
using PooledMap = PooledTable<std::pmr::unordered_map<Key, Value>>;
template <class Key>
using PooledSet = PooledTable<std::pmr::unordered_set<Key>>;

}  // namespace game
