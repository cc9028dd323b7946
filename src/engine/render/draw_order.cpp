/*
 * Packs block, layer rank, order number, depth and id into one 128-bit key, so that a single
 * comparison decides the whole order. Add appends, Sort orders the list by a radix sort over the
 * key's bytes, and Block then finds one block's entries by bisection, which needs a list sorted
 * since the last Add.
 */
#include "engine/render/draw_order.h"

#include <bit>

namespace engine {
namespace {

// Larger for nearer things: a float's bits count up with its value once negative ones are turned over.
std::uint32_t NearnessOf(float z) {
    // Minus zero equals zero.
    const auto bits = std::bit_cast<std::uint32_t>(z + 0.0f);
    // Flipping all bits of negative numbers and the sign bit of the others makes unsigned order
    // equal to float order.
    const std::uint32_t rising = bits & 0x80000000u ? ~bits : bits | 0x80000000u;
    // Turned over again, since smaller z is nearer: z 1 gives 0x407fffff and z 2 gives 0x3fffffff,
    // so the farther one sorts first.
    return ~rising;
}

bool IsBefore(const DrawOrder::Entry& a, const DrawOrder::Entry& b) {
    return a.high != b.high ? a.high < b.high : a.low < b.low;
}

}  // namespace

void DrawOrder::Add(std::uint32_t block, int rank, std::int32_t order, float z, std::int32_t id,
                    std::uint32_t payload) {
    // Just the low 16 bits survive, so ranks keep their order from 0 to 65535.
    const auto rankBits = static_cast<std::uint64_t>(rank) & 0xffff;
    // Flipping the sign bit sorts negative orders first: -1 becomes 0x7fffffff and 0 becomes
    // 0x80000000.
    const std::uint64_t orderBits = static_cast<std::uint32_t>(order) ^ 0x80000000u;
    // The block takes the top 16 bits and must stay below kMostBlocks, or its upper bits are
    // shifted out.
    entries_.push_back({static_cast<std::uint64_t>(block) << 48 | rankBits << 32 | orderBits,
                        static_cast<std::uint64_t>(NearnessOf(z)) << 32 | static_cast<std::uint32_t>(id),
                        payload});
}

// By bytes from the last to the first. Most bytes are the same for all entries and cost nothing.
void DrawOrder::Sort() {
    // This also lets an empty list go, for which front() below would be undefined.
    if (std::is_sorted(entries_.begin(), entries_.end(), IsBefore)) return;
    std::array<std::array<std::uint32_t, 256>, 16> counts{};
    // Counts don't depend on the order of entries, so one run through them serves all sixteen
    // passes.
    for (const Entry& entry : entries_)
        for (std::size_t byte = 0; byte < 8; ++byte) {
            ++counts[byte][entry.low >> (byte * 8) & 255];
            ++counts[byte + 8][entry.high >> (byte * 8) & 255];
        }
    spare_.resize(entries_.size());
    for (std::size_t byte = 0; byte < 16; ++byte) {
        auto& places = counts[byte];
        const auto digit = [&](const Entry& entry) {
            return (byte < 8 ? entry.low >> (byte * 8) : entry.high >> (byte * 8 - 64)) & 255;
        };
        if (places[digit(entries_.front())] == entries_.size()) continue;
        std::uint32_t sum = 0;
        // Turns counts into first places: 3, 0, 2 become 0, 3, 3.
        for (std::uint32_t& place : places) sum += std::exchange(place, sum);
        // Equal digits keep their order, on which the passes rely: what lower bytes decided stays
        // so within equal higher ones.
        for (const Entry& entry : entries_) spare_[places[digit(entry)]++] = entry;
        entries_.swap(spare_);
    }
}

// A block without entries gives an empty span. The span points into the list, so the next Add or
// Clear ends its use.
std::span<const DrawOrder::Entry> DrawOrder::Block(std::uint32_t block) const {
    const auto begin = std::partition_point(entries_.begin(), entries_.end(),
                                            [&](const Entry& entry) { return entry.Block() < block; });
    const auto end = std::partition_point(begin, entries_.end(),
                                          [&](const Entry& entry) { return entry.Block() == block; });
    return {begin, end};
}

}  // namespace engine
