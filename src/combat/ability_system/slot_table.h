#pragma once

#include "engine/base/error.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

namespace game {

// The generation that follows: never 0 and never negative, so that it always names something.
constexpr std::int32_t NextGeneration(std::int32_t generation) {
    return generation == std::numeric_limits<std::int32_t>::max() ? 1 : generation + 1;
}

// Numbered slots that are handed out, given back and used again. Whoever remembers a slot remembers its
// generation too, which changes with every release: a stale handle finds nothing.
//
// A slot keeps its address while the table grows, so a reference survives a callback that rents more slots.
// It does not survive the slot's release: after a callback, ask TryGet again.
//
// A released value is cleared by its own Clear() when it has one (and may keep its buffers), else replaced
// by a default one.
template <class T>
class SlotTable {
public:
    explicit SlotTable(std::int32_t initialCapacity = 4)
        : firstChunkBits_(std::bit_width(static_cast<std::uint32_t>(std::max(initialCapacity, 1)) - 1u)) {
        AddChunk();
    }
    SlotTable(SlotTable&&) noexcept = default;
    SlotTable& operator=(SlotTable&&) noexcept = default;

    // A slot whose generation is its own: 1 at first, advanced by every release.
    std::int32_t Rent() {
        const std::int32_t index = TakeFree();
        Activate(index);
        return index;
    }
    // A slot with a generation that was drawn elsewhere, for tables that share one counter.
    std::int32_t Rent(std::int32_t generation) {
        const std::int32_t index = TakeFree();
        Slot(index).generation = generation;
        Activate(index);
        return index;
    }
    void Release(std::int32_t index) {
        Entry& entry = Slot(index);
        if (entry.link != kActive) engine::ThrowInvalidOperation("SlotTable: a free slot was released.");
        ClearValue(entry.value);
        entry.generation = NextGeneration(entry.generation);
        entry.link = freeHead_;
        freeHead_ = index;
        --activeCount_;
    }

    // Null for stale, foreign and default handles.
    T* TryGet(std::int32_t index, std::int32_t generation) {
        if (generation <= 0 || index < 0 || index >= slotCount_) return nullptr;
        Entry& entry = Slot(index);
        return entry.link == kActive && entry.generation == generation ? &entry.value : nullptr;
    }
    const T* TryGet(std::int32_t index, std::int32_t generation) const {
        return const_cast<SlotTable*>(this)->TryGet(index, generation);
    }
    // For any handle made of a slot's index and generation.
    template <class Handle>
    T* TryGet(const Handle& handle) {
        return TryGet(handle.index, handle.generation);
    }
    template <class Handle>
    const T* TryGet(const Handle& handle) const {
        return TryGet(handle.index, handle.generation);
    }

    // For indices below SlotCount(), whether the slot is in use or not.
    T& operator[](std::int32_t index) { return Slot(index).value; }
    const T& operator[](std::int32_t index) const { return const_cast<SlotTable*>(this)->Slot(index).value; }
    bool IsActive(std::int32_t index) const {
        return const_cast<SlotTable*>(this)->Slot(index).link == kActive;
    }
    std::int32_t Generation(std::int32_t index) const {
        return const_cast<SlotTable*>(this)->Slot(index).generation;
    }

    // Slots ever used; walk 0 … SlotCount() − 1 and ask IsActive, reading the count afresh each step when the
    // body may rent slots.
    std::int32_t SlotCount() const { return slotCount_; }
    std::int32_t ActiveCount() const { return activeCount_; }
    std::int32_t Capacity() const { return capacity_; }

    // Throws unless every used slot is either active or exactly once in the free list.
    void Validate() const {
        std::int32_t active = 0;
        for (std::int32_t i = 0; i < slotCount_; ++i) {
            active += IsActive(i);
            if (Generation(i) <= 0) Broken("a slot without generation");
        }
        if (active != activeCount_) Broken("the count of active slots is wrong");
        std::int32_t free = 0;
        for (std::int32_t i = freeHead_; i != kEnd; i = const_cast<SlotTable*>(this)->Slot(i).link) {
            if (i < 0 || i >= slotCount_ || IsActive(i)) Broken("the free list holds a slot in use");
            if (++free > slotCount_) Broken("the free list runs in a circle");
        }
        if (free + active != slotCount_) Broken("a slot was lost");
    }

private:
    static constexpr std::int32_t kEnd = -1;
    static constexpr std::int32_t kActive = -2;

    struct Entry {
        T value{};
        std::int32_t generation = 1;
        std::int32_t link = kEnd;  // the next free slot, or kActive
    };

    // The first chunk has the initial capacity, rounded up to a power of two; each further one doubles the
    // table.
    Entry& Slot(std::int32_t index) {
        const auto chunk = std::bit_width(static_cast<std::uint32_t>(index) >> firstChunkBits_);
        const std::int32_t start = chunk == 0 ? 0 : std::int32_t{1} << (firstChunkBits_ + chunk - 1);
        return chunks_[static_cast<std::size_t>(chunk)][index - start];
    }
    void AddChunk() {
        const std::int32_t size = chunks_.empty() ? std::int32_t{1} << firstChunkBits_ : capacity_;
        chunks_.push_back(std::make_unique<Entry[]>(static_cast<std::size_t>(size)));
        capacity_ += size;
    }
    std::int32_t TakeFree() {
        if (freeHead_ != kEnd) return std::exchange(freeHead_, Slot(freeHead_).link);
        if (slotCount_ == capacity_) AddChunk();
        return slotCount_++;
    }
    void Activate(std::int32_t index) {
        Slot(index).link = kActive;
        ++activeCount_;
    }
    static void ClearValue(T& value) {
        if constexpr (requires { value.Clear(); })
            value.Clear();
        else
            value = T{};
    }
    [[noreturn]] static void Broken(const char* what) {
        engine::ThrowInvalidOperation(std::string("SlotTable: ") + what + ".");
    }

    std::vector<std::unique_ptr<Entry[]>> chunks_;
    int firstChunkBits_;
    std::int32_t capacity_ = 0;
    std::int32_t slotCount_ = 0;
    std::int32_t activeCount_ = 0;
    std::int32_t freeHead_ = kEnd;
};

}  // namespace game
