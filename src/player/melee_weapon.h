#pragma once

#include "catalog/damage/damage_info.h"
#include "engine/base/function_ref.h"
#include "field/bullets/bullet_info.h"
#include "field/bullets/bullet_world_ports.h"
#include "player/weapon_base.h"

namespace engine {
class Animator;
}

namespace game {

class FieldItem;

// The slow rocking of a weapon at rest.
Quaternion WeaponSway(float amplitudeDegrees, float frequency, double time);

// Follows a swing that an animator plays, and says when it lands and when it is over.
class SwingWatch {
public:
    enum class Moment { None, Lands, Ends, EndsEarly };

    bool IsRunning() const { return animator_.Id() != 0; }
    void Begin(Animator& animator, std::string_view state, float damageTimePercent);
    void Stop() { *this = {}; }
    // Once a frame. `EndsEarly` is a swing that was seen but ended before it had landed.
    Moment Poll(double now);

private:
    Ref<Animator> animator_;
    std::string state_;
    float damageTimePercent_ = 0;
    double giveUpTime_ = 0;
    bool hasBegun_ = false, hasLanded_ = false;
};

// What hammer, sword and shovel share. They hit enemies and obstacles directly, and each of them destroys
// enemy projectiles in its own way.
class MeleeWeapon : public WeaponBase, public IBulletRuntimePreCollisionProcessor {
public:
    void OnEnable() override;
    void OnDisable() override;

protected:
    // Whether the weapon, swung in this direction, would meet the collider.
    using Reach = FunctionRef<bool(LightCollider2D& collider, Vector2 direction)>;

    // Makes the nearest unit that a swing at it would meet the current target.
    void FindNearestInReach(Vector2 origin, float searchRadius, Reach reaches);
    // Each unit once.
    std::vector<Ref<SceneObject>> CollectTargets(Vector2 center, float searchRadius,
                                                 FunctionRef<bool(LightCollider2D&)> isMet);
    DamageInfo MakeHit(const BulletInfo& info, std::string_view sourceId, Vector2 direction);
    // As the hit of a skill, which names its target and its source.
    DamageInfo MakeAimedHit(const BulletInfo& info, std::string_view sourceId, Vector2 direction,
                            SceneObject& target);
    // True when the hit has been committed.
    static bool Strike(SceneObject& target, DamageInfo hit);
    // The living towers and genes that the princess touches, the dragon excepted; none outside combat.
    void GetTouchedItems(std::vector<Ref<FieldItem>>& items) const;
    void ShowPivot(bool isShown);
};

}  // namespace game
