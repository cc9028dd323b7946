/*
 * Finds the trail prefab for a kind of laser by searching a short list of exceptions, with blue as
 * the fallback.
 */
#include "combat/content/towers/laser_tower_theme.h"

namespace game {

const char* LaserTowerVisualTheme::ResolveBulletPrefabPath(LaserTowerKind kind) {
    struct Trail {
        LaserTowerKind kind;
        const char* path;
    };
    // All others are blue.
    static constexpr Trail kTrails[] = {{LaserTowerKind::SolarFlare, OrangePath},
                                        {LaserTowerKind::DazzleSphere, OrangePath},
                                        {LaserTowerKind::BlastRefractor, OrangePath},
                                        {LaserTowerKind::GoldlineBeam, YellowPath},
                                        {LaserTowerKind::ToxicPiercer, GreenPath}};
    for (const Trail& trail : kTrails)
        if (trail.kind == kind) return trail.path;
    // ElysianMirage and ArcPrism end up here too: their beams run from blue to pink, but their
    // trail is blue.
    return BluePath;
}

}  // namespace game
