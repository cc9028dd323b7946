#pragma once

#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_drop.h"
#include "field/grid/grid_unit_type.h"
#include "field/grid/input/overlay_mouse_input_listener.h"

#include <optional>
#include <string>
#include <vector>

namespace engine {
class FeedbackPlayer;
class SpriteRenderer;
}  // namespace engine

namespace game {

class LightCollider2D;

// Something that has a place in the plane of the board.
class I2DTransform {
public:
    virtual Vector2 GetPosition() const = 0;
    virtual void SetPosition(Vector2 position) = 0;

protected:
    ~I2DTransform() = default;
};

// Everything that stands on the board: towers, genes, obstacles, the dragon and the covers of locked chunks.
// It knows its kind and footprint, and turns presses of the pointer into picks and releases into drops.
// Offers and stored items derive from it.
class GridUnit : public Component, public I2DTransform, public IOverlayMouseInputListener {
public:
    // After the pointer's events, before the placeholder.
    static constexpr int kOrder = -30;
    static constexpr float CLICK_PICK_SUPPRESS_DURATION = 0.3f;

    GridUnitType unitTypeProp = GridUnitType::None;
    Ref<engine::Transform> bodyHolder, bodyRenderer;
    Ref<FeedbackPlayer> _feedbackOnPlace, _feedbackOnCombination;
    // Pixels that turn a press into a drag.
    float dragStartDistanceThreshold = 1;
    // Both are unscaled seconds.
    float clickMaxDuration = 0.2f, longPressDuration = 0.35f;

    bool isPicked = false;
    // The unit was picked by a click, and follows the mouse until the next one.
    bool isClickFollowMode = false;

    Event<GridUnit*> OnPicked;
    static Event<GridUnit*> OnObstacleMoved;
    // An obstacle, or a base that can't move freely, was moved by a drop.
    static Event<GridUnit*> OnJackMovableUnitMoved;
    static Event<> OnEnemyNavigationChanged;

    static bool AffectsEnemyNavigation(const GridUnit* unit);
    static void NotifyEnemyNavigationChanged(const GridUnit* previous, const GridUnit* next);

    GridUnitType UnitType() const { return unitTypeProp; }
    engine::Transform* BodyRenderer() const;
    // These three are found by Init.
    const std::vector<Ref<LightCollider2D>>& Colls() const { return colliders_; }
    SpriteRenderer* SR() const;
    GridCellsGroup* CellsGroup() const { return cellsGroup_.Get(); }

    // A footprint without cell markers loads those of its shape, and one without targets follows this unit.
    // The matrix is the unturned one afterwards: follow with ClampRotation on a unit that stands turned.
    virtual void Init();
    virtual void InitBodyRenderer();
    // The id of its tower's or gene's record.
    virtual std::optional<std::string> GetEntityID() const;

    Vector2 GetPosition() const override;
    // Units stand at z = −0.1.
    void SetPosition(Vector2 position) override;
    Vector3 GetRotation() const;
    int GetRotationTimes() const { return cellsGroup_->GetRotationTimes(); }
    void ClampRotation() { cellsGroup_->ClampRotation(); }

    void SetCollsEnable(bool enabled);
    // Switches the colliders off for some seconds of game time.
    void SetCollsDisable(float duration);
    // Takes the unit out of the spawner's lists and destroys its object. Its tiles are the caller's affair.
    virtual void Destroy();
    void KillRuntimeTweens();

    void PlayPlaceEffect();
    void PlayFlashEffect();
    void PlayCombinationEffect();
    bool ShouldKeepBodyRotationOnPlace() const;
    virtual void OnCellsRotate();

    bool IsFreelyMovableDragon() const;
    bool CanMoveInCurrentPhase() const;
    bool CanEnterPickInputState(bool showFixedNotice) const;
    bool CanBePicked() const { return !isPicked && CanEnterPickInputState(false); }
    virtual void Pick();
    virtual void ClickPick();
    // For a press that began on another picture of the unit, which has since been dragged.
    void PickByDrag(Vector3 pressScreenPosition);
    void ForcePickForDebug();
    void BeginPickInteraction(bool clickFollowMode);
    // Lets the placeholder resolve the drop. Nothing happens to a unit that isn't picked.
    virtual void Place();
    void RestorePickedPresentation();
    bool CheckIfActuallyMoved() const;
    void OnPickPhaseChanged(LevelState phase);
    // Every enabled unit hears of every drop.
    virtual void OnPlaceCallback(const PlaceContext& /*context*/) {}
    // For a moment all units ignore the pointer: call it after moving units under it.
    static void SetGlobalSuppressClickPick();
    void ResetMouseState();
    // The screen point by which the unit is held: a quick hand is far from it by the time the drag begins.
    Vector3 GrabScreenPosition() const;

    void OnOverlayMouseEnter() override;
    void OnOverlayMouseExit() override;
    void OnOverlayMouseOver() override;
    void OnOverlayMouseDown() override;
    void OnOverlayMouseUp() override;
    void OnOverlayMouseClick() override;
    bool SupportsClickToFollow() const override { return true; }
    SceneObject* GetSceneObject() const override;

    void OnCreate() override { Init(); }
    void OnEnable() override;
    void OnStart() override;
    void OnUpdate() override;
    void OnDisable() override;
    void OnDestroy() override;

protected:
    SpriteRenderer* ResolveUnitSpriteRenderer() const;
    // Whether the pointer has gone far enough since the press for a drag.
    bool IsPressDragged() const;

    bool settingCrossCusor = false;
    bool _pressing = false, _touchPress = false, _dragPicked = false, _longPressHolding = false;
    Vector3 _pressStartScreenPos;
    // Game time.
    double _lastPlaceTime = 0;
    Vector2 _pickUpPosition;
    std::int32_t _clickPickEnterFrame = -1;

private:
    Routine DisableCollidersFor(float seconds);
    Routine ShineAfterCombination();
    bool IsPlainUnit() const;
    bool ShowsLinksWhenHovered() const;
    float PointerTravel() const;
    void BeginDrag();
    bool IsReleaseMeantForDrop();

    // Since the unit was picked up, a press or a release has gone to a window.
    bool _windowTookPointer = false;
    std::vector<Ref<LightCollider2D>> colliders_;
    Ref<SpriteRenderer> renderer_;
    Ref<GridCellsGroup> cellsGroup_;
};

}  // namespace game
