#include "run/modes/survivor_weapon_slot.h"

#include <algorithm>
#include <cmath>

#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_grid_unit.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_grid_unit.h"
#include "economy/storage_box_item.h"
#include "engine/base/numbers.h"
#include "engine/bodies/collider.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/time/frame_clock.h"
#include "engine/window/screen.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/base_register.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "player/weapon_base.h"
#include "player/weapon_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/game_mode_data.h"
#include "run/modes/survivor_mode_tutorial.h"
#include "save/save_manager.h"
#include "skills/skill_manager.h"
#include "ui/widgets/motion/hover_target_arrow.h"

namespace game {
namespace {

constexpr Vector3 kHeldOffset{0, 0.2f, -0.1f};
constexpr Vector3 kHintOffset{0, 1.45f, 0};
constexpr Vector3 kMarkerOffset{0, 0.96f, 0};
constexpr float kPlayerDropRadius = 0.85f;
constexpr float kHintHalfSize = 0.5f;
constexpr float kDragPixels = 3;
constexpr float kObstacleDamageShare = 0.2f;

Ref<SurvivorWeaponSlot> currentSlot;

bool IsIn(LevelState state) {
    return LevelManager::CurrentState() == state;
}

bool IsRestoring() {
    return SaveManager::TryGetExisting() && SaveManager::TryGetExisting()->IsGameplayRestoreBlocked();
}

bool TakesPointer() {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    return input && input->GameplayInputEnabled() && GameplayInputGate::CanHandleGameplayPointerAction();
}

GridUnit* DraggedUnit() {
    return GridUnitPlaceHolder::TryGetExisting() ? GridUnitPlaceHolder::TryGetExisting()->SelectedUnit()
                                                 : nullptr;
}

void UpdateLinks() {
    if (LinkManager* links = LinkManager::TryGetExisting()) links->UpdateLinks();
}

}  // namespace

class SurvivorModeSetupEffect final : public GameModeEffect {
public:
    void Apply(const GameModeContext&) override {
        WeaponManager* weapons = WeaponManager::TryGetExisting();
        if (SurvivorWeaponSlot::Ensure(PlayerController::MainPlayer()) && weapons)
            weapons->EquipSurvivorSkill();
    }
    void Revert(const GameModeContext&) override {}
};

REGISTER_TYPE(SurvivorModeSetupEffect);
REGISTER_TYPE(SurvivorWeaponSlot);

bool SurvivorWeaponSlot::IsSurvivorMode() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board && board->GetGameMode() == EGameMode::Survivor;
}

SurvivorWeaponSlot* SurvivorWeaponSlot::Current() {
    return currentSlot.Get();
}

bool SurvivorWeaponSlot::IsHeld(const SceneObject* object) {
    const TowerBase* held = currentSlot ? currentSlot->HeldTower() : nullptr;
    return held && &held->Object() == object;
}

bool SurvivorWeaponSlot::IsEquippable(const TowerDataSO* data) {
    return data && data->IsWall <= 0 && !BaseRegister::IsDragonTowerId(data->ID) &&
           !GuardTowerRules::IsGuardFamilyTowerId(data->ID) &&
           std::ranges::find(data->Tags, EItemTag::Guard) == data->Tags.end() && data->TowerTemplate &&
           data->TowerTemplate->TryGetBelow<TowerAttackSolverBase>(true);
}

SurvivorWeaponSlot* SurvivorWeaponSlot::Ensure(PlayerController* player) {
    if (!player || !LevelManager::TryGetExisting()) return nullptr;
    for (WeaponBase* weapon : player->Object().GetAllBelow<WeaponBase>(true)) {
        weapon->Object().SetActive(false);
        player->World().Destroy(weapon->Object());
    }
    return &player->Object().GetOrAdd<SurvivorWeaponSlot>();
}

std::int32_t SurvivorWeaponSlot::ResolveObstacleDamage(std::int32_t damage) {
    return RoundToInt(static_cast<float>(damage) * kObstacleDamageShare);
}

void SurvivorWeaponSlot::OnCreate() {
    player_ = TryGet<PlayerController>();
    currentSlot = this;
    Object().GetOrAdd<SurvivorModeTutorial>();
}

void SurvivorWeaponSlot::OnDisable() {
    pressedHeldTower_ = nullptr;
    ClearTarget();
    if (equipHint_) equipHint_->SetEnabled(false);
    if (equipArrow_) equipArrow_->Hide();
}

void SurvivorWeaponSlot::OnUpdate() {
    HandlePendingPress();
    if (IsIn(LevelState::Settlement)) return ClearTarget();
    WeaponManager* weapons = WeaponManager::TryGetExisting();
    if (!weapons || !LevelManager::TryGetExisting() || !SkillManager::TryGetExisting() || IsRestoring())
        return;
    if (IsSurvivorMode()) {
        weapons->EquipSurvivorSkill();
        CheckTargetLock();
    } else if (!HeldTower() || ReturnToStorageOnModeExit()) {
        weapons->EquipWeaponForCombat();
        World().Destroy(*this);
    }
}

void SurvivorWeaponSlot::OnLateUpdate() {
    RefreshEquipHint();
    RefreshHeldWeaponPose();
}

// ---- taking a tower up

TowerBase* SurvivorWeaponSlot::HeldTower() const {
    return heldTower_ && heldTower_->IsActiveAndEnabled() && heldTower_->UnitState() ? heldTower_.Get()
                                                                                     : nullptr;
}

bool SurvivorWeaponSlot::CanEquip(const std::string& id) const {
    return IsSurvivorMode() && IsEquippable(GameBlackBoard::TryGetExisting()->GetTowerData(id).Get());
}

bool SurvivorWeaponSlot::TryEquip(GridUnit* unit) {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    if (!unit || !storage || !IsIn(LevelState::Shop) || !CanEquip(GridUnitManager::GetUnitID(unit)))
        return false;
    const auto transition = storage->BeginUnitTransition();
    bool isEquipped = false;
    if (auto* offer = dynamic_cast<ShopGridUnit*>(unit)) {
        isEquipped = offer->HandleNormalPlacement(this) != nullptr;
    } else if (auto* stored = dynamic_cast<StorageBoxGridUnit*>(unit)) {
        isEquipped = stored->PlaceOnField(this) != nullptr;
    } else if (auto* tower = unit->TryGet<TowerBase>()) {
        Attach(tower);
        isEquipped = true;
    }
    if (isEquipped) UpdateLinks();
    return isEquipped;
}

void SurvivorWeaponSlot::Attach(TowerBase* tower) {
    if (!tower || !IsEquippable(tower->Data())) ThrowInvalidOperation("公主只能装备非守卫类枪械。");
    if (const TowerBase* held = HeldTower(); held && held != tower) {
        StorageBoxController* storage = StorageBoxController::TryGetExisting();
        if (!storage || !storage->StoreFromField(held->gridUnit.Get()))
            ThrowInvalidOperation("旧武器未能放回储物箱，不能替换。");
    }
    ClearTarget();
    heldTower_ = tower;
    tower->SetStandPoint(UnitStandPoint::Player);
    TakeOffTheBoard(*tower);
    tower->Object().SetParent(&Object());
    tower->Transform().SetAngle(0);
    FollowPlayer();
    heldView_ = &tower->Object().GetOrAdd<SurvivorHeldWeaponView>();
    heldView_->Initialize(*tower, *player_);
    tower->RefreshAttackSolverRuntimeState();
    for (auto* solver : tower->Object().GetAllBelow<TowerAttackSolverBase>(true))
        solver->RefreshTargetStandPoint(UnitStandPoint::Player);
}

// It holds no tiles, stands in nobody's way and combines with nothing. Only its detectors go on working.
void SurvivorWeaponSlot::TakeOffTheBoard(TowerBase& tower) {
    SceneObject& object = tower.Object();
    GridUnit& unit = *tower.gridUnit;
    if (GridUnitManager* units = GridUnitManager::TryGetExisting()) units->UnregisterUnitFromGridTile(&unit);
    unit.KillRuntimeTweens();
    unit.SetCollsEnable(false);
    unit.CellsGroup()->SetCellVisualsHidden(true);
    unit.SetEnabled(false);
    unit.SR()->SetEnabled(true);

    for (auto* collider : object.GetAllBelow<Collider>(true)) collider->SetEnabled(false);
    for (auto* collider : object.GetAllBelow<LightCompositeCollider2D>(true)) collider->SetEnabled(false);
    for (auto* collider : object.GetAllBelow<LightCollider2D>(true)) collider->SetEnabled(false);
    if (tower.Rb) tower.Rb->SetEnabled(false);
    for (const auto* detector : object.GetAllBelow<DetectTargetCompBase>(true)) {
        if (!detector->DetectColl2d()) continue;
        detector->DetectColl2d()->SetStatic(false);
        detector->DetectColl2d()->SetEnabled(true);
    }

    auto* combinable = object.TryGet<CombinableUnit>();
    if (!combinable) return;
    combinable->SetID(tower.ContentId());
    if (CombinationManager* combinations = CombinationManager::TryGetExisting()) {
        combinations->CheckCombinationWhenDestroy(combinable);
        std::erase_if(combinations->PlayerTakenUnits,
                      [&](const Ref<CombinableUnit>& taken) { return taken.Get() == combinable; });
    }
    combinable->SetEnabled(false);
}

void SurvivorWeaponSlot::FollowPlayer() {
    if (heldTower_) heldTower_->Transform().SetPosition(player_->VisualCenterPosition() + kHeldOffset);
}

void SurvivorWeaponSlot::RefreshHeldWeaponPose() {
    if (!HeldTower()) return;
    FollowPlayer();
    if (heldView_) heldView_->Tick(IsIn(LevelState::Combat), Clock().Delta());
}

void SurvivorWeaponSlot::PrepareHeldWeaponShot(const TowerBase* tower) {
    if (tower == HeldTower()) RefreshHeldWeaponPose();
}

// ---- putting it down

void SurvivorWeaponSlot::ForgetHeldTower() {
    ClearTarget();
    heldTower_ = nullptr;
    heldView_ = nullptr;
    UpdateLinks();
}

bool SurvivorWeaponSlot::ReturnToStorageOnModeExit() {
    StorageBoxController* storage = StorageBoxController::TryGetExisting();
    if (!HeldTower() || !storage) return false;
    const auto transition = storage->BeginUnitTransition();
    if (!storage->StoreFromField(heldTower_->gridUnit.Get())) return false;
    ForgetHeldTower();
    return true;
}

bool SurvivorWeaponSlot::CanDragHeldWeapon() const {
    return IsActiveAndEnabled() && IsSurvivorMode() && IsIn(LevelState::Shop) && HeldTower() &&
           !IsRestoring() && TakesPointer() && MouseInputManager::TryGetExisting()->DragUnitInputEnabled() &&
           !DraggedUnit() && StorageBoxController::TryGetExisting();
}

void SurvivorWeaponSlot::BeginHeldWeaponPress(TowerBase* tower) {
    if (tower != HeldTower() || !CanDragHeldWeapon() || !GameplayInputGate::PrimaryPointerDownThisFrame())
        return;
    pressedHeldTower_ = tower;
    heldPressScreenPosition_ = GameplayInputGate::PointerScreenPosition();
}

void SurvivorWeaponSlot::HandlePendingPress() {
    if (!pressedHeldTower_) return;
    const float slop =
        InputHelper::IsTouchInUse() ? InputHelper::TouchSlop(World().Module<Screen>().Size()) : kDragPixels;
    const bool isDragged = GameplayInputGate::GetPrimaryPointerDistanceFrom(heldPressScreenPosition_) >= slop;
    const bool isHeld = GameplayInputGate::PrimaryPointerHeld();
    if (isHeld && !isDragged && pressedHeldTower_.Get() == HeldTower() && CanDragHeldWeapon()) return;
    const bool isSameGun = std::exchange(pressedHeldTower_, nullptr).Get() == HeldTower();
    // At few frames a second, press and release may be all that is seen of a quick drag.
    const bool isLetGo = GameplayInputGate::PrimaryPointerUpThisFrame() && !InputHelper::WasInputTaken();
    if (!isSameGun || !isDragged || !(isHeld || isLetGo) || !CanDragHeldWeapon()) return;
    LiftHeldWeapon();
    if (isLetGo && liftedGun_) liftedGun_->Place();
}

// At once, so that no release can come before the gun hangs on the pointer.
void SurvivorWeaponSlot::LiftHeldWeapon() {
    const Camera* camera = World().Module<Cameras>().Main();
    if (!camera) return;
    const Vector2 grip = camera->ScreenToWorld(heldPressScreenPosition_).XY();
    const HeldGunOutline outline = heldView_->OutlineFrom(player_->VisualCenterPosition().XY());
    StorageBoxController& storage = *StorageBoxController::TryGetExisting();
    const auto transition = storage.BeginUnitTransition();
    const StorageBoxItem* item = storage.Store(heldTower_->gridUnit.Get(), Vector3(grip));
    if (!item) return;
    ForgetHeldTower();
    liftedFrom_ = outline;
    liftedGun_ = item->GridUnit();
    liftedGun_->PickByDrag(heldPressScreenPosition_);
}

void SurvivorWeaponSlot::TakeBack(GridUnit* unit) {
    if (unit && std::exchange(liftedGun_, nullptr) == unit) TryEquip(unit);
}

// ---- the square above her

Vector3 SurvivorWeaponSlot::HintPosition() const {
    return player_->VisualCenterPosition() + kHintOffset;
}

bool SurvivorWeaponSlot::IsPointerOverPlayer() const {
    // What a finger drags floats above it, and the player aims with that.
    return IsSeenAt(GameplayInputGate::PointerScreenPosition().XY()) ||
           (InputHelper::IsTouchInUse() && DraggedUnit() &&
            IsSeenAt(GridUnitPlaceHolder::TryGetExisting()->DragScreenPosition()));
}

// She may stand behind a button, and half behind the storage box.
bool SurvivorWeaponSlot::IsSeenAt(Vector2 screenPosition) const {
    const Camera* camera = World().Module<Cameras>().Main();
    return camera && IsOverPlayer(camera->ScreenToWorld(Vector3(screenPosition)).XY()) &&
           !InputHelper::IsPointerOverInteractableUI(screenPosition) &&
           !GridUnitPlaceHolder::IsOverStorageBox(screenPosition);
}

bool SurvivorWeaponSlot::IsOverPlayer(Vector2 place) const {
    const Vector2 fromHint = place - HintPosition().XY();
    const Vector2 fromHer = place - player_->VisualCenterPosition().XY();
    return fromHer.Length() <= kPlayerDropRadius ||
           (std::abs(fromHint.x) <= kHintHalfSize && std::abs(fromHint.y) <= kHintHalfSize) ||
           (liftedGun_ && liftedGun_ == DraggedUnit() && liftedFrom_.Covers(fromHer));
}

// It looks like a chunk that can be opened.
void SurvivorWeaponSlot::CreateEquipHint() {
    hintNormal_ = Load<Sprite>("Sprites/Board/ChunkOffered");
    hintHighlight_ = Load<Sprite>("Sprites/Board/ChunkHovered");
    equipHint_ = &Object().AddChild("SurvivorEquipHint").GetOrAdd<SpriteRenderer>();
    equipHint_->SetSortingLayerName("FG");
}

void SurvivorWeaponSlot::RefreshEquipHint() {
    const bool isWanted =
        IsIn(LevelState::Shop) && DraggedUnit() && CanEquip(GridUnitManager::GetUnitID(DraggedUnit()));
    if (isWanted && !equipHint_) CreateEquipHint();
    if (!equipHint_) return;
    const bool isAimedAt = isWanted && GridUnitPlaceHolder::TryGetExisting()->IsAimedAtPrincess();
    equipHint_->SetEnabled(isWanted);
    equipHint_->Transform().SetPosition(HintPosition());
    equipHint_->SetSprite(isAimedAt ? hintHighlight_ : hintNormal_);
    if (isAimedAt && TakesPointer()) {
        if (!equipArrow_) equipArrow_ = HoverTargetArrow::Create(&Object());
        if (equipArrow_) equipArrow_->ShowAbove(equipHint_.Get());
    } else if (equipArrow_) {
        equipArrow_->Hide();
    }
}

// ---- aiming by hand

bool SurvivorWeaponSlot::IsValidTarget(SceneObject* target) const {
    if (!HeldTower() || !heldTower_->attackSolver || !target || !target->IsActive() ||
        DetectTargetCompBase::IsGhosted(target))
        return false;
    if (const auto* enemy = target->TryGet<EnemyBase>()) return WeaponBase::IsLivingHostileEnemy(enemy);
    const auto* obstacle = target->TryGet<ObstacleBase>();
    return obstacle && !obstacle->IsDead() && obstacle->Hp() > 0;
}

bool SurvivorWeaponSlot::CanManuallyLockTarget(SceneObject* target) const {
    return IsSurvivorMode() && IsIn(LevelState::Combat) && IsValidTarget(target);
}

void SurvivorWeaponSlot::SetTarget(SceneObject* target) {
    if (target && target == lockedTarget_.Get()) return ClearTarget();
    if (!CanManuallyLockTarget(target)) return;
    ClearTarget();
    lockedTarget_ = target;
    lockedSolver_ = heldTower_->attackSolver.Get();
    lockedSolver_->SetManualLockedTarget(target);
    lockedSolver_->DisableAutoDetectTarget = true;
    lockedSolver_->RefreshManualAttackTarget();
    if (lockedSolver_->TargetDetector) lockedSolver_->TargetDetector->preferTargets = {target};
    if (const auto marker = Load<SceneObject>("Prefabs/UI/AimAni")) lockMarker_ = &Instantiate(*marker);
    CheckTargetLock();
    if (target->TryGet<ObstacleBase>()) EventsManager::CallEvent<EventType::T0_OnObstacleClick>();
}

void SurvivorWeaponSlot::CheckTargetLock() {
    if (!lockedSolver_ || !CanManuallyLockTarget(lockedTarget_.Get())) return ClearTarget();
    if (lockMarker_)
        lockMarker_->Transform().SetPosition(LightBody2D::SeenPosition(*lockedTarget_) + kMarkerOffset);
}

void SurvivorWeaponSlot::ClearTarget() {
    lockedTarget_ = nullptr;
    if (const auto solver = std::exchange(lockedSolver_, nullptr)) {
        solver->SetManualLockedTarget(nullptr);
        solver->DisableAutoDetectTarget = false;
        solver->lockedTargets.clear();
        if (solver->TargetDetector) solver->TargetDetector->preferTargets.clear();
    }
    if (const auto marker = std::exchange(lockMarker_, nullptr)) {
        marker->SetActive(false);
        World().Destroy(*marker);
    }
}

}  // namespace game
