#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// Sorts what one camera sees. Entries of one block stand together, in order of layer rank, order number,
// depth (farther first) and id. Keeps its memory from frame to frame.
class DrawOrder {
public:
    struct Entry {
        std::uint64_t high, low;
        // What it stands for: the caller's number.
        std::uint32_t payload;
        std::uint32_t Block() const { return static_cast<std::uint32_t>(high >> 48); }
    };
    static constexpr std::uint32_t kMostBlocks = 1 << 16;

    void Clear() { entries_.clear(); }
    void Add(std::uint32_t block, int rank, std::int32_t order, float z, std::int32_t id,
             std::uint32_t payload);
    void Sort();
    std::span<const Entry> Entries() const { return entries_; }
    // After Sort: those of one block.
    std::span<const Entry> Block(std::uint32_t block) const;

private:
    std::vector<Entry> entries_, spare_;
};

}  // namespace engine
