#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <unordered_map>
#include <vector>

namespace game {

// A uniform grid of row numbers. It answers with whole cells: the exact test is the caller's.
class SeedSpatialIndex {
public:
    explicit SeedSpatialIndex(float cellSize) : cellSize_(cellSize) {}

    void Insert(Vector2 position, std::size_t index);
    // At the position at which it was inserted.
    void Remove(Vector2 position, std::size_t index);
    // Row by row from the lowest cell, left to right.
    void QueryAabbNonAlloc(Vector2 min, Vector2 max, std::vector<std::size_t>& results) const;
    void QueryCircleNonAlloc(Vector2 center, float radius, std::vector<std::size_t>& results) const;
    void Clear() { buckets_.clear(); }

private:
    Vector2Int CellOf(Vector2 position) const;
    std::uint64_t ComputeKey(Vector2 position) const;

    float cellSize_;
    std::unordered_map<std::uint64_t, std::vector<std::size_t>> buckets_;
};

}  // namespace game
