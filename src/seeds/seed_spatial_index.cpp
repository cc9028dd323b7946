/*
 * Sorts row numbers into hash buckets by grid cell, so that a query visits only the cells its box
 * touches. Insert, Remove and the queries share CellOf, so a row is found again only if its
 * position gives the cell it was inserted under. Cell indices are clamped, so positions far out
 * share the border cells.
 */
#include "seeds/seed_spatial_index.h"

#include "engine/base/numbers.h"

#include <algorithm>

namespace game {
namespace {

// Far beyond any field. It keeps the cells of an absurd radius countable.
constexpr float kFarthestCell = 512;

// The unsigned casts keep a negative y from spilling into the half of x: cell (1, -1) becomes
// 0x00000001FFFFFFFF.
std::uint64_t ComposeKey(Vector2Int cell) {
    return std::uint64_t{static_cast<std::uint32_t>(cell.x)} << 32 | static_cast<std::uint32_t>(cell.y);
}

}  // namespace

Vector2Int SeedSpatialIndex::CellOf(Vector2 position) const {
    return {FloorToInt(Clamp(position.x / cellSize_, -kFarthestCell, kFarthestCell)),
            FloorToInt(Clamp(position.y / cellSize_, -kFarthestCell, kFarthestCell))};
}

std::uint64_t SeedSpatialIndex::ComputeKey(Vector2 position) const {
    return ComposeKey(CellOf(position));
}

void SeedSpatialIndex::Insert(Vector2 position, std::size_t index) {
    buckets_[ComputeKey(position)].push_back(index);
}

void SeedSpatialIndex::Remove(Vector2 position, std::size_t index) {
    const auto bucket = buckets_.find(ComputeKey(position));
    if (bucket == buckets_.end()) return;
    std::vector<std::size_t>& indices = bucket->second;
    const auto place = std::ranges::find(indices, index);
    if (place == indices.end()) return;
    *place = indices.back();
    indices.pop_back();
    if (indices.empty()) buckets_.erase(bucket);
}

void SeedSpatialIndex::QueryAabbNonAlloc(Vector2 min, Vector2 max, std::vector<std::size_t>& results) const {
    results.clear();
    const Vector2Int first = CellOf(min), last = CellOf(max);
    for (int y = first.y; y <= last.y; ++y)
        for (int x = first.x; x <= last.x; ++x)
            if (const auto bucket = buckets_.find(ComposeKey({x, y})); bucket != buckets_.end())
                results.insert(results.end(), bucket->second.begin(), bucket->second.end());
}

void SeedSpatialIndex::QueryCircleNonAlloc(Vector2 center, float radius,
                                           std::vector<std::size_t>& results) const {
    results.clear();
    // Without the test a small negative radius could still return a cell: center 0.5, radius -0.1
    // and cell size 1 give corners 0.6 and 0.4, both in cell 0.
    if (radius >= 0)
        QueryAabbNonAlloc(center - Vector2{radius, radius}, center + Vector2{radius, radius}, results);
}

}  // namespace game
