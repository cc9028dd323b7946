#pragma once

#include "field/bullets/bullet_runtime_effect.h"

#include <span>

namespace game {

class PlayerController;

// The pools of lava on the ground.
struct LavaGroundBulletUtility {
    static bool IsRuntimeLavaBullet(const BulletRuntime* bullet);
    static std::int32_t CountActiveLavaGroundBullets();
    // A pool of the kind that the princess's skills leave. False when none could be made.
    static bool SpawnPrincessLava(PlayerController& player, Vector3 position, float lifeSpan,
                                  std::span<const BulletEffectPtr> effects, float popInSeconds = 0);
};

}  // namespace game
