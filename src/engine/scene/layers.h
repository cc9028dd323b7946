#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace engine {

// The layers that objects are sorted into, 0 to 31. One number serves physics and what cameras see.
namespace Layers {
constexpr int kDefault = 0;
constexpr int kUI = 5;
constexpr int kEnvironment = 6;
constexpr int kGridUnit = 7;
constexpr int kEnemy = 8;
constexpr int kDetector = 9;
constexpr int kObstacle = 10;
constexpr int kBullet = 11;
constexpr int kPlayerBullet = 12;
constexpr int kEnemyBullet = 13;
constexpr int kGroundedBullet = 14;
constexpr int kForeground = 15;
constexpr int kBase = 16;
constexpr int kStorageBoxItem = 17;

// −1 when unknown.
int NumberOf(std::string_view name);
// Empty for a number without a name.
std::string_view NameOf(int layer);
}  // namespace Layers

// A choice of layers, one bit each.
struct LayerMask {
    std::uint32_t bits = 0;

    constexpr LayerMask() = default;
    constexpr explicit LayerMask(std::uint32_t bits_) : bits(bits_) {}
    constexpr LayerMask(std::initializer_list<int> layers) {
        for (const int layer : layers) bits |= 1u << layer;
    }
    constexpr bool Has(int layer) const { return (bits >> layer & 1) != 0; }
    constexpr bool operator==(const LayerMask&) const = default;

    static constexpr LayerMask All() { return LayerMask(~0u); }
    // Unknown names are left out.
    static LayerMask OfNames(std::initializer_list<std::string_view> names);
};

// The tags that the game searches by; compared exactly.
namespace Tags {
constexpr std::string_view kPlayer = "Player";
constexpr std::string_view kBase = "Base";
constexpr std::string_view kStorageBoxItem = "StorageBoxItem";
constexpr std::string_view kBackgroundCamera = "BGCamera";
}  // namespace Tags

}  // namespace engine
