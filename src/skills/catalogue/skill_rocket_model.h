#pragma once

#include "field/bullets/bullet_info.h"
#include "skills/skill.h"

namespace game {

// Strengthens the explosions of towers that stand beside something explosive.
class Skill_RocketModel : public GlobalBonusSkill {
public:
    static inline float GlobalExplosionDamageBonus = 0;
    static void ResetGlobalState() { GlobalExplosionDamageBonus = 0; }
    // The tower is the one that fired the shot, or else the source. Both may be null.
    static std::int32_t GetModifiedExplosionDamage(std::int32_t damage, const BulletInfo* shot,
                                                   SceneObject* source);
    static std::int32_t GetModifiedExplosionDamage(std::int32_t damage, SceneObject* source) {
        return GetModifiedExplosionDamage(damage, nullptr, source);
    }

    using GlobalBonusSkill::GlobalBonusSkill;
    void ApplyGlobalEffect() override { GlobalExplosionDamageBonus = Value(0); }
    void Cleanup() override { ResetGlobalState(); }
};

}  // namespace game
