#pragma once

#include "combat/ability_system/interned_text.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace game {

// A small table by key, walked in the order of insertion. A unit has some dozens of bonuses: comparing that
// many pointers is faster than a hash, and a cleared list keeps its memory.
template <class V>
class KeyedList {
public:
    struct Entry {
        InternedText key;
        V value;
    };

    V* Find(InternedText key) {
        for (Entry& entry : entries_)
            if (entry.key == key) return &entry.value;
        return nullptr;
    }
    const V* Find(InternedText key) const { return const_cast<KeyedList*>(this)->Find(key); }
    // A replaced value keeps its place.
    void Set(InternedText key, V value) {
        if (V* existing = Find(key))
            *existing = std::move(value);
        else
            entries_.push_back({key, std::move(value)});
    }
    void Remove(InternedText key) {
        const auto place = std::find_if(entries_.begin(), entries_.end(),
                                        [&](const Entry& entry) { return entry.key == key; });
        if (place != entries_.end()) entries_.erase(place);
    }

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    std::size_t size() const { return entries_.size(); }
    void clear() { entries_.clear(); }

private:
    std::vector<Entry> entries_;
};

}  // namespace game
