/*
 * Translates between layer numbers and names by searching one table, and builds masks from names
 * through the same search.
 */
#include "engine/scene/layers.h"

namespace engine {
namespace {

struct LayerRow {
    int number;
    std::string_view name;
};
// Numbers 1 to 4 and 18 to 31 have no row, so NameOf is empty for them.
constexpr LayerRow kLayers[] = {
    {Layers::kDefault, "Default"},
    {Layers::kUI, "UI"},
    {Layers::kEnvironment, "Environment"},
    {Layers::kGridUnit, "GridUnit"},
    {Layers::kEnemy, "Enemy"},
    {Layers::kDetector, "Detector"},
    {Layers::kObstacle, "Obstacle"},
    {Layers::kBullet, "Bullet"},
    {Layers::kPlayerBullet, "PlayerBullet"},
    {Layers::kEnemyBullet, "EnemyBullet"},
    {Layers::kGroundedBullet, "GroundedBullet"},
    {Layers::kForeground, "Foreground"},
    {Layers::kBase, "Base"},
    {Layers::kStorageBoxItem, "StorageBoxItem"},
};

}  // namespace

int Layers::NumberOf(std::string_view name) {
    for (const LayerRow& row : kLayers)
        if (row.name == name) return row.number;
    return -1;
}

std::string_view Layers::NameOf(int layer) {
    for (const LayerRow& row : kLayers)
        if (row.number == layer) return row.name;
    return {};
}

LayerMask LayerMask::OfNames(std::initializer_list<std::string_view> names) {
    LayerMask mask;
    // A shift by −1 would be undefined, hence the test. "UI" and "Enemy" set bits 5 and 8: 0x20 |
    // 0x100 = 0x120.
    for (const std::string_view name : names)
        if (const int layer = Layers::NumberOf(name); layer >= 0) mask.bits |= 1u << layer;
    return mask;
}

}  // namespace engine
