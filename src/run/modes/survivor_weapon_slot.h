#pragma once

#include <string>

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "run/modes/survivor_held_weapon_view.h"

namespace engine {
class Sprite;
class SpriteRenderer;
}  // namespace engine

namespace game {

class GridUnit;
class HoverTargetArrow;
class PlayerController;
class TowerBase;
class TowerDataSO;

// In survivor mode the princess has no weapon of her own, and carries one tower instead. It fires by itself,
// with its own numbers. This sits on the princess, and removes itself when the mode ends.
class SurvivorWeaponSlot : public Component {
public:
    static bool IsSurvivorMode();
    static SurvivorWeaponSlot* Current();
    static bool IsHeld(const SceneObject* object);
    // Any tower that shoots, but for guards and dragons.
    static bool IsEquippable(const TowerDataSO* data);
    // Also takes her own weapon away. Null outside a run.
    static SurvivorWeaponSlot* Ensure(PlayerController* player);
    // A fifth.
    static std::int32_t ResolveObstacleDamage(std::int32_t damage);

    void OnCreate() override;
    void OnUpdate() override;
    void OnLateUpdate() override;
    void OnDisable() override;

    TowerBase* HeldTower() const;
    bool CanEquip(const std::string& id) const;
    // From the shop, the storage box or the field.
    bool TryEquip(GridUnit* unit);
    // The tower held so far goes into the storage box. Throws, and changes nothing, when it doesn't fit in.
    void Attach(TowerBase* tower);
    bool ReturnToStorageOnModeExit();

    Vector3 HintPosition() const;
    // On her, or on the square above her.
    bool IsPointerOverPlayer() const;
    bool IsOverPlayer(Vector2 place) const;
    bool CanDragHeldWeapon() const;
    void BeginHeldWeaponPress(TowerBase* tower);
    // The end of a drag that began in her hand and has found no other place: she holds the gun again. Nothing
    // happens with any other unit.
    void TakeBack(GridUnit* unit);
    // The gun that was lifted out of her hand stays where it is now.
    void LetGo() { liftedGun_ = nullptr; }

    // The locked target once more lets go of it.
    void SetTarget(SceneObject* target);
    bool CanManuallyLockTarget(SceneObject* target) const;
    bool IsValidTarget(SceneObject* target) const;
    void ClearTarget();

    void RefreshHeldWeaponPose();
    void PrepareHeldWeaponShot(const TowerBase* tower);

private:
    static void TakeOffTheBoard(TowerBase& tower);
    void FollowPlayer();
    void ForgetHeldTower();
    bool IsSeenAt(Vector2 screenPosition) const;
    void HandlePendingPress();
    void LiftHeldWeapon();
    void CheckTargetLock();
    void RefreshEquipHint();
    void CreateEquipHint();

    Ref<PlayerController> player_;
    Ref<TowerBase> heldTower_;
    Ref<SurvivorHeldWeaponView> heldView_;
    // A press that may become a drag.
    Ref<TowerBase> pressedHeldTower_;
    Vector3 heldPressScreenPosition_;
    // From her hand into the player's. Let go where it was drawn, it is hers again.
    Ref<GridUnit> liftedGun_;
    HeldGunOutline liftedFrom_;
    Ref<SpriteRenderer> equipHint_;
    Ref<HoverTargetArrow> equipArrow_;
    Ref<Sprite> hintNormal_, hintHighlight_;
    Ref<SceneObject> lockedTarget_, lockMarker_;
    Ref<TowerAttackSolverBase> lockedSolver_;
};

}  // namespace game
