#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class PlayerController;
class TowerAttackSolverBase;
class TowerBase;

// Where a gun is drawn in the princess's hands, as seen from her.
struct HeldGunOutline {
    Vector2 center;
    // Along its sides, which turn with her aim.
    Vector2 halfWidth, halfHeight;

    bool Covers(Vector2 place) const;
};

// How a tower looks in the princess's hands: it circles her on the side of its aim, and stays the right way
// up. The pictures of guns point to the right.
class SurvivorHeldWeaponView : public Component, public IOverlayMouseInputListener {
public:
    // By which a range grows when it is counted from the muzzle.
    static float ResolveAttackRangeScale(float worldRadius, float muzzleOffset);

    void Initialize(TowerBase& tower, const PlayerController& player);
    // It turns at most once a frame, and only in a fight.
    void Tick(bool isInCombat, float deltaTime);
    Vector3 MuzzlePosition() const;
    HeldGunOutline OutlineFrom(Vector2 princess) const;
    float AttackRangePadding() const { return (MuzzlePosition() - Transform().Position()).XY().Length(); }

    void OnDisable() override;
    void OnOverlayMouseEnter() override {}
    void OnOverlayMouseExit() override {}
    void OnOverlayMouseOver() override {}
    void OnOverlayMouseDown() override;
    void OnOverlayMouseUp() override {}
    void OnOverlayMouseClick() override {}
    bool SupportsClickToFollow() const override { return false; }
    SceneObject* GetSceneObject() const override { return &Object(); }

private:
    SceneObject* ChooseTarget() const;
    void RefreshSorting();
    void ApplyAimForFrame(Vector2 direction, float deltaTime, std::int32_t frame);
    void ApplyOrbitPose();

    Ref<TowerBase> tower_;
    Ref<engine::Transform> visualPivot_, statusBar_, armorSign_;
    Ref<engine::SpriteRenderer> playerRenderer_;
    Ref<Component> hoverCollider_;
    Vector3 muzzleLocalPosition_;
    float orbitRadius_ = 0, signHeight_ = 0;
    // In degrees.
    float aimAngle_ = 0;
    std::int32_t lastAimFrame_ = -1;
};

}  // namespace game
