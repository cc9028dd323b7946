#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <string_view>
#include <vector>

// How the princess and her weapons take enemy bullets out of the air.
namespace game {

class BulletRuntime;
class BulletWorld;
class LightBody2D;
class LightCollider2D;
class PlayerController;
struct LightColliderTransformData;

struct PrincessEnemyBulletInterceptionUtility {
    // A flying bullet of the enemies; areas and beams don't count.
    static bool IsEnemyRuntimeProjectile(const BulletRuntime* bullet);
    // The radius of the circle round the bullet's shape.
    static float ResolveRuntimeBulletRadius(const BulletRuntime* bullet);
    // The radius of the circle that the longer side of its shape fits into.
    static float ResolveInnerBulletRadius(const BulletRuntime& bullet);
    // The middle of the bullet's shape when the bullet is at that position.
    static Vector2 CollisionCenterAt(const BulletRuntime& bullet, Vector2 position);
    static Vector2 ClosestPointOnSegment(Vector2 point, Vector2 start, Vector2 end);
    static bool IntersectsSweptCircle(Vector2 guardCenter, float guardRadius, Vector2 start, Vector2 end,
                                      float bulletRadius);
    // Whether the bullet touched the circle anywhere on its way through this tick.
    static bool CrossesCircle(const BulletRuntime& bullet, Vector2 guardCenter, float guardRadius);
    static bool IsMeleeWeaponId(std::string_view weaponId);

    // Puts a collider of the body, or of one of its children, where the body is by now: transforms follow
    // only at the end of a step. False for a collider that is missing or switched off.
    static bool TrySyncWithBody(LightCollider2D* collider, const LightBody2D* body);
    static LightColliderTransformData ComposeChildRuntimeTransformData(
        const LightCollider2D& collider, const LightBody2D& rootBody,
        const LightColliderTransformData& rootData);
};

// The small puff where a weapon has stopped a bullet: one for each bullet, however often it is reported.
class DeflectEffect {
public:
    void Play(const BulletRuntime& bullet, Vector2 position, std::string_view particleId, std::int32_t frame);

private:
    std::vector<std::int32_t> bulletIds_;
    std::int32_t frame_ = -1;
};

// Makes a collider of the princess end the enemy bullets that are reported to have hit it.
class PrincessEnemyBulletCollisionRelay final : public Component {
public:
    // The enabled ones.
    static const std::vector<Ref<PrincessEnemyBulletCollisionRelay>>& ActiveRelays();

    void OnCreate() override { FindParts(); }
    void OnEnable() override;
    void OnDisable() override;

    LightCollider2D* RelayCollider() const { return relayCollider_.Get(); }
    SceneObject* RelayTargetObject() const;
    // Null unless it belongs to the main player and is switched on.
    LightCollider2D* TryGetRuntimeCollider();
    bool TryHandleRuntimeBullet(BulletRuntime* bullet, BulletWorld* world, Vector2 contactPoint);

private:
    void FindParts();

    Ref<LightCollider2D> relayCollider_;
    Ref<PlayerController> playerController_;
    Ref<LightBody2D> playerBody_;
};

}  // namespace game
