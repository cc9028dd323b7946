/*
 * Turns cells into single sortable keys and back, and answers small questions about cells and
 * bounds. A key interleaves the bits of both coordinates, x on the even and y on the odd places,
 * after their signs have been shifted away so that keys of negative cells work too.
 */
#include "field/physics2d/world/grid_utility.h"

#include "field/physics2d/world/physics_math.h"

#include <algorithm>

namespace game::LightPhysicsGridUtility {

std::uint64_t PackCellKey(std::int32_t x, std::int32_t y) {
    return Part1By1(NormalizeSignedCoord(x)) | Part1By1(NormalizeSignedCoord(y)) << 1;
}

// The bits of y are moved down by one first, as Compact1By1 reads the even places only.
Vector2Int UnpackCellKey(std::uint64_t key) {
    return {DenormalizeSignedCoord(Compact1By1(key & MortonEvenMask)),
            DenormalizeSignedCoord(Compact1By1((key & MortonOddMask) >> 1))};
}

// Each step halves the groups and opens a gap as wide as each: 16 bits, 8, 4, 2, then 1. So 11
// becomes 101.
std::uint64_t Part1By1(std::uint32_t value) {
    std::uint64_t v = value;
    v = (v | v << 16) & 0x0000FFFF0000FFFFu;
    v = (v | v << 8) & 0x00FF00FF00FF00FFu;
    v = (v | v << 4) & 0x0F0F0F0F0F0F0F0Fu;
    v = (v | v << 2) & 0x3333333333333333u;
    return (v | v << 1) & MortonEvenMask;
}

std::uint32_t Compact1By1(std::uint64_t v) {
    v &= MortonEvenMask;
    v = (v | v >> 1) & 0x3333333333333333u;
    v = (v | v >> 2) & 0x0F0F0F0F0F0F0F0Fu;
    v = (v | v >> 4) & 0x00FF00FF00FF00FFu;
    v = (v | v >> 8) & 0x0000FFFF0000FFFFu;
    return static_cast<std::uint32_t>(v | v >> 16);
}

bool IntersectsAABB(const LightColliderSnapshot& first, const LightColliderSnapshot& second) {
    return LightPhysicsMath::Intersects(first.BoundsMin, first.BoundsMax, second.BoundsMin, second.BoundsMax);
}

// Two colliders may meet in several cells, but just one owns the pair: the lowest that both spans
// contain. Columns 0–3 and 2–5 give column 2. Spans that share no cell have no owner.
bool IsCanonicalOwnerCell(std::uint64_t cellKey, const LightColliderSnapshot& first,
                          const LightColliderSnapshot& second) {
    const std::int32_t minX = std::max(first.MinCellX, second.MinCellX),
                       minY = std::max(first.MinCellY, second.MinCellY);
    if (minX > std::min(first.MaxCellX, second.MaxCellX) || minY > std::min(first.MaxCellY, second.MaxCellY))
        return false;
    return cellKey == PackCellKey(minX, minY);
}

// Changes the given snapshot and also returns it.
LightColliderSnapshot WithCachedCellSpan(LightColliderSnapshot& snapshot, float cellSize) {
    Vector2Int min, max;
    GetCellSpan(snapshot.BoundsMin, snapshot.BoundsMax, cellSize, min, max);
    snapshot.MinCellX = min.x;
    snapshot.MaxCellX = max.x;
    snapshot.MinCellY = min.y;
    snapshot.MaxCellY = max.y;
    return snapshot;
}

LightAABB GetCellBounds(std::uint64_t key, float cellSize) {
    const Vector2 cell = UnpackCellKey(key).ToFloat();
    const float size = GetSafeCellSize(cellSize);
    return {{size * (cell.x + 0.5f), size * (cell.y + 0.5f)}, {size, size}};
}

}  // namespace game::LightPhysicsGridUtility
