#pragma once

#include "player/weapon_base.h"

namespace game {

class DetectTargetCompBase;
class TowerAttackSolver_Bullet;
class TowerBase;
class TowerDataSO;

// A weapon that is a tower in the hands of the princess. The tower on the same object does the firing and has
// the links; the weapon circles her, faces the target, and passes the player's lock on.
class TowerWeapon final : public WeaponBase {
public:
    static constexpr std::string_view MagicWandTowerId = "T_MagicWand";
    static constexpr std::string_view TowerBulletPrefabFolder = "Prefabs/Bullet/",
                                      TowerPrefabFolder = "Prefabs/Towers/";
    static constexpr float MinOrbitRadius = 0.05f;

    TowerWeapon();
    ~TowerWeapon() override;
    void OnUpdate() override;

    void SetTowerById(const std::string& towerId);
    void SetTarget(SceneObject* target) override;
    bool CanManuallyLockTarget(SceneObject* target) const override;
    void Attack(Vector3 /*direction*/) override {}

    void ClearLinkTopology();
    void ClearLinkEffects();

private:
    void OnAwake() override;
    void CaptureOrbit();
    std::unique_ptr<TowerDataSO> BuildMagicWandData() const;
    void ConfigureSolver(const TowerDataSO& record);
    void ClearLock();
    void FaceTarget();

    Ref<TowerAttackSolver_Bullet> solver_;
    Ref<DetectTargetCompBase> detector_;
    // Made from the weapon's own numbers where the wand has no tower record.
    std::unique_ptr<TowerDataSO> runtimeMagicWandData_;
    float orbitRadius_ = 0;
    float orbitLocalZ_ = 0;
};

}  // namespace game
