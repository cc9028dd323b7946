/*
 * Joins a linked list, which holds the entries in the order they were added, with a hash index of
 * iterators into that list. A lookup goes through the index, which hashes and compares each
 * iterator by the key it points to, so a key is stored only once. Walking uses the list alone.
 * Every change must touch both: an entry enters the list before the index and leaves the index
 * before the list, because the index reads keys through its iterators.
 */
#pragma once

#include "engine/base/error.h"

#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

namespace engine {

// Hash and equality that let texts be looked up by string_view without a copy.
template <class K>
struct KeyHash : std::hash<K> {};
// The standard gives a string and a view of the same characters equal hashes.
template <>
struct KeyHash<std::string> : std::hash<std::string_view> {};

// A map that is walked in the order in which its keys were added, so that runs repeat. Entries keep their
// address; adding and removing other entries while walking is safe.
template <class K, class V, class Hash = KeyHash<K>>
class OrderedMap {
public:
    using value_type = std::pair<const K, V>;
    using List = std::list<value_type>;
    using iterator = typename List::iterator;
    using const_iterator = typename List::const_iterator;

    OrderedMap() = default;
    // A repeated key keeps its first place but takes the last value: {a,1}, {b,2}, {a,3} is walked
    // as a=3, b=2.
    OrderedMap(std::initializer_list<value_type> entries) {
        for (const auto& [key, value] : entries) InsertOrAssign(key, value);
    }
    // The index can't be copied, since its iterators would point into the other map's list; adding
    // the entries anew builds a fresh one.
    OrderedMap(const OrderedMap& other) {
        for (const auto& [key, value] : other) TryAdd(key, value);
    }
    OrderedMap(OrderedMap&& other) noexcept { swap(other); }
    // Taking the other map by value serves both copying and moving; the old entries go when the
    // parameter does.
    OrderedMap& operator=(OrderedMap other) noexcept {
        swap(other);
        return *this;
    }
    // Iterators into a list stay valid when it is swapped, so each index still fits the list it
    // travels with.
    void swap(OrderedMap& other) noexcept {
        entries_.swap(other.entries_);
        index_.swap(other.index_);
    }

    iterator begin() { return entries_.begin(); }
    iterator end() { return entries_.end(); }
    const_iterator begin() const { return entries_.begin(); }
    const_iterator end() const { return entries_.end(); }
    std::size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    void clear() {
        index_.clear();
        entries_.clear();
    }

    template <class Q>
    bool Contains(const Q& key) const {
        return index_.find(key) != index_.end();
    }

    // Null when there is none.
    template <class Q>
    V* Find(const Q& key) {
        const auto found = index_.find(key);
        return found == index_.end() ? nullptr : &(*found)->second;
    }
    template <class Q>
    const V* Find(const Q& key) const {
        // The other Find changes nothing in the map, and the result becomes const again on return.
        return const_cast<OrderedMap*>(this)->Find(key);
    }

    template <class Q>
    V& At(const Q& key) {
        if (V* value = Find(key)) return *value;
        throw Error(ErrorKind::KeyNotFound, "The given key was not present in the dictionary.");
    }
    template <class Q>
    const V& At(const Q& key) const {
        return const_cast<OrderedMap*>(this)->At(key);
    }

    // Adds a default value when the key is new.
    V& operator[](const K& key) {
        if (V* value = Find(key)) return *value;
        return Append(key, V{});
    }
    // False, and nothing changes, when the key is there already.
    bool TryAdd(K key, V value) {
        if (Contains(key)) return false;
        Append(std::move(key), std::move(value));
        return true;
    }
    // A replaced value keeps its place in the order.
    void InsertOrAssign(K key, V value) {
        if (V* existing = Find(key))
            *existing = std::move(value);
        else
            Append(std::move(key), std::move(value));
    }

    template <class Q>
    bool Remove(const Q& key) {
        const auto found = index_.find(key);
        if (found == index_.end()) return false;
        // Copied first, because erasing from the index destroys the iterator stored there.
        const iterator entry = *found;
        index_.erase(found);
        entries_.erase(entry);
        return true;
    }
    // Needs an entry of this map, not end(). Returns the one after it, so that a walk can go on
    // from there.
    iterator Erase(iterator entry) {
        index_.erase(index_.find(entry->first));
        return entries_.erase(entry);
    }

private:
    // Lookup by other key types works only if both this and EntryEqual declare is_transparent.
    // Such a key must hash like the stored one, or it isn't found.
    struct EntryHash {
        using is_transparent = void;
        std::size_t operator()(const iterator& entry) const { return Hash{}(entry->first); }
        template <class Q>
        std::size_t operator()(const Q& key) const {
            return Hash{}(key);
        }
    };
    // Takes the stored entry on either side, since the order in which the set compares isn't
    // fixed.
    struct EntryEqual {
        using is_transparent = void;
        bool operator()(const iterator& a, const iterator& b) const { return a->first == b->first; }
        template <class Q>
        bool operator()(const iterator& a, const Q& b) const {
            return a->first == b;
        }
        template <class Q>
        bool operator()(const Q& a, const iterator& b) const {
            return a == b->first;
        }
    };

    // The key must be new: for a duplicate the index would refuse the iterator and leave an entry
    // in the list that no lookup finds.
    V& Append(K key, V value) {
        entries_.emplace_back(std::move(key), std::move(value));
        const iterator added = std::prev(entries_.end());
        index_.insert(added);
        return added->second;
    }

    // Must be a container whose iterators survive changes to other entries, since the index keeps
    // them.
    List entries_;
    std::unordered_set<iterator, EntryHash, EntryEqual> index_;
};

}  // namespace engine
