// How a grid unit answers the pointer: presses become picks, releases become drops.
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/window/screen.h"
#include "field/entities/base_register.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/link_manager.h"
#include "player/aim_by_click.h"
#include "player/weapon_base.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "skills/mechanical_seed_runtime.h"

namespace game {
namespace {

// Seconds of game time after a drop in which a click doesn't pick the unit again.
constexpr double kRepickGuard = 0.2;
constexpr float kLeastMove = 0.01f;
constexpr Color kPickedTint{0.5f, 0.5f, 0.5f, 1};

// Unscaled time.
double _globalSuppressClickPickUntilTime = -1;

// The click that has put down a unit which a drop had pushed into the hand. Until then, in unscaled time, a
// press in the same place is its second half.
struct PutDownClick {
    double untilTime = -1;
    Vector3 place;
} putDownClick;

REGISTER_HOOK(ProcessStage::Reset, "GridUnitPick", [] {
    _globalSuppressClickPickUntilTime = -1;
    putDownClick = {};
});

bool IsDoubleClick(const FrameClock& clock) {
    constexpr float kSamePlacePixels = 10;
    return clock.UnscaledTime() - static_cast<double>(InputHelper::HeldSeconds()) < putDownClick.untilTime &&
           Distance(InputHelper::InputPosition(), putDownClick.place) < kSamePlacePixels;
}

bool IsSuppressed(const FrameClock& clock) {
    return clock.UnscaledTime() < _globalSuppressClickPickUntilTime;
}

bool IsLevelIn(LevelState state) {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level && level->State() == state;
}

bool IsGameplayInputEnabled() {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    return input && input->GameplayInputEnabled();
}

// The dragon and the stones stay where they are, unless a rule frees them.
bool IsRooted(const GridUnit& unit) {
    const LevelManager* level = LevelManager::TryGetExisting();
    if (unit.UnitType() == GridUnitType::Basement)
        return !unit.IsFreelyMovableDragon() && !(level && level->CanBasementBeMoved());
    return unit.UnitType() == GridUnitType::Obstacle && !(level && level->CanObstacleBeMoved());
}

void SayWhyNot(const GridUnit& unit, std::string_view key) {
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowItemActionFailure(unit.Transform().Position(), key);
}

void SayIfTheFightHoldsIt(const GridUnit& unit) {
    if (IsLevelIn(LevelState::Combat) && !unit.CanMoveInCurrentPhase()) SayWhyNot(unit, "ItemMovesInShop");
}

// For a stone, how to get rid of it.
std::string_view WhyItIsHeld(const GridUnit& unit) {
    return unit.UnitType() == GridUnitType::Obstacle ? "ObstacleBreaksInFight" : "ItemFixedCannotMove";
}

// Between the fight and the next shop nothing on the board listens to the pointer. Who wants to tidy up
// already is answered all the same, unless he meant a chest that lies over the unit.
void SayIfItIsTooEarly(const GridUnit& unit, std::string_view key) {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    if (!IsLevelIn(LevelState::Loot) || InputHelper::IsTouchInUse() || !input ||
        !input->IgnoreLevelStateInputEnabled())
        return;
    std::vector<PointerHit> inFront;
    unit.World().Module<PointerEvents>().CollectHits(InputHelper::InputPosition().XY(), inFront);
    if (inFront.empty()) SayWhyNot(unit, key);
}

void PlayClick() {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
}

}  // namespace

bool GridUnit::IsFreelyMovableDragon() const {
    const auto* base = TryGet<BaseRegister>();
    return UnitType() == GridUnitType::Basement && base && base->CanMoveFreely();
}

bool GridUnit::CanMoveInCurrentPhase() const {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level && BaseRegister::CanMoveInPhase(level->State(), IsFreelyMovableDragon());
}

bool GridUnit::CanEnterPickInputState(bool showFixedNotice) const {
    if (MechanicalSeedRuntime::IsMaturing()) return false;
    const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    if (hand && hand->IsHoldingUnit() && hand->SelectedUnit() != this) return false;
    if (UnitType() == GridUnitType::UnlockChunk) return false;
    const bool isHeld = ObstaclePlacementRules::IsMovementBlocked(this) || IsRooted(*this);
    if (isHeld && showFixedNotice) {
        if (CanMoveInCurrentPhase() && IsGameplayInputEnabled()) SayWhyNot(*this, WhyItIsHeld(*this));
        SayIfItIsTooEarly(*this, WhyItIsHeld(*this));
    }
    return !isHeld;
}

void GridUnit::SetGlobalSuppressClickPick() {
    _globalSuppressClickPickUntilTime =
        engine::World::Current().Clock().UnscaledTime() + static_cast<double>(CLICK_PICK_SUPPRESS_DURATION);
}

void GridUnit::ResetMouseState() {
    _pressing = _dragPicked = _longPressHolding = false;
}

Vector3 GridUnit::GrabScreenPosition() const {
    return _pressing && _dragPicked ? _pressStartScreenPos : InputHelper::InputPosition();
}

float GridUnit::PointerTravel() const {
    return Distance(InputHelper::InputPosition(), _pressStartScreenPos);
}

bool GridUnit::IsPressDragged() const {
    const float slop = _touchPress ? InputHelper::TouchSlop(World().Module<Screen>().Size()) : 0;
    return PointerTravel() >= std::max(dragStartDistanceThreshold, slop);
}

void GridUnit::BeginDrag() {
    _dragPicked = true;
    _longPressHolding = false;
    SayIfTheFightHoldsIt(*this);
    Pick();
}

void GridUnit::PickByDrag(Vector3 pressScreenPosition) {
    _pressing = _dragPicked = true;
    _touchPress = InputHelper::IsTouchInUse();
    _pressStartScreenPos = pressScreenPosition;
    Pick();
}

void GridUnit::OnOverlayMouseDown() {
    if (IsSuppressed(Clock()) || !CanEnterPickInputState(true)) return;
    if (!IsGameplayInputEnabled()) return SayIfItIsTooEarly(*this, "ItemMovesInShop");
    ResetMouseState();
    _pressing = true;
    _touchPress = InputHelper::IsTouchInUse();
    _pressStartScreenPos = InputHelper::InputPosition();
}

void GridUnit::OnOverlayMouseOver() {
    // A press whose release never arrived ends here, or mere hovering would pick the unit.
    const bool isButtonIdle = !InputHelper::GetInput() && !InputHelper::GetInputUp();
    if (IsSuppressed(Clock()) || isButtonIdle) return ResetMouseState();
    if (!_pressing || _dragPicked || isPicked) return;

    if (IsPressDragged())
        BeginDrag();
    else if (InputHelper::HeldSeconds() >= longPressDuration)
        _longPressHolding = true;
}

void GridUnit::OnOverlayMouseUp() {
    if (IsSuppressed(Clock())) return ResetMouseState();
    if (!CanEnterPickInputState(false) || !IsGameplayInputEnabled()) return;
    // At few frames a second, press and release may be all that is seen of a quick drag.
    if (_pressing && !_dragPicked && !isPicked && IsPressDragged()) BeginDrag();
    const bool wasPressing = std::exchange(_pressing, false);
    const bool wasLongPress = std::exchange(_longPressHolding, false);
    if (!wasPressing || isClickFollowMode) return;
    if (std::exchange(_dragPicked, false)) return Place();

    const bool isClick = !wasLongPress && PointerTravel() < dragStartDistanceThreshold &&
                         InputHelper::HeldSeconds() <= clickMaxDuration && !IsDoubleClick(Clock());
    if (isClick && SupportsClickToFollow() && !_touchPress && Clock().Time() - _lastPlaceTime >= kRepickGuard)
        ClickPick();
}

void GridUnit::OnUpdate() {
    if (!isPicked) _windowTookPointer = false;
    if (!isPicked || !IsReleaseMeantForDrop()) return;
    if (isClickFollowMode) {
        // The release that picked the unit doesn't drop it.
        if (Clock().Frame() <= _clickPickEnterFrame) return;
        SetGlobalSuppressClickPick();
    } else if (!_dragPicked) {
        // A drop had pushed it into the hand, where it hangs without a button. The first click may have
        // pushed this one out in its turn.
        if (IsDoubleClick(Clock())) return;
        putDownClick = {Clock().UnscaledTime() + static_cast<double>(CLICK_PICK_SUPPRESS_DURATION),
                        InputHelper::InputPosition()};
    }
    Place();
}

// The board, the tray and the counter lie under the windows: a click there must not drop or sell what is in
// the hand, nor must the click that closes one.
bool GridUnit::IsReleaseMeantForDrop() {
    if (GameplayInputGate::IsActionLocked()) {
        _windowTookPointer |= InputHelper::GetInputDown() || InputHelper::GetInputUp();
        return false;
    }
    if (InputHelper::GetInputDown()) _windowTookPointer = false;
    return InputHelper::GetInputUp() && !InputHelper::WasInputTaken() && !_windowTookPointer;
}

void GridUnit::Pick() {
    if (!CanBePicked() || !CanMoveInCurrentPhase()) return;
    PlayClick();
    BeginPickInteraction(false);
}

void GridUnit::ClickPick() {
    if (!CanBePicked() || IsSuppressed(Clock())) return;
    PlayClick();
    SayIfTheFightHoldsIt(*this);
    if (CanMoveInCurrentPhase()) BeginPickInteraction(true);
}

void GridUnit::ForcePickForDebug() {
    if (isPicked) return;
    PlayClick();
    BeginPickInteraction(false);
}

void GridUnit::BeginPickInteraction(bool clickFollowMode) {
    _pickUpPosition = GetPosition();
    OnPicked.Raise(this);
    isClickFollowMode = clickFollowMode;
    isPicked = true;
    if (clickFollowMode) _clickPickEnterFrame = Clock().Frame();
    // In a fight the dragon is where it stood until it is dropped, and enemies strike it there: otherwise it
    // would be safe in the hand for as long as the player likes.
    if (!IsLevelIn(LevelState::Combat)) SetCollsEnable(false);
    if (renderer_) renderer_->SetColor(kPickedTint);
    if (auto* hand = GridUnitPlaceHolder::Instance()) hand->OnPick(this);
    if (auto* links = LinkManager::TryGetExisting()) links->HideUnitOutline(this);
}

void GridUnit::Place() {
    if (!isPicked || !CanMoveInCurrentPhase() || UnitType() == GridUnitType::UnlockChunk) return;
    PlayClick();
    RestorePickedPresentation();
    if (auto* hand = GridUnitPlaceHolder::Instance()) hand->OnPlace(this);
    if (!CheckIfActuallyMoved()) return;

    if (UnitType() == GridUnitType::Obstacle) {
        GameLog::LogInfo("[GridUnit] 障碍物 " + Name() + " 已移动，触发 OnObstacleMoved 事件");
        OnObstacleMoved.Raise(this);
    }
    if (AffectsEnemyNavigation(this) && !IsFreelyMovableDragon()) {
        GameLog::LogInfo("[GridUnit] Jack 目标 " + Name() + " 已移动，触发 OnJackMovableUnitMoved 事件");
        OnJackMovableUnitMoved.Raise(this);
    }
}

void GridUnit::RestorePickedPresentation() {
    isPicked = isClickFollowMode = false;
    _lastPlaceTime = Clock().Time();
    SetCollsEnable(true);
    if (renderer_) {
        renderer_->SetColor(Color::White());
        renderer_->SetEnabled(true);
    }
    if (!cellsGroup_) return;
    cellsGroup_->Object().SetActive(true);
    if (UnitType() == GridUnitType::Obstacle) cellsGroup_->SetCellVisualsHidden(true);
}

bool GridUnit::CheckIfActuallyMoved() const {
    const Vector2 now = GetPosition();
    const float distance = Distance(now, _pickUpPosition);
    const bool hasMoved = distance > kLeastMove;
    const auto text = [](Vector2 at) { return Format("({0:F2}, {1:F2})", at.x, at.y); };
    GameLog::LogFormat("[GridUnit] 检查移动: 拾取位置={0}, 当前位置={1}, 距离={2}, 已移动={3}",
                       text(_pickUpPosition), text(now), distance, hasMoved);
    return hasMoved;
}

void GridUnit::OnPickPhaseChanged(LevelState phase) {
    if (!isPicked || !IsFreelyMovableDragon() || phase == LevelState::Shop || phase == LevelState::Combat)
        return;
    RestorePickedPresentation();
    ResetMouseState();
    if (auto* hand = GridUnitPlaceHolder::TryGetExisting()) hand->CancelDragonPick(this);
}

bool GridUnit::ShowsLinksWhenHovered() const {
    return IsLevelIn(LevelState::Shop) && !AffectsEnemyNavigation(this) &&
           UnitType() != GridUnitType::UnlockChunk;
}

void GridUnit::OnOverlayMouseEnter() {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    if (!input) return;
    if (UnitType() == GridUnitType::Obstacle && IsLevelIn(LevelState::Combat) &&
        input->IgnoreLevelStateInputEnabled()) {
        if (auto* cursor = CursorManager::TryGetExisting()) cursor->SetCursorCrosshair();
        settingCrossCusor = true;
    }
    if (!input->GameplayInputEnabled() || !ShowsLinksWhenHovered()) return;
    if (auto* links = LinkManager::TryGetExisting()) links->ShowUnitOutline(this);
    if (auto* hand = GridUnitPlaceHolder::TryGetExisting()) hand->SetHoveredEnhanceUnit(this);
}

void GridUnit::OnOverlayMouseExit() {
    // Only a crosshair of its own is taken back: the hand of a drag and the shovel pass over obstacles too.
    if (std::exchange(settingCrossCusor, false))
        if (auto* cursor = CursorManager::TryGetExisting()) cursor->SetCursorNormal();
    // Also when the fight has begun since the pointer came.
    if (AffectsEnemyNavigation(this) || UnitType() == GridUnitType::UnlockChunk) return;
    if (auto* links = LinkManager::TryGetExisting()) links->HideUnitOutline(this);
    if (auto* hand = GridUnitPlaceHolder::TryGetExisting()) hand->ClearHoveredEnhanceUnit(this);
}

void GridUnit::OnOverlayMouseClick() {
    if (isPicked || UnitType() != GridUnitType::Obstacle || !IsLevelIn(LevelState::Combat)) return;
    if (DetectTargetCompBase::IsGhosted(&Object())) return;
    GameLog::LogInfo("设置锁定目标");
    if (SurvivorWeaponSlot::IsSurvivorMode()) {
        if (auto* slot = SurvivorWeaponSlot::Current()) slot->SetTarget(&Object());
    } else if (auto* weapon = World().FindFirst<WeaponBase>()) {
        AimByClick(*weapon, Object());
    }
}

}  // namespace game
