#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace engine {
class SceneObject;
}

namespace game {

class BulletRuntimeSpawnCapture;

// Run-wide values of the skills that act while a shot is built, mana is made or rage runs out.
class MissingSkillRuntime {
public:
    // Shares of a shot's damage; 0 switches the effect off.
    static inline float BoomerangDamageBonus = 0;
    static inline float LongshotDamageBonus = 0;
    // The chance, 0 to 1, that a friendly shot pierces one more target.
    static inline float ArmorSpikeChance = 0;
    // How many rage stacks a tower keeps when they run out.
    static inline std::int32_t BerserkRetentionCap = 0;
    // Lasers that fire in random directions aim at their targets instead.
    static inline bool RemoteControlEnabled = false;

    static void ResetGlobalState();

    // For `duration` seconds of game time, mana that towers and genes make goes to the target; for longer if
    // an earlier funnel would still last. Null ends it.
    static void SetManaFunnelTarget(SceneObject* target, float duration);
    static bool TryRedirectGeneratedMana(SceneObject* source, SceneObject*& target);

    // Once for each shot, after its source has built it.
    static void AppendProjectileModifiers(BulletRuntimeSpawnCapture& capture);
};

}  // namespace game
