#pragma once

#include "core/scene/singleton.h"
#include "field/bullets/bullet_runtime_effect.h"
#include "field/bullets/bullet_template_asset.h"

#include <optional>
#include <unordered_map>
#include <vector>

namespace game {

struct BulletVisualEffectRequest {
    BulletVisualEffectConfig Config;
    const BulletRuntime* Bullet = nullptr;  // Brings its tints, if it has any.
    Vector3 BulletPosition;
    Vector3 HitPosition;
    SceneObject* TargetObject = nullptr;
    // From where the target stands to where it is drawn.
    Vector2 TargetOffset;
    Vector2 BulletDirection;
    Vector3 RootScale;
    float WorldZ = 0;
};

// Plays the visuals of impacts and area pulses from the object pool: placed, turned, scaled and tinted. The
// calls give the instance, or null.
class BulletEffectManager : public Singleton<BulletEffectManager> {
public:
    // Makes one when the scene has none.
    static BulletEffectManager* Instance();

    SceneObject* PlayImpact(const BulletRuntime& bullet, const BulletHitContext& hit);
    SceneObject* PlayAreaPulse(const BulletRuntime& bullet);
    // Refuses a template with a light collider or a unit in it: a visual must not take part in the fight.
    SceneObject* Play(const BulletVisualEffectRequest& request);
    // For a visual that no bullet has made. The colour lasts until the instance is played again.
    static void Tint(SceneObject& instance, const Color& color);

private:
    // The picture of an area, and from when, where and how far it is seen.
    struct AreaPulse {
        // Whose wave it is; 0 for all explosions.
        std::int32_t sourceId = 0;
        double time = 0;
        Vector2 center;
        float radius = 0;
        Ref<SceneObject> picture;

        bool Covers(const AreaPulse& other) const;
    };
    // Each charm makes an explosion of its own at the same hit, and a quick gun the next one a moment later.
    // Drawn on one another, their translucent pictures would hide the field: only the widest is seen. False
    // when that isn't this one.
    bool MakeRoomFor(const AreaPulse& pulse);
    bool IsAccepted(const SceneObject& objectTemplate);

    std::vector<AreaPulse> freshPulses_;
    std::unordered_map<std::int32_t, bool> objectTemplateValidationResults_;
};

// Colours the impacts and pulses of the bullets that carry it. It holds nothing of a bullet, so one may serve
// all shots of a tower.
class BulletVisualEffectTintRuntimeEffect final : public IBulletRuntimeEffect {
public:
    BulletVisualEffectTintRuntimeEffect(std::optional<Color> tint, std::optional<Color> rippleTint)
        : tint_(tint), rippleTint_(rippleTint) {}

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;

private:
    std::optional<Color> tint_, rippleTint_;
};

}  // namespace game
