#pragma once

#include "engine/base/gradient.h"
#include "engine/scene/component.h"
#include "field/bullets/bullet_runtime_effect.h"

#include <optional>

namespace engine {
class Sprite;
class SpriteRenderer;
class TrailRenderer;
}  // namespace engine

namespace game {

struct BulletTrailLook {
    std::optional<Color> startColor, endColor;  // Without them the trails keep their own colours.
    bool showSpriteRenderers = false;
    bool keepSpriteRenderersUnscaled = false;
};

// Makes an instance of a template a mere picture that follows a bullet and leaves its trails, and puts it
// away once they have faded.
class BulletTrailVisualProxy : public Component {
public:
    // An active instance from the object pool, or a new one where the scene has no pool. Null without a
    // template.
    static BulletTrailVisualProxy* Attach(const SceneObject* trailTemplate, const BulletTrailLook& look);
    // Shared by all trails with these colours, in eight bits a channel.
    static const Gradient& GetTintGradient(const Color& start, const Color& end);
    static void PrewarmTintGradient(const Color& start, const Color& end) { GetTintGradient(start, end); }

    void Activate(bool releaseToPool, const BulletTrailLook& look);
    void SyncToBullet(const BulletRuntime& bullet);
    // Stays where it is until its trails have faded.
    void BeginRelease();
    void Release();

    void OnUpdate() override;

private:
    struct Behaviour {
        Ref<Component> component;
        bool wasEnabled;
    };
    struct Picture {
        Ref<SpriteRenderer> renderer;
        bool wasEnabled;
        Vector3 localScale;
    };
    struct Trail {
        Ref<TrailRenderer> renderer;
        Gradient colors;
        bool wasEmitting;
    };

    void EnsureInitialized();
    void HideSpriteRenderers();
    void RestoreSpriteRenderers(Vector3 rootScale);

    std::vector<Behaviour> behaviours_;
    std::vector<Picture> pictures_;
    std::vector<Trail> trails_;
    std::optional<double> releaseAtTime_;
    bool initialized_ = false;
    bool releaseToPool_ = false;
    bool keepsPicturesUnscaled_ = false;
};

// Gives one bullet a trail for its life, and each bullet derived from it another.
class BulletTrailVisualRuntimeEffect final : public IBulletRuntimeEffect,
                                             public IBulletRuntimeTickEffect,
                                             public IBulletRuntimeRecycleEffect,
                                             public IBulletRuntimeDerivedEffectFactory {
public:
    explicit BulletTrailVisualRuntimeEffect(SceneObject* trailTemplate, bool overrideTrailColor = false,
                                            const Color& trailColor = Color::White(),
                                            bool showSpriteRenderers = false,
                                            bool keepSpriteRenderersUnscaled = false);

    void OnSpawn(BulletRuntime& bullet, BulletWorld& world) override;
    void OnTick(BulletRuntime& bullet, float, BulletWorld&) override { SyncTrailVisual(bullet); }
    void OnHit(BulletRuntime& bullet, const BulletHitContext&, BulletWorld&) override {
        SyncTrailVisual(bullet);
    }
    void OnEnd(BulletRuntime& bullet, const BulletEndContext& end, BulletWorld& world) override;
    // A bullet whose spawn fails, or whose world is disposed, is recycled without an end.
    void OnBulletRuntimeRecycled() override;
    BulletEffectPtr CreateDerivedEffect(BulletRuntime&, Vector2, Vector3, std::int32_t,
                                        SceneObject*) override;

private:
    void SyncTrailVisual(const BulletRuntime& bullet);

    Ref<SceneObject> trailVisualObjectTemplate_;
    BulletTrailLook look_;
    Ref<BulletTrailVisualProxy> trailVisual_;
};

// The pictures that the venom sprayer's bullets and the puffs of toxic air choose from.
class VenomSprayerBulletSpriteVariants : public Component {
public:
    std::vector<Ref<Sprite>> variants;

    const std::vector<Ref<Sprite>>& Variants() const { return variants; }
};

}  // namespace game
