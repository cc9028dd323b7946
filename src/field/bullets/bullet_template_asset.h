#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/registry/asset.h"
#include "field/physics2d/world/collider_data.h"

#include <memory>
#include <string>
#include <string_view>

namespace engine {
class Material;
class SceneObject;
class Sprite;
}  // namespace engine

namespace game {

enum class BulletKind : std::int32_t {
    Projectile,  // Swept through the physics world.
    Area,        // Damages what overlaps it, once in each tick interval.
    Hitscan,     // Like a projectile, but never culled.
};
enum class BulletRenderKind : std::int32_t { None, Sprite, Beam, Quad };
enum class BulletEffectPositionMode : std::int32_t { BulletPosition, HitPoint, TargetCenter, AreaCenter };
enum class BulletEffectRotationMode : std::int32_t {
    ObjectTemplateRotation,
    BulletDirection,
    RandomZ,
    CustomZ
};
enum class BulletEffectScaleMode : std::int32_t {
    ObjectTemplateScale,
    BulletRootScale,
    AreaRadius,
    CustomMultiplier
};
enum class BulletBlackholeEffectKind : std::int32_t { None, SingleBlackhole, StaticBlackhole };

// Which pooled visual plays at a hit or an area's pulse, and how it is placed.
struct BulletVisualEffectConfig {
    bool Enabled = false;
    Ref<SceneObject> ObjectTemplate;
    BulletEffectPositionMode PositionMode = BulletEffectPositionMode::BulletPosition;
    BulletEffectRotationMode RotationMode = BulletEffectRotationMode::ObjectTemplateRotation;
    BulletEffectScaleMode ScaleMode = BulletEffectScaleMode::ObjectTemplateScale;
    Vector3 PositionOffset;
    float ZOffset = 0;
    float ScaleMultiplier = 0;  // 0 or less means 1.
    float CustomRotationZ = 0;

    static BulletVisualEffectConfig CreateImpact(SceneObject* objectTemplate);
    static BulletVisualEffectConfig CreateAreaPulse(SceneObject* objectTemplate);
};

// How a bullet bends the picture around it.
struct BulletBlackholeEffectConfig {
    BulletBlackholeEffectKind Kind = BulletBlackholeEffectKind::None;
    Vector3 LocalPosition;
    Vector3 LocalScale;
    float Radius = 0;
    float DistortStrength = 0;
    float Falloff = 0;
    float EdgeGlow = 0;
    float VanishDuration = 0;

    bool Enabled() const { return Kind != BulletBlackholeEffectKind::None; }
    static BulletBlackholeEffectConfig None() { return {.LocalScale = Vector3::One()}; }
};

// All that describes one kind of bullet. Sizes are world units before the root scale.
struct BulletTemplateRuntimeData {
    std::int32_t templateId = 0;
    BulletKind kind = BulletKind::Projectile;

    LightColliderShapeType collisionShape = LightColliderShapeType::Circle;
    float radius = 0.15f;
    Vector2 collisionSize{0.3f, 0.3f};
    Vector2 collisionOffset;
    std::int32_t physicsLayer = 0;  // For requests that name no layer.
    float tickInterval = 0;         // Of an area; 0 is every frame.
    bool tickImmediately = true;
    bool noDamageApply = false;
    bool isGroundedBullet = false;
    bool atGround = true;

    float defaultSpeed = 8;
    float defaultLifeSpan = 3;
    float acceleration = 0;
    float rotateSpeed = 0;  // Degrees a second, unless it turns to its velocity.
    bool chaseTarget = false;
    bool rotateToVelocity = true;
    bool damageEachTargetOnlyOnce = false;
    float searchRadius = 3;
    float chaseTurnRate = 5;
    float delayBeforeRetarget = 0.5f;

    BulletRenderKind renderKind = BulletRenderKind::None;
    std::int32_t materialId = 0;
    std::int32_t spriteId = 0;
    Ref<Sprite> sprite;
    Ref<Material> material;
    Color tint;
    Vector2 visualSize{0.3f, 0.3f};  // Only for culling: the sprite is drawn in its own size.
    Vector3 visualLocalPosition;
    Vector3 visualLocalEulerAngles;
    Vector3 visualLocalScale{1, 1, 1};
    Vector3 defaultRootScale{1, 1, 1};
    float rootZ = 0.2f;
    std::int32_t sortingLayerId = 0;
    std::int32_t sortingOrder = 10;
    float width = 0.1f;
    float fadeDelay = 0;
    float fadeDuration = 0.15f;
    // Plays at hits and pulses where impactVisual and areaPulseVisual are not set.
    Ref<SceneObject> explosionObjectTemplate;
    bool hasBlackholeEffect = false;
    BulletBlackholeEffectConfig blackholeEffect;
    // Kept with the record; no bullet heeds it yet.
    bool scaleToZeroBeforeRecycle = false;
    BulletVisualEffectConfig impactVisual;
    BulletVisualEffectConfig areaPulseVisual;
};

// One kind of bullet, as content. It is named after the bullet's object template.
class BulletTemplateAsset : public DataAsset, public BulletTemplateRuntimeData {
public:
    static std::unique_ptr<BulletTemplateAsset> CreateRuntime(const BulletTemplateRuntimeData& data);
    void ApplyRuntimeData(const BulletTemplateRuntimeData& data);
};

// Finds the template of a bullet's object template: "Prefabs/Bullet/X" goes with "X_RuntimeTemplate" in the
// projectile folder, or else in the area folder.
class BulletRuntimeTemplateRegistry {
public:
    static constexpr std::string_view ProjectileTemplateFolder = "SO/BulletRuntime/Templates/Projectile";
    static constexpr std::string_view AreaTemplateFolder = "SO/BulletRuntime/Templates/Area";
    static constexpr std::string_view TemplateSuffix = "_RuntimeTemplate";

    // Null, and the reason, when there is none.
    static BulletTemplateAsset* TryResolve(const SceneObject* objectTemplate,
                                           std::string* unsupportedReason = nullptr);
    static BulletTemplateAsset* TryLoadTemplate(const std::string& path);
    static std::string SanitizeAssetName(std::string_view name);
    static void ClearCache();
};

struct BulletRuntimeObjectProfile {
    Ref<SceneObject> ObjectTemplate;
    Ref<BulletTemplateAsset> Template;
    bool IsSupported = false;
    std::string UnsupportedReason;
};

// Like the registry, but it remembers failures too.
class BulletRuntimeObjectProfileCache {
public:
    static BulletRuntimeObjectProfile GetProfile(SceneObject* objectTemplate);
    static void ClearCache();
};

}  // namespace game
