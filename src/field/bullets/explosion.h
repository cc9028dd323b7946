#pragma once

#include "field/bullets/bullet_runtime_spawn_utility.h"

namespace game {

class EnemyBase;

// Every explosion of the game is made here, so that what an item or a skill adds to explosions counts for all
// of them. One that strikes without an area also goes through here, and reports its kills itself.
struct Explosion {
    // Null for the bomb of a skill, and when the tower has left the fight.
    TowerBase* tower = nullptr;
    float radius = 0;
    std::int32_t damage = 0;
    bool isCritical = false;  // The damage holds the multiplier already.

    // Without a shot, the tower's next one counts. What is missing (tower, shot) adds nothing.
    static Explosion Make(TowerBase* tower, const BulletInfo* shot, float baseRadius,
                          std::int32_t baseDamage);
    // For what spreads like an explosion and does no damage: clouds and shock waves.
    static float ResolveFinalRadius(TowerBase* tower, const BulletInfo* shot, float baseRadius);

    // A burst of fire, which still needs its template and place. The first is left by a live bullet. The
    // second stands for itself: it takes over the info, of which only the id of the source counts.
    RuntimeAreaSpawn ToArea() const;
    AreaBulletSpawn ToArea(BulletInfo& info) const;

    // The picture of one that strikes without an area.
    static void Show(Vector3 position, float radius);

    // Tells all who count the kills of explosions; `killCount` are those of this one.
    static void NotifyExplosionKill(TowerBase* tower, EnemyBase* enemy, std::int32_t killCount);
};

}  // namespace game
