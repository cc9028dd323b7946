#pragma once

#include "core/prelude.h"

namespace game {

class BulletRuntimeSpawnCapture;

class MissingSkillRuntime {
public:
    // UNBUILT: adds the run's extra penetration, boomerang and longshot to a shot that is no enemy's.
    static void AppendProjectileModifiers(BulletRuntimeSpawnCapture&) {}
};

}  // namespace game
