/*
 * Keeps the look of lasers in one place: pairs of beam colors and the prefab paths of the trails.
 * Table rows pick a color pair directly, while the path is found from the kind, so nothing ties
 * the two together but care.
 */
#pragma once

#include "combat/content/towers/laser_tower_configuration.h"
#include "core/prelude.h"

#include <array>

namespace game {

struct LaserColors {
    Color start, end;
};

// How lasers look.
struct LaserTowerVisualTheme {
    // Channels are fractions of 255, so 201 becomes about 0.79. The end differs from the start
    // only in its last component, 0.92 instead of 1.
    static constexpr LaserColors PureBlue{{0, 201 / 255.0f, 231 / 255.0f, 1},
                                          {0, 201 / 255.0f, 231 / 255.0f, 0.92f}};
    static constexpr LaserColors Orange{{1, 200 / 255.0f, 80 / 255.0f, 1},
                                        {1, 200 / 255.0f, 80 / 255.0f, 0.92f}};
    static constexpr LaserColors Yellow{{1, 228 / 255.0f, 77 / 255.0f, 1},
                                        {1, 228 / 255.0f, 77 / 255.0f, 0.92f}};
    static constexpr LaserColors Green{{66 / 255.0f, 214 / 255.0f, 90 / 255.0f, 1},
                                       {66 / 255.0f, 214 / 255.0f, 90 / 255.0f, 0.92f}};
    // The only pair whose two ends differ in hue.
    static constexpr LaserColors BluePink{{0.35f, 0.88f, 1, 1}, {1, 0.28f, 0.95f, 0.92f}};
    // The size is written out: a new pair needs it raised, and a size larger than the list would
    // add zero-filled colors.
    static constexpr std::array<LaserColors, 5> All{PureBlue, Orange, Yellow, Green, BluePink};

    static constexpr const char* BluePath = "Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Blue";
    static constexpr const char* OrangePath = "Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Orange";
    static constexpr const char* YellowPath = "Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Yellow";
    static constexpr const char* GreenPath = "Prefabs/Bullet/Laser_Bullet/Laser_Bullet_Green";

    // Of the bullet that draws the beam's trail.
    static const char* ResolveBulletPrefabPath(LaserTowerKind kind);
};

}  // namespace game
