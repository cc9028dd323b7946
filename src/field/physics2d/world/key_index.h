#pragma once

#include "engine/base/prefetch.h"

#include <cstdint>
#include <vector>

namespace game {

// Finds positions in a list by 64-bit keys. Emptied in no time and without giving memory back, for use in
// every step.
class KeyIndex {
public:
    void Clear() {
        count_ = 0;
        if (++stamp_ == 0) {
            slots_.assign(slots_.size(), Slot{});
            stamp_ = 1;
        }
    }
    // For a key that will be looked up soon.
    void Prefetch(std::uint64_t key) const {
        if (!slots_.empty()) engine::Prefetch(&slots_[Start(key)]);
    }
    // −1 when the key is new.
    std::int32_t Find(std::uint64_t key) const {
        if (count_ == 0) return -1;
        for (std::size_t at = Start(key);; at = (at + 1) & (slots_.size() - 1)) {
            const Slot& slot = slots_[at];
            if (slot.stamp != stamp_) return -1;
            if (slot.key == key) return slot.position;
        }
    }
    // The position that the key has already, or else `position`, which it has from now on.
    std::int32_t FindOrAdd(std::uint64_t key, std::int32_t position) {
        if ((count_ + 1) * 2 > slots_.size()) Grow();
        for (std::size_t at = Start(key);; at = (at + 1) & (slots_.size() - 1)) {
            Slot& slot = slots_[at];
            if (slot.stamp != stamp_) {
                slot = {key, position, stamp_};
                ++count_;
                return position;
            }
            if (slot.key == key) return slot.position;
        }
    }

private:
    struct Slot {
        std::uint64_t key = 0;
        std::int32_t position = 0;
        std::uint32_t stamp = 0;
    };
    std::size_t Start(std::uint64_t key) const {
        return static_cast<std::size_t>((key * 0x9E3779B97F4A7C15u) >> 32) & (slots_.size() - 1);
    }
    void Grow() {
        std::vector<Slot> old(slots_.empty() ? 256 : slots_.size() * 2);
        old.swap(slots_);
        count_ = 0;
        for (const Slot& slot : old)
            if (slot.stamp == stamp_) FindOrAdd(slot.key, slot.position);
    }

    std::vector<Slot> slots_;
    std::size_t count_ = 0;
    std::uint32_t stamp_ = 1;
};

}  // namespace game
