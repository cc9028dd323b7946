#pragma once

#include "field/physics2d/world/collider_data.h"

#include <cstdint>

namespace game {

using engine::Vector2Int;

// Where a collider's bounds lie in the grid, both ends included.
struct LightGridCellSpan {
    std::int32_t MinX = 0;
    std::int32_t MaxX = -1;
    std::int32_t MinY = 0;
    std::int32_t MaxY = -1;
    std::int32_t CellCount = 0;
};

// Cells, their keys, and the keys of pairs.
namespace LightPhysicsGridUtility {

constexpr float MinCellSize = 0.0001f;
constexpr std::uint32_t SignedCoordBias = 0x80000000u;
constexpr std::uint64_t MortonEvenMask = 0x5555555555555555u;
constexpr std::uint64_t MortonOddMask = 0xAAAAAAAAAAAAAAAAu;

inline float GetSafeCellSize(float cellSize) {
    return cellSize > MinCellSize ? cellSize : MinCellSize;
}

// Rounds down; what lies beyond 32 bits ends at the nearest limit.
inline std::int32_t FloorToCell(float value) {
    if (value >= -2147483648.0f && value < 2147483648.0f) {
        const auto truncated = static_cast<std::int32_t>(value);
        return truncated - (static_cast<float>(truncated) > value);
    }
    return value > 0 ? INT32_MAX : INT32_MIN;
}
inline Vector2Int GetCellCoord(Vector2 position, float cellSize) {
    const float size = GetSafeCellSize(cellSize);
    return {FloorToCell(position.x / size), FloorToCell(position.y / size)};
}
// Both corners at once: every search begins with it.
inline void GetCellSpan(Vector2 boundsMin, Vector2 boundsMax, float cellSize, Vector2Int& minCell,
                        Vector2Int& maxCell) {
    using Floats = float __attribute__((vector_size(16)));
    using Ints = std::int32_t __attribute__((vector_size(16)));
    // The largest float below 2³¹: beyond 32 bits all coordinates end here.
    constexpr float kLeast = -2147483648.0f, kMost = 2147483520.0f;
    Floats place = Floats{boundsMin.x, boundsMin.y, boundsMax.x, boundsMax.y} / GetSafeCellSize(cellSize);
    place = place > kLeast ? place : Floats{} + kLeast;
    place = place < kMost ? place : Floats{} + kMost;
    Ints cell = __builtin_convertvector(place, Ints);
    // Truncated; a true comparison is −1.
    cell += __builtin_convertvector(cell, Floats) > place;
    minCell = {cell[0], cell[1]};
    maxCell = {cell[2], cell[3]};
}

// Morton order: the bits of x at the even places, those of y at the odd ones, so that near cells have near
// keys.
std::uint64_t PackCellKey(std::int32_t x, std::int32_t y);
Vector2Int UnpackCellKey(std::uint64_t key);
constexpr std::uint32_t NormalizeSignedCoord(std::int32_t value) {
    return static_cast<std::uint32_t>(value) ^ SignedCoordBias;
}
constexpr std::int32_t DenormalizeSignedCoord(std::uint32_t value) {
    return static_cast<std::int32_t>(value ^ SignedCoordBias);
}
// Spreads 32 bits over the even places, and gathers them again.
std::uint64_t Part1By1(std::uint32_t value);
std::uint32_t Compact1By1(std::uint64_t value);

// The same key whichever comes first: the smaller number in the high half.
constexpr std::uint64_t BuildPairKey(std::int32_t first, std::int32_t second) {
    const std::int32_t low = first < second ? first : second, high = first < second ? second : first;
    return std::uint64_t{static_cast<std::uint32_t>(low)} << 32 | static_cast<std::uint32_t>(high);
}
// The same for instance ids, which last as long as the colliders do.
constexpr std::uint64_t BuildStablePairKey(std::int32_t firstId, std::int32_t secondId) {
    return BuildPairKey(firstId, secondId);
}

bool IntersectsAABB(const LightColliderSnapshot& first, const LightColliderSnapshot& second);
// Two colliders that share several cells meet in one of them only: the lowest row's lowest column.
bool IsCanonicalOwnerCell(std::uint64_t cellKey, const LightColliderSnapshot& first,
                          const LightColliderSnapshot& second);
LightColliderSnapshot WithCachedCellSpan(LightColliderSnapshot& snapshot, float cellSize);
LightAABB GetCellBounds(std::uint64_t key, float cellSize);

}  // namespace LightPhysicsGridUtility
}  // namespace game
