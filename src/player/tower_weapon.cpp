/*
 * Puts a tower into the player's hands: a tower id is resolved to a record, the record is loaded
 * into the tower on the same object, and the bullet solver below it is set up to do the shooting.
 * SetTowerById does this work, first from OnAwake with the wand and later for a swap. In an update
 * the lock is settled first, then currentTarget_ is chosen, and then the weapon moves round its
 * centre toward it. A lock lives in the base class, the solver and the detector at once, so
 * ClearLock has to empty them together.
 */
#include "player/tower_weapon.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/records/weapon_data.h"
#include "core/logging/game_log.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(TowerWeapon).Base<WeaponBase>();

namespace {

// The sheen that runs over a tower on the board is switched off in her hands.
constexpr const char* ShaftWidthProperty = "_ShaftWidth";
constexpr float DisabledShaftWidth = 0;

}  // namespace

TowerWeapon::TowerWeapon() = default;
TowerWeapon::~TowerWeapon() = default;

// The base class calls this from OnCreate once the weapon data is applied and pivot is filled, so
// a wand record built here gets the final numbers.
void TowerWeapon::OnAwake() {
    CaptureOrbit();
    SetTowerById(std::string(MagicWandTowerId));
}

// A radius too small to use doesn't replace a good one. With 0.8 stored and the weapon now at
// offset 0, 0.8 stays; a first capture at offset 0 stores MinOrbitRadius, 0.05.
void TowerWeapon::CaptureOrbit() {
    const Vector3 place = Transform().LocalPosition();
    if (const float radius = place.XY().Length(); radius > MinOrbitRadius || orbitRadius_ <= MinOrbitRadius)
        orbitRadius_ = std::max(radius, MinOrbitRadius);
    orbitLocalZ_ = place.z;
}

// ---- the tower

std::unique_ptr<TowerDataSO> TowerWeapon::BuildMagicWandData() const {
    auto wand = std::make_unique<TowerDataSO>();
    wand->ID = MagicWandTowerId;
    wand->Name = weaponName;
    // Without weapon data the wand keeps weaponName as its name. SetTowerById overwrites
    // weaponName with the tower id, so it has to build the record before that.
    if (const WeaponDataSO* weapon = WeaponData()) {
        wand->Name = weapon->Name;
        wand->Description = weapon->Description;
        wand->Sprite = weapon->Sprite;
    }
    wand->Tags = {EItemTag::Normal};
    wand->Hp = 1;
    wand->Atk = std::max(damage, 0);
    // The record wants a rate where fireRate is an interval: 0.5 becomes 2. An interval of zero
    // gives a rate of 0 instead of a division by zero.
    wand->AttackSpeed = fireRate > 0 ? 1 / fireRate : 0;
    wand->AttackRange = std::max(range, 0.0f);
    wand->BulletSpeed = std::max(bulletSpeed, 0.0f);
    wand->CriHitRate = std::max(critic, 0.0f);
    wand->CriHitDamage = std::max(critDamageMultiplier, 0.0f);
    wand->BulletSplitAngle = wand->RandomBulletSplitAngle = 0;
    wand->AudioKey = Audio::AudioKey::_SFX_Character_Char_MagicWand;
    return wand;
}

// The early returns come before anything is changed, so an unknown id leaves the present tower in
// place.
void TowerWeapon::SetTowerById(const std::string& towerId) {
    auto* tower = TryGet<TowerBase>();
    if (!tower) return GameLog::LogError("TowerBase is null in TowerWeapon");
    const Ref<TowerDataSO>* known = GameBlackBoard::TowersSO.Find(towerId);
    // A record in the catalog wins over a built one. For a catalog tower this stays null, and the
    // exchange below then releases a wand record built earlier when the method ends.
    std::unique_ptr<TowerDataSO> built =
        !known && towerId == MagicWandTowerId ? BuildMagicWandData() : nullptr;
    TowerDataSO* record = known ? known->Get() : built.get();
    if (!record) return GameLog::LogWarning("TowerWeapon cannot find tower data: " + towerId);
    // The tower reads its old record until it has loaded the new one.
    const std::unique_ptr<TowerDataSO> previous = std::exchange(runtimeMagicWandData_, std::move(built));

    CaptureOrbit();
    weaponName = towerId;
    solver_ = Object().TryGetBelow<TowerAttackSolver_Bullet>();
    detector_ = Object().TryGetBelow<DetectTargetCompBase>();
    SpriteRenderer* picture = Object().TryGetBelow<SpriteRenderer>();
    // In her hand the wand lies on no plate.
    const WeaponDataSO* wand = towerId == MagicWandTowerId ? WeaponData() : nullptr;
    if (picture) picture->SetSprite(wand ? wand->Sprite : record->Sprite);
    if (solver_) {
        // The solver is linked and has its bullet before LoadData runs, so the tower can already
        // reach it during the load.
        tower->attackSolver = solver_;
        solver_->parentTower = tower;
        ConfigureSolver(*record);
    } else {
        GameLog::LogError("TowerAttackSolver_Bullet is null in TowerWeapon");
    }
    tower->SetSpecifiedID(towerId);
    // Set before the load so that the load finds the player's side, and again after it so that the
    // result doesn't depend on what the load does to it.
    tower->SetStandPoint(UnitStandPoint::Player);
    tower->LoadData(record);
    tower->SetStandPoint(UnitStandPoint::Player);
    if (picture) picture->OwnMaterial().SetFloat(PropertyIdOf(ShaftWidthProperty), DisabledShaftWidth);
    if (solver_) solver_->RefreshTargetStandPoint(UnitStandPoint::Player);
}

// It shoots what the tower would shoot on the board.
void TowerWeapon::ConfigureSolver(const TowerDataSO& record) {
    // The record's own template comes first, then the prefab named after its ID. If no projectile
    // settings can be copied from there, a bullet prefab is looked up by name: T_MagicWand leads
    // to Prefabs/Bullet/MagicWand_Bullet.
    const Ref<SceneObject> model = record.TowerTemplate
                                       ? record.TowerTemplate
                                       : Load<SceneObject>(Format("{0}{1}", TowerPrefabFolder, record.ID));
    const auto* source = model ? model->TryGetBelow<TowerAttackSolver_Bullet>(true) : nullptr;
    if (solver_->TryCopyProjectileConfigFrom(source)) return;
    if (const auto bullet = Load<SceneObject>(
            Format("{0}{1}_Bullet", TowerBulletPrefabFolder, ReplaceAll(record.ID, "T_", ""))))
        solver_->BulletPrefab = bullet;
    else if (!source)
        GameLog::LogWarning("TowerWeapon cannot find source attack solver or fallback bullet prefab: " +
                            record.ID);
}

void TowerWeapon::ClearLinkTopology() {
    if (auto* tower = TryGet<TowerBase>()) tower->ClearLinkTopology();
}

void TowerWeapon::ClearLinkEffects() {
    if (auto* tower = TryGet<TowerBase>()) tower->ClearLinkEffects();
}

// ---- the lock

bool TowerWeapon::CanManuallyLockTarget(SceneObject* target) const {
    // OnUpdate leans on the solver check: a lock that passes here lets it call solver_ without
    // testing it again.
    return solver_ && IsValidAttackTarget(target);
}

// Choosing the locked target again releases it. A target that can't be locked leaves the present
// lock as it was.
void TowerWeapon::SetTarget(SceneObject* target) {
    if (!solver_ || !detector_) return WeaponBase::SetTarget(target);
    if (!target) return ClearLock();
    if (manualLockedTarget_ == target) {
        ClearLock();
        return GameLog::Log("TowerWeapon ClearTarget");
    }
    if (!CanManuallyLockTarget(target)) return;
    // Has to come before the new values are set, since it resets the same solver and detector
    // fields and removes the old marker.
    ClearLock();
    manualLockedTarget_ = target;
    solver_->SetManualLockedTarget(target);
    solver_->DisableAutoDetectTarget = true;
    // Runs once the lock and the flag are set, and lockedTargets is read only after it. If the
    // list is empty, the lock still holds but currentTarget_ is null until the next update chooses
    // one.
    solver_->RefreshManualAttackTarget();
    detector_->preferTargets = {target};
    GameLog::Log("TowerWeapon SetTarget: " + target->Name());
    currentTarget_ = solver_->lockedTargets.empty() ? nullptr : solver_->lockedTargets.front();
    hasFindTarget_ = static_cast<bool>(currentTarget_);
    NotifyTargetSelected(target);
}

void TowerWeapon::ClearLock() {
    ClearManualLockedTarget();
    if (!solver_ || !detector_) return;
    solver_->SetManualLockedTarget(nullptr);
    solver_->DisableAutoDetectTarget = false;
    solver_->lockedTargets.clear();
    detector_->preferTargets.clear();
}

void TowerWeapon::OnUpdate() {
    // With no level manager this is false, so the weapon goes on aiming outside a level.
    const bool isAtPeace = LevelManager::TryGetExisting() && !IsInCombat();
    // The id is tested and not the object, so that a lock whose object is gone still gets cleared.
    if (manualLockedTarget_.Id() != 0 && (isAtPeace || !CanManuallyLockTarget(manualLockedTarget_.Get())))
        ClearLock();
    if (isAtPeace) return;
    if (SceneObject* locked = manualLockedTarget_.Get()) {
        // A locked target out of range keeps its lock and its marker, while the weapon turns to
        // the nearest living enemy in the meantime.
        currentTarget_ = solver_->IsTargetInAttackRange(locked) ? locked : detector_->GetNearestLivingEnemy();
        UpdateManualLockVisual();
    } else {
        GetNearestTarget();
    }
    if (currentTarget_) FaceTarget();
}

// It moves round the princess until it is between her and the target.
void TowerWeapon::FaceTarget() {
    if (!playerController_) playerController_ = PlayerController::MainPlayer();
    const engine::Transform* center =
        playerController_ ? &playerController_->Transform() : Transform().Parent();
    const Vector2 target = currentTarget_->Transform().Position().XY();
    Vector2 direction = center ? (target - center->Position().XY()).Normalized() : Vector2::Zero();
    // A target exactly on the centre gives no direction, so the pivot's view of it is used; if
    // that is zero too, the weapon stays as it is.
    if (direction == Vector2::Zero()) direction = (target - pivot->Position().XY()).Normalized();
    if (direction == Vector2::Zero()) return;
    if (center) {
        const Vector3 here = Transform().Position();
        const Vector2 wanted = center->Position().XY() + direction * orbitRadius_;
        // Goes a share of the remaining way: a rotationSpeed of 10 and a frame of 0.02 cover a
        // fifth of it. The clamp keeps a long frame from overshooting.
        const Vector2 next = here.XY() + (wanted - here.XY()) * Clamp01(rotationSpeed * Clock().Delta());
        Transform().SetPosition({next.x, next.y, here.z});
        // A move in world space can shift the local depth under a parent, so the captured depth is
        // put back.
        if (const Vector3 local = Transform().LocalPosition(); Transform().Parent())
            Transform().SetLocalPosition({local.x, local.y, orbitLocalZ_});
    }
    const float degrees = exact::Atan2(direction.y, direction.x) * kRadiansToDegrees;
    // The angle lies between -180 and 180, so less than 90 either way is the right half: 60 faces
    // right, 120 faces left.
    TurnPivotToward(degrees, std::abs(degrees) < 90);
}

}  // namespace game
