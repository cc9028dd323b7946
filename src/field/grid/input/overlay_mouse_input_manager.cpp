#include "field/grid/input/overlay_mouse_input_manager.h"

#include "economy/shop_grid_unit.h"
#include "economy/shop_slot.h"
#include "economy/storage_box_grid_unit.h"
#include "engine/bodies/collider.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/window/screen.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/presentation/enemy_view_controller.h"
#include "field/entities/obstacle_base.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/grid/input/overlay_input_blocker.h"
#include "field/obstacles/unlock_chunk_unit.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "player/aim_by_click.h"
#include "player/weapon_base.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_held_weapon_view.h"
#include "run/modes/survivor_weapon_slot.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"
#include "ui/tooltips/tooltip_trigger.h"

#include <algorithm>
#include <limits>

namespace game {

REGISTER_TYPE(OverlayMouseInputManager)
    .Field("overlayCamera", &OverlayMouseInputManager::overlayCamera)
    .Field("overlayLayerMask", &OverlayMouseInputManager::overlayLayerMask)
    .Field("clickMaxDuration", &OverlayMouseInputManager::clickMaxDuration)
    .Field("clickMaxDistance", &OverlayMouseInputManager::clickMaxDistance)
    .Field("shopTouchPadding", &OverlayMouseInputManager::shopTouchPadding)
    .Field("enableDebugLog", &OverlayMouseInputManager::enableDebugLog);
MAY_STAY_EMPTY(OverlayMouseInputManager, "overlayCamera");

namespace {

using Listener = IOverlayMouseInputListener;

// The shorter side of the screen for which the finger's reach is given.
constexpr float kReferenceScreenSide = 720;
// An enemy this near to the pointer counts as under it: pixels, but at least the world radius.
constexpr float kEnemyReachPixels = 12, kLeastEnemyReach = 0.25f;
constexpr float kPointRadius = 0.01f;
// Pixels.
constexpr float kHandTrembles = 3;
// Far from every place on the screen.
constexpr Vector3 kNowhere{-1e6f, -1e6f, 0};
// No enemy is drawn farther than this from the circle that is hit.
constexpr float kLargestEnemy = 1.5f;

std::optional<LevelState> CurrentLevelState() {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level ? std::optional(level->State()) : std::nullopt;
}

template <class T>
T* Above(const Collider* collider) {
    return collider ? collider->Object().TryGetAbove<T>() : nullptr;
}

bool HasTouches() {
    return !Input::Shared().Touches().empty();
}

bool IsPointerOverInterface() {
    return World::Current().Module<PointerEvents>().IsOverInterface(
        GameplayInputGate::PointerScreenPosition().XY());
}

// The board reaches under the buttons of the HUD, and how far depends on the camera and the screen's shape. A
// click on one of them must not open the chunk or lock the obstacle beneath it. In the same way a survivor's
// gun may be behind the storage box. Offers and stored items lie in the interface themselves.
bool IsCoveredByInterface(const Collider* collider) {
    const bool isInField =
        Above<GridUnit>(collider) && !Above<ShopGridUnit>(collider) && !Above<StorageBoxGridUnit>(collider);
    const Vector2 pointer = GameplayInputGate::PointerScreenPosition().XY();
    return isInField && (InputHelper::IsPointerOverInteractableUI(pointer) ||
                         GridUnitPlaceHolder::IsOverStorageBox(pointer));
}

bool IsListenerAlive(const Ref<Listener>& listener) {
    return static_cast<bool>(listener);
}

std::string GetObjectName(const SceneObject* object) {
    return object ? object->Name() : "null";
}

std::string GetListenerObjectName(const Ref<Listener>& listener) {
    return GetObjectName(listener ? listener->GetSceneObject() : nullptr);
}

}  // namespace

void OverlayMouseInputManager::OnCreate() {
    Singleton::OnCreate();
    if (!overlayCamera) overlayCamera = FindOverlayCamera();
    if (!overlayCamera) GameLog::LogError("OverlayMouseInputManager: 未找到Overlay相机！");
}

void OverlayMouseInputManager::OnEnable() {
    TransitionManager::OnBeforeTransAfterFade.Add(this, [this](std::int32_t) { ForgetScene(); });
    TransitionManager::OnAfterTransAfterFade.Add(this, &OverlayMouseInputManager::FindCameraOfScene);
}

void OverlayMouseInputManager::OnDisable() {
    ForgetScene();
    TransitionManager::OnBeforeTransAfterFade.RemoveAll(this);
    TransitionManager::OnAfterTransAfterFade.RemoveAll(this);
}

void OverlayMouseInputManager::ForgetScene() {
    ClearEnemyHover();
    _enemyLockWeapon = nullptr;
    ResetHoverStateForGateLock();
    ResetPressedStateForGateLock();
}

void OverlayMouseInputManager::FindCameraOfScene(std::int32_t sceneIndex) {
    const TransitionManager* transitions = TransitionManager::TryGetExisting();
    if (transitions && sceneIndex == transitions->gameplayIndex) overlayCamera = FindOverlayCamera();
}

Camera* OverlayMouseInputManager::FindOverlayCamera() const {
    for (Camera* camera : World().FindAll<Camera>(true)) {
        if (camera->kind != CameraKind::Overlay) continue;
        if (enableDebugLog) GameLog::LogInfo("找到Overlay相机: " + camera->Name());
        return camera;
    }
    return nullptr;
}

void OverlayMouseInputManager::SetOverlayCamera(Camera* camera) {
    overlayCamera = camera;
    if (enableDebugLog)
        GameLog::LogInfo("设置Overlay相机: " + GetObjectName(camera ? &camera->Object() : nullptr));
}

void OverlayMouseInputManager::SetLayerMask(LayerMask mask) {
    overlayLayerMask = mask;
    if (enableDebugLog) GameLog::LogFormat("设置检测层级: {0}", static_cast<std::int32_t>(mask.bits));
}

Collider* OverlayMouseInputManager::CurrentHoveredCollider() const {
    return _currentHoveredCollider.Get();
}

float OverlayMouseInputManager::PointerClickDistance() const {
    if (!MobileTooltipInteraction::Enabled()) return clickMaxDistance;
    return std::max(clickMaxDistance, InputHelper::TouchSlop(World().Module<Screen>().Size()));
}

bool OverlayMouseInputManager::IsClick() const {
    const float longest =
        MobileTooltipInteraction::Enabled() ? std::numeric_limits<float>::max() : clickMaxDuration;
    // Not when the frame of the press began: of a long frame the button was held for a part only.
    const double pressTime = Clock().UnscaledTime() - static_cast<double>(InputHelper::HeldSeconds());
    return _isMouseDown && !_isDragging &&
           GameplayInputGate::IsPrimaryPointerClick(static_cast<float>(pressTime), _mouseDownPosition,
                                                    longest, PointerClickDistance());
}

bool OverlayMouseInputManager::HasOverlayInputBlockerInHierarchy(const Collider* collider) {
    return Above<OverlayInputBlocker>(collider) != nullptr;
}

bool OverlayMouseInputManager::HasOverlayListenerInHierarchy(const Collider* collider) {
    return Above<Listener>(collider) != nullptr;
}

void OverlayMouseInputManager::CollectOverlayListenersInHierarchy(const Collider* collider,
                                                                  Listeners& listeners) {
    listeners.clear();
    if (!collider) return;
    for (Listener* listener : collider->Object().GetAllAbove<Listener>()) {
        const auto* unit = dynamic_cast<const GridUnit*>(listener);
        if (!unit || !SurvivorWeaponSlot::IsHeld(&unit->Object())) listeners.emplace_back(listener);
    }
}

bool OverlayMouseInputManager::IsAvailableShopTouchCollider(const Collider* collider) {
    const auto* offer = Above<ShopGridUnit>(collider);
    if (!offer || !collider->IsActiveAndEnabled()) return false;
    const auto* slot = offer->Object().TryGetAbove<ShopSlot>();
    return slot && slot->IsActiveAndEnabled() && slot->GridUnit() == offer && slot->ShopItem();
}

void OverlayMouseInputManager::OnUpdate() {
    if (!overlayCamera) return;
    if (!GameplayInputGate::CanHandleGameplayPointerAction()) ResetPressedStateForGateLock();
    NoteRest();
    if (GameplayInputGate::CanHandleGameplayHover()) {
        UpdateHover();
    } else {
        ClearEnemyHover();
        ResetHoverStateForGateLock();
    }
    HandleMouseDown();
    HandleMouseUp();
}

void OverlayMouseInputManager::NoteRest() {
    const Vector3 pointer = GameplayInputGate::PointerScreenPosition();
    const auto isAwayFrom = [&](const std::optional<Vector3>& place) {
        return place && Distance(pointer, *place) > kHandTrembles;
    };
    if (GameplayInputGate::CanHandleGameplayHover()) {
        _placeBeforeWindow.reset();
        if (isAwayFrom(_restingPlace)) _restingPlace.reset();
    } else {
        // One that still rests from the window before hasn't pointed at anything here either.
        if (!_placeBeforeWindow) _placeBeforeWindow = _restingPlace ? kNowhere : pointer;
        _restingPlace = isAwayFrom(_placeBeforeWindow) ? std::optional(pointer) : std::nullopt;
    }
}

void OverlayMouseInputManager::ResetPressedStateForGateLock() {
    _pressedCollider = _pressedShopCollider = nullptr;
    _pressedEnemy = nullptr;
    _currentPressedListeners.clear();
    _isMouseDown = _isDragging = false;
}

void OverlayMouseInputManager::ResetHoverStateForGateLock() {
    _inspectedCollider = nullptr;
    _inspectedTooltip = nullptr;
    HandleHoverStateChange(nullptr);
}

void OverlayMouseInputManager::UpdateHover() {
    const Vector2 point =
        overlayCamera->ScreenRay(GameplayInputGate::PointerScreenPosition().XY()).origin.XY();
    Collider* candidate = HelpFingerOntoOffer(ChooseCollider(point), point);
    if (IsCoveredByInterface(candidate)) candidate = nullptr;
    RefreshEnemyHover(candidate);
    // A lifted finger hovers nothing, but for the unit whose tooltip it has pinned.
    if (MobileTooltipInteraction::Enabled() && !InputHelper::GetInput()) {
        ClearEnemyHover();
        return HandleHoverStateChange(GetInspectedCollider());
    }
    HandleHoverStateChange(_hoveredEnemy ? nullptr : candidate);
    HandleHoverEvents();
    if (auto* cursor = CursorManager::TryGetExisting(); cursor && _hoveredEnemy) cursor->SetCursorCrosshair();
}

Collider* OverlayMouseInputManager::ChooseCollider(Vector2 point) {
    World().Module<Bodies>().RayCast(point, {}, std::numeric_limits<float>::max(), _raycastBuffer,
                                     overlayLayerMask, RaycastBufferSize);
    const auto first = [&](auto fits) -> Collider* {
        const auto hit = std::ranges::find_if(_raycastBuffer, fits, &RayHit::collider);
        return hit == _raycastBuffer.end() ? nullptr : hit->collider;
    };
    Collider* candidate = first(HasOverlayInputBlockerInHierarchy);
    if (!candidate) candidate = first(HasOverlayListenerInHierarchy);
    if (CurrentLevelState() == LevelState::OpenChunk) {
        const auto isOffered = [](const Collider* collider) {
            const auto* chunk = Above<UnlockChunkUnit>(collider);
            return chunk && chunk->IsInteractable();
        };
        if (Collider* chunk = first(isOffered)) candidate = chunk;
    }
    if (Above<UnlockChunkUnit>(candidate))
        if (Collider* stored = first(Above<StorageBoxGridUnit>)) candidate = stored;
    // A survivor's gun turns to what she aims at, and so lies over the very obstacles that one wants to
    // click.
    if (CurrentLevelState() == LevelState::Combat && Above<SurvivorHeldWeaponView>(candidate))
        if (Collider* obstacle = first(Above<ObstacleBase>)) candidate = obstacle;
    return candidate || _raycastBuffer.empty() ? candidate : _raycastBuffer.front().collider;
}

Collider* OverlayMouseInputManager::HelpFingerOntoOffer(Collider* candidate, Vector2 point) {
    const GridUnitPlaceHolder* hand = GridUnitPlaceHolder::TryGetExisting();
    if (!HasTouches() || CurrentLevelState() != LevelState::Shop || GameplayInputGate::IsActionLocked() ||
        (hand && hand->HasSelectedUnit()))
        return candidate;
    if (_isMouseDown) {
        // A finger that slides off a small offer keeps it.
        const bool keeps =
            InputHelper::GetInput() && IsAvailableShopTouchCollider(_pressedShopCollider.Get());
        return keeps ? _pressedShopCollider.Get() : candidate;
    }
    if (HasOverlayListenerInHierarchy(candidate)) return candidate;
    Collider* nearby = FindNearbyShopTouchCollider(GameplayInputGate::PointerScreenPosition().XY(), point);
    return nearby ? nearby : candidate;
}

Collider* OverlayMouseInputManager::FindNearbyShopTouchCollider(Vector2 screenPosition, Vector2 point) {
    const float pixelHeight = overlayCamera->PixelRect().height;
    if (!overlayCamera->isOrthographic || pixelHeight <= 0 || shopTouchPadding <= 0) return nullptr;
    const Vector2 screen = World().Module<Screen>().Size();
    const float pixels = shopTouchPadding * std::min(screen.x, screen.y) / kReferenceScreenSide;
    const float reach = pixels * 2 * overlayCamera->halfHeight / pixelHeight;
    World().Module<Bodies>().OverlapCircle(point, reach, _shopTouchHits, overlayLayerMask);

    Collider* best = nullptr;
    float bestDistance = pixels * pixels;
    for (Collider* collider : _shopTouchHits) {
        if (!IsAvailableShopTouchCollider(collider) || HasOverlayInputBlockerInHierarchy(collider)) continue;
        const Vector3 nearest =
            overlayCamera->WorldToScreen({collider->ClosestPoint(point), collider->Transform().Position().z});
        const float distance = (nearest.XY() - screenPosition).SquaredLength();
        if (nearest.z < 0 || distance > bestDistance) continue;
        best = collider;
        bestDistance = distance;
    }
    return best;
}

Collider* OverlayMouseInputManager::GetInspectedCollider() {
    if (_inspectedCollider && _inspectedCollider->IsActiveAndEnabled() && _inspectedTooltip &&
        _inspectedTooltip->IsActiveAndEnabled() && _inspectedTooltip->IsTooltipActive() &&
        MobileTooltipInteraction::IsPinned(_inspectedTooltip.Get()))
        return _inspectedCollider.Get();
    _inspectedCollider = nullptr;
    _inspectedTooltip = nullptr;
    return nullptr;
}

void OverlayMouseInputManager::HandleHoverStateChange(Collider* target) {
    if (target && _currentHoveredCollider == target) return;
    const Ref<Collider> next = target;
    SendWhileHovered(_currentHoveredListeners, &Listener::OnOverlayMouseExit, "鼠标移出: ");
    _currentHoveredCollider = next;
    CollectOverlayListenersInHierarchy(next.Get(), _currentHoveredListeners);
    SendWhileHovered(_currentHoveredListeners, &Listener::OnOverlayMouseEnter, "鼠标移入: ");
}

void OverlayMouseInputManager::HandleHoverEvents() {
    // A pressed unit keeps hearing of the pointer after it has left: a finger must travel before it picks,
    // and a quick mouse is off the unit by the next frame.
    for (std::size_t i = 0; InputHelper::GetInput() && i < _currentPressedListeners.size(); ++i) {
        const Ref<Listener> pressed = _currentPressedListeners[i];
        if (pressed.As<GridUnit>() &&
            std::ranges::find(_currentHoveredListeners, pressed) == _currentHoveredListeners.end())
            Send(pressed, &Listener::OnOverlayMouseOver, {});
    }
    SendWhileHovered(_currentHoveredListeners, &Listener::OnOverlayMouseOver, {});
}

// By index, since a listener may end the hover and with it empty the list.
void OverlayMouseInputManager::SendWhileHovered(const Listeners& listeners, Notice notice,
                                                std::string_view what) {
    for (std::size_t i = 0; i < listeners.size() && _currentHoveredCollider; ++i)
        Send(Ref(listeners[i]), notice, what);
}

// `what` begins the line in the debug log; an empty one leaves it out.
void OverlayMouseInputManager::Send(const Ref<Listener>& listener, Notice notice,
                                    std::string_view what) const {
    if (!IsListenerAlive(listener)) return;
    const bool logs = enableDebugLog && !what.empty();
    if (logs) GameLog::LogInfo(std::string(what) + GetListenerObjectName(listener));
    try {
        (*listener.*notice)();
    } catch (const Error& failure) {
        if (IsListenerAlive(listener) || !failure.Is(ErrorKind::NullReference)) throw;
        if (logs) GameLog::LogInfo(std::string(what) + "对象已被销毁");
    }
}

void OverlayMouseInputManager::HandleMouseDown() {
    if (GameplayInputGate::PrimaryPointerDownThisFrame()) {
        _pressedEnemy = _hoveredEnemy;
        _mouseDownPosition = GameplayInputGate::PointerScreenPosition();
        pressedLevelState = CurrentLevelState();
        _pressedCollider = _currentHoveredCollider;
        _isMouseDown = true;
        _isDragging = false;
        const bool isOffer = HasTouches() && IsAvailableShopTouchCollider(_pressedCollider.Get());
        _pressedShopCollider = isOffer ? _pressedCollider : nullptr;
        _currentPressedListeners = _currentHoveredListeners;
        SendWhileHovered(_currentPressedListeners, &Listener::OnOverlayMouseDown, "鼠标按下: ");
    }
    if (_isMouseDown &&
        GameplayInputGate::HasPrimaryPointerDragged(_mouseDownPosition, PointerClickDistance()))
        _isDragging = true;
}

void OverlayMouseInputManager::HandleMouseUp() {
    if (!GameplayInputGate::PrimaryPointerUpThisFrame()) return;
    if (InputHelper::WasInputTaken()) return ResetPressedStateForGateLock();
    const bool isClick = IsClick();
    if (isClick) LockPressedEnemy();
    for (std::size_t i = 0; i < _currentPressedListeners.size(); ++i) {
        const Ref<Listener> pressed = _currentPressedListeners[i];
        Send(pressed, &Listener::OnOverlayMouseUp, "鼠标抬起: ");
        if (isClick && pressed && pressed->SupportsClickToFollow() &&
            CurrentLevelState() == pressedLevelState)
            Send(pressed, &Listener::OnOverlayMouseClick, "鼠标单击: ");
    }
    if (!_currentPressedListeners.empty() && MobileTooltipInteraction::Enabled()) InspectPinnedTooltip();
    ResetPressedStateForGateLock();
}

void OverlayMouseInputManager::InspectPinnedTooltip() {
    _inspectedCollider = nullptr;
    _inspectedTooltip = nullptr;
    for (const Ref<Listener>& pressed : _currentPressedListeners) {
        auto* trigger = pressed.As<TooltipTrigger>();
        if (!trigger || !MobileTooltipInteraction::IsPinned(trigger)) continue;
        _inspectedCollider = _pressedCollider;
        _inspectedTooltip = trigger;
        break;
    }
    if (GameplayInputGate::CanHandleGameplayHover()) HandleHoverStateChange(GetInspectedCollider());
}

bool OverlayMouseInputManager::MayHoverEnemy(const Collider* candidate) const {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    if (CurrentLevelState() != LevelState::Combat || GameplayInputGate::IsActionLocked()) return false;
    if (!input || !input->GameplayInputEnabled() || !input->DragUnitInputEnabled()) return false;
    return !HasOverlayInputBlockerInHierarchy(candidate) && !Above<StorageBoxGridUnit>(candidate) &&
           !Above<ShopGridUnit>(candidate);
}

void OverlayMouseInputManager::RefreshEnemyHover(const Collider* candidate) {
    EnemyBase* enemy = MayHoverEnemy(candidate) ? FindEnemyUnderPointer() : nullptr;
    // Asked last: it looks through the whole interface, and mostly there is no enemy.
    if (!enemy || IsPointerOverInterface()) return ClearEnemyHover();
    _hoveredEnemy = enemy;
    _enemyCrosshairVisible = true;
}

// An enemy that really lies under the point wins over a nearer one that is only within reach. He lies where
// he is drawn, too: a flier hovers over the circle that is hit, and a giant stands out of it.
EnemyBase* OverlayMouseInputManager::FindEnemyUnderPointer() {
    const Camera* camera = World().Module<Cameras>().Main();
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    Vector3 ground;
    if (!camera || !physics ||
        !TryHitGround(camera->ScreenRay(GameplayInputGate::PointerScreenPosition().XY()), ground))
        return nullptr;
    const Vector2 point = ground.XY();
    const float unitsPerPixel = 2 * camera->halfHeight / std::max(camera->PixelRect().height, 1.0f);
    const float reach =
        std::max(camera->isOrthographic ? kEnemyReachPixels * unitsPerPixel : 0, kLeastEnemyReach);
    physics->Queries().OverlapCircle(point, std::max(reach, kLargestEnemy), LayerMask{Layers::kEnemy},
                                     _enemyPointerHits);

    EnemyBase* best = nullptr;
    std::pair<bool, float> bestRank;
    for (const Ref<LightCollider2D>& collider : _enemyPointerHits) {
        auto* enemy = collider ? collider->Object().TryGetAbove<EnemyBase>() : nullptr;
        if (!CanLockEnemy(enemy)) continue;
        const EnemyViewController* view = enemy->ViewController();
        const bool isUnderPoint = LightCollisionUtility::OverlapCircle(point, kPointRadius, collider.Get()) ||
                                  (view && view->IsDrawnAt(point));
        if (!isUnderPoint && !LightCollisionUtility::OverlapCircle(point, reach, collider.Get())) continue;
        const Vector2 middle = enemy->Transform().Position().XY() + (view ? view->BodyOffset() : Vector2());
        const std::pair rank(!isUnderPoint, (middle - point).SquaredLength());
        if (best && rank >= bestRank) continue;
        best = enemy;
        bestRank = rank;
    }
    return best;
}

void OverlayMouseInputManager::ClearEnemyHover() {
    _hoveredEnemy = nullptr;
    if (!std::exchange(_enemyCrosshairVisible, false)) return;
    if (auto* cursor = CursorManager::TryGetExisting()) cursor->SetCursorNormal();
}

bool OverlayMouseInputManager::CanLockEnemy(EnemyBase* enemy) {
    if (!enemy || !WeaponBase::IsLivingHostileEnemy(enemy)) return false;
    if (SurvivorWeaponSlot::IsSurvivorMode()) {
        SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current();
        return slot && slot->CanManuallyLockTarget(&enemy->Object());
    }
    if (!_enemyLockWeapon || !_enemyLockWeapon->IsActiveAndEnabled())
        _enemyLockWeapon = World().FindFirst<WeaponBase>();
    return _enemyLockWeapon && _enemyLockWeapon->CanManuallyLockTarget(&enemy->Object());
}

void OverlayMouseInputManager::LockPressedEnemy() {
    const MouseInputManager* input = MouseInputManager::TryGetExisting();
    if (!CanLockEnemy(_pressedEnemy.Get()) || !input || !input->GameplayInputEnabled()) return;
    if (CurrentLevelState() != LevelState::Combat || IsPointerOverInterface()) return;
    if (SurvivorWeaponSlot::IsSurvivorMode())
        SurvivorWeaponSlot::Current()->SetTarget(&_pressedEnemy->Object());
    else
        AimByClick(*_enemyLockWeapon, _pressedEnemy->Object());
}

}  // namespace game
