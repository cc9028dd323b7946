/*
 * Makes a set out of OrderedMap by giving every member an empty value, so the order, the refusal
 * of duplicates and the lookup by other types all come from the map. The iterator wraps the map's
 * own and shows only the keys.
 */
#pragma once

#include "engine/base/ordered_map.h"

namespace engine {

// A set that is walked in the order in which its members were added.
template <class T, class Hash = KeyHash<T>>
class OrderedSet {
    struct Nothing {};
    using Map = OrderedMap<T, Nothing, Hash>;

public:
    // Members are handed out as const only: one changed in place would still be filed under its
    // old hash.
    class const_iterator {
    public:
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using reference = const T&;
        using pointer = const T*;
        using iterator_category = std::forward_iterator_tag;

        // Forward iterators have to be default constructible.
        const_iterator() = default;
        explicit const_iterator(typename Map::const_iterator at) : at_(at) {}
        const T& operator*() const { return at_->first; }
        const T* operator->() const { return &at_->first; }
        const_iterator& operator++() {
            ++at_;
            return *this;
        }
        // The inner iterator moves on while its old position goes into the returned copy.
        const_iterator operator++(int) { return const_iterator(at_++); }
        bool operator==(const const_iterator&) const = default;

    private:
        typename Map::const_iterator at_;
    };

    OrderedSet() = default;
    // Repeated members count once, at their first place: {b, a, b} is walked as b, a.
    OrderedSet(std::initializer_list<T> members) {
        for (const T& member : members) Add(member);
    }

    const_iterator begin() const { return const_iterator(map_.begin()); }
    const_iterator end() const { return const_iterator(map_.end()); }
    std::size_t size() const { return map_.size(); }
    bool empty() const { return map_.empty(); }
    void clear() { map_.clear(); }

    // False when it is there already.
    bool Add(T member) { return map_.TryAdd(std::move(member), Nothing{}); }
    template <class Q>
    bool Contains(const Q& member) const {
        return map_.Contains(member);
    }
    template <class Q>
    bool Remove(const Q& member) {
        return map_.Remove(member);
    }

private:
    Map map_;
};

}  // namespace engine
