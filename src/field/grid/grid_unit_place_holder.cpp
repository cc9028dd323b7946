#include "field/grid/grid_unit_place_holder.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/unit_state/state/unit_state.h"
#include "combat/unit_state/values/attribute_source.h"
#include "core/events/events_manager.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_sell_slot.h"
#include "economy/storage_box_controller.h"
#include "economy/storage_box_item.h"
#include "engine/animation/feedback_player.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/window/screen.h"
#include "field/entities/procedural_attack_range_signer.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_enhance_mark_controller.h"
#include "field/grid/grid_unit_overlay_system.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/link_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "ui/tooltips/tooltip_data.h"

namespace game {

REGISTER_TYPE(GridUnitPlaceHolder)
    .Field("dragUnit", &GridUnitPlaceHolder::dragUnit)
    .Field("dragBodyHolder", &GridUnitPlaceHolder::dragBodyHolder)
    .Field("dragBodyRenderer", &GridUnitPlaceHolder::dragBodyRenderer)
    .Field("dragPosSpeed", &GridUnitPlaceHolder::dragPosSpeed)
    .Field("dragRotSpeed", &GridUnitPlaceHolder::dragRotSpeed)
    .Field("cardTiltSpeed", &GridUnitPlaceHolder::cardTiltSpeed)
    .Field("maxTiltAngle", &GridUnitPlaceHolder::maxTiltAngle)
    .Field("movementRotationAmount", &GridUnitPlaceHolder::movementRotationAmount)
    .Field("dragFingerOffsetCm", &GridUnitPlaceHolder::dragFingerOffsetCm)
    .Field("attackRangeSigner", &GridUnitPlaceHolder::attackRangeSigner)
    .Field("layerMask", &GridUnitPlaceHolder::layerMask)
    .Field("_feedbackOnPick", &GridUnitPlaceHolder::_feedbackOnPick)
    .Field("_feedbackOnCombination", &GridUnitPlaceHolder::_feedbackOnCombination)
    .Field("enhanceMarkController", &GridUnitPlaceHolder::enhanceMarkController)
    .Operation("RotateClockwise", &GridUnitPlaceHolder::RotateClockwise);

Event<GridUnit*> GridUnitPlaceHolder::OnBeginDragGridUnit;
Event<GridUnit*> GridUnitPlaceHolder::OnEndDragGridUnit;
Event<const PlaceContext&> GridUnitPlaceHolder::OnPlaceGridUnit;

namespace {

constexpr float kCentimetresPerInch = 2.54f;
constexpr float kFallbackDotsPerInch = 160;
// The squared distance at which an easing offset has arrived.
constexpr float kOffsetArrived = 0.0001f;
// The key doesn't sell in slow motion or pause.
constexpr float kLeastTimeScaleToSell = 0.5f;

const Camera& MainCamera() {
    return *Ref(World::Current().Module<Cameras>().Main());
}

Vector2 ScreenToWorld(Vector3 screenPosition) {
    return MainCamera().ScreenToWorld(screenPosition).XY();
}

// A finger that has gone leaves no place behind at which its unit could wait, and the mouse may rest
// anywhere: in a corner, or on the sell slot.
bool IsFingerGone() {
    return InputHelper::IsTouchInUse() && !InputHelper::GetInput() && !InputHelper::GetInputUp() &&
           !Input::Shared().IsMouseHeld(0);
}

// What a unit or an obstacle gives only to those beside it.
bool IsFromNeighbor(const UnitState& unit, const UnitAttributeSource& source) {
    const AttributeSourceIdentity& identity = source.Identity();
    const bool isFromUnit = identity.OriginalUnit().IsValid() && identity.OriginalUnit() != unit.Id();
    return !source.IsStored() && (isFromUnit || identity.RunSourceId().Text().starts_with("Obstacle."));
}

// How far it will reach where it is dropped, before neighbors add to that.
float RangeOf(const GridUnit& unit, const TowerDataSO& record) {
    constexpr auto kRange = EUnitProperty::AttackRange;
    if (const auto* tower = unit.TryGet<TowerBase>(); tower && tower->UnitState()) {
        const UnitState& state = *tower->UnitState();
        const float now = state.ReadScalar(kRange);
        float range = now;
        for (const UnitAttributeSourcePtr& source : state.CaptureSources())
            if (IsFromNeighbor(state, *source))
                range -= now - state.ReadScalarWithoutSource(kRange, source->StableId());
        return range;
    }
    const auto* stored = unit.TryGet<StorageBoxItem>();
    TowerTooltipData card;
    card.Fill(record);
    card.SetFiguresOnBoard(stored ? stored->UnitState() : nullptr);
    return card.AttackRange;
}

bool WentDown(EKeyBoardType action) {
    const KeyBoardManager* keys = KeyBoardManager::TryGetExisting();
    return keys && keys->GetKeyDown(action);
}

}  // namespace

void GridUnitPlaceHolder::CallBeginDragGridUnit(GridUnit* unit) {
    OnBeginDragGridUnit.Raise(unit);
}

void GridUnitPlaceHolder::CallEndDragGridUnit(GridUnit* unit) {
    OnEndDragGridUnit.Raise(unit);
}

void GridUnitPlaceHolder::CallPlaceGridUnit(const PlaceContext& context) {
    OnPlaceGridUnit.Raise(context);
}

void GridUnitPlaceHolder::OnCreate() {
    Singleton::OnCreate();
    dragCellsGroup = dragUnit->Object().TryGetBelow<GridCellsGroup>(true);
    dragUnitSR = dragBodyRenderer ? dragBodyRenderer->Object().TryGet<SpriteRenderer>()
                                  : dragUnit->Object().TryGetBelow<SpriteRenderer>(true);
    simulateMouse = Object().AddChild("SimulateMouse");
    overlaySystem = Object().TryGetBelow<GridUnitOverlaySystem>();
}

CombinableUnit* GridUnitPlaceHolder::GetSelectedCombinableUnit() const {
    return selectedCombinableUnit.Get();
}

GridUnitOverlaySystem* GridUnitPlaceHolder::OverlaySystem() const {
    return overlaySystem.Get();
}

void GridUnitPlaceHolder::SetHoveredEnhanceUnit(GridUnit* unit) {
    if (enhanceMarkController) enhanceMarkController->SetHoveredUnit(unit);
}

void GridUnitPlaceHolder::ClearHoveredEnhanceUnit(GridUnit* unit) {
    if (enhanceMarkController) enhanceMarkController->ClearHoveredUnit(unit);
}

bool GridUnitPlaceHolder::IsDraggedRotationLockedUnit() const {
    return RotationLockedGridUnitHelper::IsRotationLockedUnitId(GetGridUnitLinkedID(selectedUnit.Get()));
}

Vector2 GridUnitPlaceHolder::modifiedMousePos() const {
    return ScreenToWorld(InputHelper::InputPosition()) - mouseOffset;
}

Vector2 GridUnitPlaceHolder::DragScreenPosition() const {
    return MainCamera().WorldToScreen(modifiedMousePos()).XY();
}

void GridUnitPlaceHolder::OnPick(GridUnit* unit) {
    if (isSelected || !unit) return;
    ++interactionVersion_;
    auto* combinable = unit->TryGet<CombinableUnit>();
    if (combinable && !combinable->ID().empty()) {
        lastDraggedRecipeItemId = combinable->ID();
        lastDraggedRecipeWorldPosition = unit->Transform().Position();
    }
    CallBeginDragGridUnit(unit);
    selectedUnit = unit;
    isSelected = true;
    isHeldByButton_ = InputHelper::GetInput();
    selectedCombinableUnit = combinable;

    dragCellsGroup->Init(*Ref(unit->CellsGroup()));
    dragCellsGroup->SetTarget(&simulateMouse->Transform(), dragUnit.Get());

    grip_ = ScreenToWorld(unit->GrabScreenPosition()) - unit->GetPosition();
    _mouseOffsetTarget = mouseOffset = grip_;
    _lerpingOffset = false;
    if (InputHelper::GetInput()) ApplyFingerOffsetToTarget();
    startPos = targetPos = lastMousePosition = modifiedMousePos();
    simulateMouse->Transform().SetPosition(startPos);
    dragVelocity = {};
    dragRotationDelta = {};

    SetAttackRangeSigner(unit);
    LiftFromTiles(*unit);
    ShowCopyOf(*unit);
    if (_feedbackOnPick) {
        _feedbackOnPick->Initialize();
        _feedbackOnPick->Play();
    }
    // The links of a lifted dragon go at once.
    if (auto* links = LinkManager::TryGetExisting(); links && unit->UnitType() == GridUnitType::Basement)
        links->UpdateLinks();
}

void GridUnitPlaceHolder::LiftFromTiles(GridUnit& unit) {
    startTiles.clear();
    targetTiles.clear();
    const GridMapManager& board = *Ref(GridMapManager::Instance());
    for (const Vector2Int cell : dragCellsGroup->GetAllValidGridPos()) {
        GridTile* tile = board.GetTileByWorldPos(unit.CellsGroup()->GridPosToWorldPos(cell));
        if (!tile || tile->gridUnit != &unit) continue;
        tile->ResetGridUnit();
        startTiles.emplace_back(tile);
    }
}

void GridUnitPlaceHolder::ShowCopyOf(GridUnit& unit) {
    dragUnit->Object().SetActive(true);
    SetDragUnitSprite(unit);
    CoatCopyAs(unit);
    if (dragUnitSR) dragUnitSR->Transform().SetLocalRotation({});
    ReplaceCombineTip(&unit.Object(), &dragUnit->Object());
    dragUnit->SetPosition(startPos);
    SetDragBodyRendererPosition(unit);
    startRot = targetRot = unit.GetRotation();
    dragCellsGroup->SetRotation(startRot);
}

void GridUnitPlaceHolder::SetAttackRangeSigner(const GridUnit* unit) {
    if (!attackRangeSigner) return;
    SceneObject& ring = attackRangeSigner->Object();
    ring.SetActive(false);
    const GameBlackBoard* records = GameBlackBoard::TryGetExisting();
    const Ref<TowerDataSO> tower = records ? records->GetTowerData(GetGridUnitLinkedID(unit)) : nullptr;
    if (!tower) return;
    ProceduralAttackRangeSigner::Install(&ring);
    ring.SetActive(true);
    attackRangeSigner->SetLocalScale(Vector3::One() * (2 * RangeOf(*unit, *tower)));
}

void GridUnitPlaceHolder::SetDragUnitSprite(const GridUnit& unit) {
    // A guard's own picture is the empty base under it.
    const auto* tower = unit.TryGet<TowerBase>();
    const SpriteRenderer* seen = tower ? tower->BodyVisualRenderer() : unit.SR();
    if (!dragUnitSR || !seen) return;
    dragUnitSR->SetSprite(seen->Sprite());
    UnitDamageMaskUtility::CopyDamageMask(seen->SharedMaterial(), &dragUnitSR->OwnMaterial());
}

void GridUnitPlaceHolder::CoatCopyAs(const GridUnit& unit) {
    const auto* item = unit.TryGet<FieldItem>();
    const auto* stored = unit.TryGet<StorageBoxItem>();
    const GameplayCoatingService* coatings = item ? item->Coatings() : nullptr;
    const std::string coating = stored     ? stored->CoatingID()
                                : coatings ? coatings->GetExistingCoatingID(&unit.Object())
                                           : std::string();
    if (dragUnitSR && !coating.empty()) copyCoating_.emplace(dragUnitSR->Object(), coating);
}

void GridUnitPlaceHolder::SetDragBodyRendererPosition(const GridUnit& unit) {
    if (dragBodyRenderer)
        dragBodyRenderer->SetLocalPosition(unit.bodyRenderer ? unit.bodyRenderer->LocalPosition()
                                                             : Vector3());
}

void GridUnitPlaceHolder::ReplaceCombineTip(SceneObject* from, SceneObject* to) {
    auto* source = from ? from->TryGet<CombinableUnit>() : nullptr;
    auto* target = to ? to->TryGet<CombinableUnit>() : nullptr;
    if (!source || !target) return;
    target->SetID(source->ID());
    if (auto* combinations = CombinationManager::TryGetExisting())
        combinations->ReplaceHoverTarget(source, target);
}

// Whoever changes to another window in the middle of a drag has decided nothing, nor has who opens one of the
// game's own and lets go there: the unit would stick to the mouse afterwards. What follows the mouse without
// a held button stays in the hand, also while the player opens a window and clicks there.
bool GridUnitPlaceHolder::WasDragGivenUp() const {
    const bool wasLetGoInWindow =
        isHeldByButton_ && InputHelper::GetInputUp() && GameplayInputGate::IsActionLocked();
    return (InputHelper::WasInputTaken() || wasLetGoInWindow) && !selectedUnit->isClickFollowMode;
}

void GridUnitPlaceHolder::OnUpdate() {
    if (!isSelected || IsProductOnItsWay()) return;
    // With its unit gone no release would ever come, and the full hand would refuse every other pick.
    if (!selectedUnit) return ResetDragState();
    if ((IsFingerGone() || WasDragGivenUp()) && selectedUnit->CanMoveInCurrentPhase()) {
        const Ref<GridUnit> unit = selectedUnit;
        ResetSelectState();
        // The hand is empty by now, so this drops nothing and only ends the unit's own drag.
        if (unit) unit->Place();
        HandlePlaceFailed();
        if (unit && unit->TryGet<StorageBoxItem>())
            StorageBoxController::Instance()->SetStorageBoxOnSpawnPoint(unit.Get());
        return;
    }
    if (InputHelper::GetInputDown() && !selectedUnit->isClickFollowMode) RecalculateMouseOffset();
    TurnOnSecondFinger();
    EaseMouseOffset();
    simulateMouse->Transform().SetPosition(modifiedMousePos());
    UpdateDragVelocity();
    // Turned first, so that the tiles shown are those that a release in this frame would take.
    UpdateDragUnitRot();
    UpdateDragUnitPos();
    SetDragUnitPosDamp();
    SetDragUnitRotDamp();
    UpdateSpriteRotation();
    if (copyCoating_) copyCoating_->Tick(Clock().Delta());
    UpdateDragUnitState();
    CheckQuickSell();
}

// A finger takes over what the mouse has been carrying, and brings it to where it comes down: a copy that
// kept its distance would be dropped or sold elsewhere. The mouse's own press must not shift a copy that is
// still catching up.
void GridUnitPlaceHolder::RecalculateMouseOffset() {
    if (InputHelper::IsTouchInUse()) _mouseOffsetTarget = mouseOffset = {};
    lastMousePosition = modifiedMousePos();
    dragVelocity = {};
}

void GridUnitPlaceHolder::ApplyFingerOffsetToTarget() {
    if (Input::Shared().Touches().empty()) return;
    const float reported = World().Module<Screen>().DotsPerInch();
    const float pixels =
        (reported > 0 ? reported : kFallbackDotsPerInch) * dragFingerOffsetCm / kCentimetresPerInch;
    const Vector3 finger = InputHelper::InputPosition();
    _mouseOffsetTarget.y -= ScreenToWorld(finger + Vector3(0, pixels)).y - ScreenToWorld(finger).y;
    _lerpingOffset = true;
}

void GridUnitPlaceHolder::EaseMouseOffset() {
    if (!_lerpingOffset) return;
    mouseOffset = LerpUnclamped(mouseOffset, _mouseOffsetTarget, Clamp01(dragPosSpeed * Clock().Delta()));
    if ((mouseOffset - _mouseOffsetTarget).SquaredLength() >= kOffsetArrived) return;
    mouseOffset = _mouseOffsetTarget;
    _lerpingOffset = false;
}

void GridUnitPlaceHolder::TurnOnSecondFinger() {
    const std::span<const Touch> touches = Input::Shared().Touches();
    if (touches.size() < 2) return;
    // A finger on a control is that control's: the turning button would else turn it twice.
    for (const Touch& touch : touches)
        if (touch.phase == TouchPhase::Began && touch.id != InputHelper::ActiveFingerId() &&
            !InputHelper::IsPointerOverInteractableUI(touch.position))
            return RotateDragUnit(true);
}

void GridUnitPlaceHolder::UpdateDragVelocity() {
    const Vector2 now = modifiedMousePos();
    if (Clock().Delta() > 0) dragVelocity = (now - lastMousePosition) / Clock().Delta();
    lastMousePosition = now;
}

void GridUnitPlaceHolder::UpdateDragUnitPos() {
    const GridUnit* coated = CheckIsCoating(selectedUnit.Get()) ? FindCoatingTargetFromDrag() : nullptr;
    const bool isForHerGun = coated && SurvivorWeaponSlot::IsHeld(&coated->Object());
    if (IsAimedAtPrincess() || isForHerGun || CheckCanStore()) {
        // She or the box takes it, whatever the tiles under it would do.
        ClearTargets();
        targetPos = modifiedMousePos();
    } else if (CheckAllCellsCanPlace() || TrySlideOntoPartner()) {
        targetPos = GetSnappedCenter();
        MarkPlaceOfProduct();
    } else {
        targetTiles.clear();
        targetPos = modifiedMousePos();
    }
}

void GridUnitPlaceHolder::SetDragUnitPosDamp() {
    const float share = Clamp01(dragPosSpeed * Clock().Delta());
    dragUnit->SetPosition(LerpUnclamped(dragUnit->Position(), Vector3(targetPos), share));
}

void GridUnitPlaceHolder::UpdateDragUnitRot() {
    if (WentDown(EKeyBoardType::RotateItemClockwise))
        RotateDragUnit(true);
    else if (WentDown(EKeyBoardType::RotateItemCounterClockwise))
        RotateDragUnit(false);
}

void GridUnitPlaceHolder::SetDragUnitRotDamp() {
    const float share = Clamp01(dragRotSpeed * Clock().Delta());
    dragUnit->SetRotation(SlerpUnclamped(dragUnit->Rotation(), Quaternion::FromEuler(targetRot), share));
}

void GridUnitPlaceHolder::RotateClockwise() {
    if (isSelected && selectedUnit) RotateDragUnit(true);
}

void GridUnitPlaceHolder::RotateDragUnit(bool clockwise) {
    if (IsDraggedRotationLockedUnit()) return;
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    targetRot.z += clockwise ? -90.0f : 90.0f;
    if (clockwise)
        dragCellsGroup->Rotate90Clockwise();
    else
        dragCellsGroup->Rotate90CounterClockwise();
    EventsManager::CallEvent<EventType::T0_OnTowerDragRotate>();
}

void GridUnitPlaceHolder::UpdateSpriteRotation() {
    if (IsDraggedRotationLockedUnit()) {
        dragRotationDelta = {};
        if (dragUnitSR) dragUnitSR->Transform().SetLocalRotation({});
        return;
    }
    const float tilt =
        Clamp((dragVelocity.y - dragVelocity.x) * movementRotationAmount * 0.5f, -maxTiltAngle, maxTiltAngle);
    dragRotationDelta =
        LerpUnclamped(dragRotationDelta, {0, 0, tilt}, Clamp01(cardTiltSpeed * Clock().Delta()));
    if (!dragUnitSR || !dragUnitSR->Object().IsActive()) return;
    if (_feedbackOnCombination && _feedbackOnCombination->IsPlaying()) return;
    dragUnitSR->Transform().SetLocalAngle(Repeat(dragRotationDelta.z, 360));
}

void GridUnitPlaceHolder::UpdateDragUnitState() {
    const ShopController* shop = ShopController::TryGetExisting();
    ShopSellSlot* slot = shop ? shop->SellSlot() : nullptr;
    if (!slot) return;
    if (CheckCanSell()) {
        const auto showsCoins = [&] { return slot->coinPanel && slot->coinPanel->IsActive(); };
        const bool showedCoins = showsCoins();
        slot->SetSellTip(selectedUnit.Get());
        if (!showedCoins && showsCoins())
            Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
    } else if (!CheckCanCombine()) {
        slot->SetInteractable(false);
    }
}

void GridUnitPlaceHolder::CheckQuickSell() {
    if (!WentDown(EKeyBoardType::Sell) || !selectedUnit || selectedUnit->UnitType() == GridUnitType::Basement)
        return;
    if (!selectedUnit->TryGet<ISalable>() || Clock().TimeScale() < kLeastTimeScaleToSell) return;
    ResetSelectState();
    HandleSell();
}

// The held unit, the tile lists and the copy's footprint stay: the outcome that follows needs them.
void GridUnitPlaceHolder::ResetSelectState() {
    ++interactionVersion_;
    CallEndDragGridUnit(selectedUnit.Get());
    isSelected = false;
    dragUnit->Object().SetActive(false);
    if (copyCoating_) copyCoating_->Remove();
    copyCoating_.reset();
    if (selectedUnit) ReplaceCombineTip(&dragUnit->Object(), &selectedUnit->Object());
    if (dragUnitSR) dragUnitSR->Transform().SetLocalRotation({});
    if (_feedbackOnCombination) _feedbackOnCombination->Stop();
    if (dragBodyHolder) {
        dragBodyHolder->SetLocalPosition({});
        dragBodyHolder->SetLocalScale(Vector3::One());
        dragBodyHolder->SetLocalRotation({});
    }
    if (auto* combinations = CombinationManager::TryGetExisting()) combinations->ClearCombinationWhenHover();
}

void GridUnitPlaceHolder::ResetDragState() {
    if (isSelected) ResetSelectState();
    ClearTargets();
    startTiles.clear();
    ForgetHeldUnit();
    dragCellsGroup->Reset();
}

int GridUnitPlaceHolder::GetSignedRotateSteps() const {
    return RoundToInt((targetRot.z - startRot.z) / 90) % 4;
}

void GridUnitPlaceHolder::ApplyRotationToUnit(GridUnit* unit, int steps) {
    if (!unit) return;
    unit->CellsGroup()->Rotate90Clockwise(-steps);
    unit->CellsGroup()->Rotate90CounterClockwise(steps);
}

int GridUnitPlaceHolder::ConvertToClockwiseTimes(int steps) {
    return (4 - steps % 4) % 4;
}

PlaceContext GridUnitPlaceHolder::GetPlaceContext(GridUnit* unit, int rotateTimes, bool isSuccess,
                                                  PlaceResult result) {
    return {.isSuccess = isSuccess, .rotateTimes = rotateTimes, .unit = unit, .result = result};
}

}  // namespace game
