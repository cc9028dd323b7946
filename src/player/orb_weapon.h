#pragma once

#include "engine/base/color.h"
#include "player/weapon_base.h"

namespace game {

class OrbProjectorPhantomController;

// Hovers beside the princess, on the side of its target. Every few seconds of a combat it leaves a phantom of
// itself behind that fires too.
class OrbWeapon final : public WeaponBase {
public:
    static constexpr std::string_view OrbWeaponId = "Orb";
    static constexpr std::string_view OrbBulletResourcePath = "Prefabs/Bullet/Orb_Bullet";
    static constexpr float IntrinsicPhantomSpawnInterval = 8, IntrinsicPhantomDuration = 4;
    static constexpr Color PhantomTint{0.72f, 0.48f, 1, 0.55f};

    float sideDistance = 0.7f;
    float sideSwitchSmoothTime = 0.18f;
    float hoverAmplitude = 0.08f, hoverFrequency = 1.5f;

    void OnUpdate() override;
    void OnDisable() override;
    void SetTarget(SceneObject* target) override { ToggleManualLockedTarget(target); }
    void Attack(Vector3 direction) override;
    BulletInfo GetBulletInfo() override;

    float AttackInterval() const { return std::max(0.01f, fireRate); }
    SceneObject& CreateProjectorPhantom(float duration);
    // At the nearest enemy in range of that place; the orb's own shots don't wait for it.
    bool TryFireFromPhantom(Vector2 origin);

private:
    void OnAwake() override;
    void OnAttackFeedback() override;
    void Hover(float seconds);
    void TickIntrinsicPhantom();
    void DismissPhantom();
    void AimAndFire();
    bool SpawnBullet(Vector2 origin, Vector2 direction, SceneObject* target);

    // Where it rests, and where it hovers by now.
    Vector3 baseLocalPosition_, hover_;
    // 1 is right, -1 left.
    float currentSide_ = 1;
    float horizontalOffset_ = 0, horizontalVelocity_ = 0;
    float intrinsicPhantomTimer_ = IntrinsicPhantomSpawnInterval;
    Ref<OrbProjectorPhantomController> intrinsicPhantom_;
};

class OrbProjectorPhantomController final : public Component {
public:
    static constexpr float FadeDuration = 0.2f;

    static Color ColorWithFade(Color color, float alpha);

    void Initialize(OrbWeapon* source, float duration, const Color& tint);
    void BeginFadeOut();
    void OnUpdate() override;

private:
    Ref<OrbWeapon> sourceWeapon_;
    Ref<SpriteRenderer> phantomRenderer_;
    Color phantomTint_;
    Vector2 anchorPosition_;
    float remainingLifetime_ = 0, elapsedLifetime_ = 0;
    float attackTimer_ = 0;
    float phaseOffset_ = 0;
    bool fadingOut_ = false;
};

}  // namespace game
