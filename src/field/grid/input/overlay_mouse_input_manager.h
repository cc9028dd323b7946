#pragma once

#include "core/scene/singleton.h"
#include "core/vocabulary/level_state.h"
#include "engine/bodies/bodies.h"
#include "engine/scene/layers.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

#include <optional>
#include <string>
#include <vector>

namespace engine {
class Camera;
}

namespace game {

class EnemyBase;
class LightCollider2D;
class TooltipTrigger;
class WeaponBase;

// Turns the pointer into enter, exit, over, down, up and click for the listeners on the collider under it and
// on that collider's parents. In combat it also finds the enemy under the pointer, so that a click locks the
// princess's weapon onto it.
class OverlayMouseInputManager : public Singleton<OverlayMouseInputManager> {
public:
    using Listeners = std::vector<Ref<IOverlayMouseInputListener>>;

    // After the pointer's state has moved on, before the units.
    static constexpr int kOrder = -40;
    static constexpr std::size_t RaycastBufferSize = 16;

    // Left open, it is the scene's first overlay camera.
    Ref<Camera> overlayCamera;
    LayerMask overlayLayerMask = LayerMask::All();
    // Seconds and pixels within which a press is a click.
    float clickMaxDuration = 0.2f, clickMaxDistance = 10;
    // How far beside an offer a finger may land, in pixels of a screen whose shorter side has 720.
    float shopTouchPadding = 24;
    bool enableDebugLog = false;

    bool HasHoveredEnemy() const { return static_cast<bool>(_hoveredEnemy); }
    bool IsDragging() const { return _isDragging; }
    Collider* CurrentHoveredCollider() const;
    const Listeners& CurrentHoveredListeners() const { return _currentHoveredListeners; }
    const Listeners& CurrentPressedListeners() const { return _currentPressedListeners; }
    bool HasCurrentHoveredListener() const { return !_currentHoveredListeners.empty(); }
    // Since a window closed over it, which had called the mouse away: nobody has pointed at what it
    // uncovered.
    bool IsMouseAtRest() const { return _restingPlace.has_value(); }
    float PointerClickDistance() const;
    bool IsClick() const;

    void SetOverlayCamera(Camera* camera);
    void SetLayerMask(LayerMask mask);
    Camera* FindOverlayCamera() const;

    static bool HasOverlayInputBlockerInHierarchy(const Collider* collider);
    static bool HasOverlayListenerInHierarchy(const Collider* collider);
    static void CollectOverlayListenersInHierarchy(const Collider* collider, Listeners& listeners);
    static bool IsAvailableShopTouchCollider(const Collider* collider);
    bool CanLockEnemy(EnemyBase* enemy);

    void OnCreate() override;
    void OnEnable() override;
    void OnUpdate() override;
    void OnDisable() override;

private:
    using Notice = void (IOverlayMouseInputListener::*)();

    void NoteRest();
    void UpdateHover();
    Collider* ChooseCollider(Vector2 point);
    Collider* HelpFingerOntoOffer(Collider* candidate, Vector2 point);
    Collider* FindNearbyShopTouchCollider(Vector2 screenPosition, Vector2 point);
    Collider* GetInspectedCollider();
    void HandleHoverStateChange(Collider* target);
    void HandleHoverEvents();
    void HandleMouseDown();
    void HandleMouseUp();
    void InspectPinnedTooltip();
    void SendWhileHovered(const Listeners& listeners, Notice notice, std::string_view what);
    void Send(const Ref<IOverlayMouseInputListener>& listener, Notice notice, std::string_view what) const;

    void RefreshEnemyHover(const Collider* candidate);
    bool MayHoverEnemy(const Collider* candidate) const;
    EnemyBase* FindEnemyUnderPointer();
    void ClearEnemyHover();
    void LockPressedEnemy();

    void ResetPressedStateForGateLock();
    void ResetHoverStateForGateLock();
    void ForgetScene();
    void FindCameraOfScene(std::int32_t sceneIndex);

    Ref<Collider> _currentHoveredCollider, _pressedCollider, _pressedShopCollider;
    Listeners _currentHoveredListeners, _currentPressedListeners;
    // The unit whose tooltip a finger has pinned stays hovered.
    Ref<Collider> _inspectedCollider;
    Ref<TooltipTrigger> _inspectedTooltip;

    Ref<EnemyBase> _hoveredEnemy, _pressedEnemy;
    Ref<WeaponBase> _enemyLockWeapon;
    bool _enemyCrosshairVisible = false;

    std::optional<Vector3> _placeBeforeWindow, _restingPlace;
    Vector3 _mouseDownPosition;
    bool _isMouseDown = false, _isDragging = false;
    std::optional<LevelState> pressedLevelState;

    std::vector<RayHit> _raycastBuffer;
    std::vector<Collider*> _shopTouchHits;
    std::vector<Ref<LightCollider2D>> _enemyPointerHits;
};

}  // namespace game
