#pragma once

#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/base/vector.h"
#include "engine/scene/layers.h"
#include "field/grid/grid_drop.h"
#include "field/grid/grid_unit.h"
#include "mechanics/links/coating_companions.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace engine {
struct RayHit;
}

namespace game {

class CombinableUnit;
class GridTile;
class GridUnitEnhanceMarkController;
class GridUnitOverlaySystem;
class StorageBoxItem;
class UnitLikeness;
struct ProductPlace;

// The player's hand. A picked unit stays where it stood, off its tiles, while a copy of it follows the
// pointer, snaps to the tiles and turns. The release sells, stores, coats, combines, places or returns it.
class GridUnitPlaceHolder : public Singleton<GridUnitPlaceHolder> {
public:
    // After the units, which hand themselves over in the same frame.
    static constexpr int kOrder = -20;

    // The copy, the part of it that feedbacks move, and its picture.
    Ref<engine::Transform> dragUnit, dragBodyHolder, dragBodyRenderer;
    // Rates of smoothing, per second.
    float dragPosSpeed = 10, dragRotSpeed = 10, cardTiltSpeed = 10;
    float maxTiltAngle = 20;
    // Degrees of tilt for each unit of the pointer's speed.
    float movementRotationAmount = 10;
    // On a touch screen the copy floats this far above the finger.
    float dragFingerOffsetCm = 1;
    Ref<engine::Transform> attackRangeSigner;
    // The layers of the tiles' colliders.
    LayerMask layerMask{Layers::kEnvironment};
    Ref<FeedbackPlayer> _feedbackOnPick, _feedbackOnCombination;
    Ref<GridUnitEnhanceMarkController> enhanceMarkController;

    // Listeners of the beginning still find the hand empty.
    static Event<GridUnit*> OnBeginDragGridUnit, OnEndDragGridUnit;
    static Event<const PlaceContext&> OnPlaceGridUnit;
    static void CallBeginDragGridUnit(GridUnit* unit);
    static void CallEndDragGridUnit(GridUnit* unit);
    static void CallPlaceGridUnit(const PlaceContext& context);

    // Nothing happens while another unit is held.
    void OnPick(GridUnit* unit);
    void OnPlace(GridUnit* unit);
    void RotateClockwise();
    void CancelDragonPick(GridUnit* unit);
    // Takes the product of a combination, and sets it down two frames later if its spot is free.
    void OnCombination(GridUnit* unit);
    void SetHoveredEnhanceUnit(GridUnit* unit);
    void ClearHoveredEnhanceUnit(GridUnit* unit);
    // Empties the hand without any outcome, for whoever is about to replace the whole board.
    void ResetDragState();

    bool IsHoldingUnit() const { return isSelected; }
    bool HasSelectedUnit() const { return isSelected; }
    // The product of a combination goes through the tray and the hand before it stands on the board. A player
    // sees it there at once, so until then no key is for it and no fight begins.
    bool IsProductOnItsWay() const { return Clock().Frame() <= productArrival_; }
    GridUnit* SelectedUnit() const { return selectedUnit.Get(); }
    CombinableUnit* GetSelectedCombinableUnit() const;
    const std::string& LastDraggedRecipeItemId() const { return lastDraggedRecipeItemId; }
    Vector3 LastDraggedRecipeWorldPosition() const { return lastDraggedRecipeWorldPosition; }
    GridUnitOverlaySystem* OverlaySystem() const;
    // Goes up with every pick and every end of a drag.
    std::int32_t InteractionVersion() const { return interactionVersion_; }
    void SetInteractionVersion(std::int32_t version) { interactionVersion_ = version; }
    bool IsDraggedRotationLockedUnit() const;
    // Where the copy's centre is heading before it snaps, in the world and on the screen.
    Vector2 modifiedMousePos() const;
    Vector2 DragScreenPosition() const;

    std::vector<CombinableUnit*> GetCurrentOverlayCombinableUnits() const;
    // Appends the stored items under the copy.
    void CollectStorageBoxOverlapCombinableUnits(std::vector<CombinableUnit*>& units) const;
    // Appends the tiles under the copy; false unless every cell lies on one.
    bool TryGetCurrentPreviewFootprintGridPositions(std::vector<Vector2Int>& positions) const;
    bool TryGetCurrentPreviewRotationTimes(int& times) const;
    bool TryGetCurrentPreviewAnchorWorldX(float& x) const;

    // The drop questions, asked while a unit is held.
    bool CheckCanPlace(const GridTile* tile) const;
    // Also colours the tiles under the copy, and notes those that would receive the unit.
    bool CheckAllCellsCanPlace();
    bool CheckCanSell() const;
    bool CheckCanStore() const;
    bool CheckCanCombine() const;
    // In survivor mode: a release would put the held gun into her hands.
    bool IsAimedAtPrincess() const;
    // Whom a release would combine the held unit with; null when it wouldn't combine.
    CombinableUnit* FindCombinationPartner() const;
    GridUnit* FindCoatingTargetFromDrag() const;
    static std::string GetCoatingID(const GridUnit* unit);
    static bool CheckIsCoating(const GridUnit* unit);
    static bool IsOverStorageBox(Vector2 screenPosition);
    // It is dropped on obstacles, and on nothing else.
    static bool IsObstacleCleaner(const GridUnit* unit);
    // Empty for a unit without content.
    static std::string GetGridUnitLinkedID(const GridUnit* unit);

    // Steps are quarter turns; positive ones go counter-clockwise.
    static void ApplyRotationToUnit(GridUnit* unit, int steps);
    static int ConvertToClockwiseTimes(int steps);
    static PlaceContext GetPlaceContext(GridUnit* unit, int rotateTimes, bool isSuccess, PlaceResult result);

    void OnCreate() override;
    void OnUpdate() override;

private:
    class DropRules;

    // Picking and following (grid_unit_place_holder.cpp).
    void LiftFromTiles(GridUnit& unit);
    void ShowCopyOf(GridUnit& unit);
    void SetAttackRangeSigner(const GridUnit* unit);
    void SetDragUnitSprite(const GridUnit& unit);
    void CoatCopyAs(const GridUnit& unit);
    void SetDragBodyRendererPosition(const GridUnit& unit);
    static void ReplaceCombineTip(SceneObject* from, SceneObject* to);
    void RecalculateMouseOffset();
    void ApplyFingerOffsetToTarget();
    void EaseMouseOffset();
    void TurnOnSecondFinger();
    void UpdateDragVelocity();
    void UpdateDragUnitPos();
    void SetDragUnitPosDamp();
    void UpdateDragUnitRot();
    void SetDragUnitRotDamp();
    void RotateDragUnit(bool clockwise);
    void UpdateSpriteRotation();
    void UpdateDragUnitState();
    bool WasDragGivenUp() const;
    void CheckQuickSell();
    void ResetSelectState();
    int GetSignedRotateSteps() const;

    // What lies under the copy (grid_unit_place_holder_checks.cpp).
    RayHit GetHitByCellPos(const GridCellsGroup& footprint, Vector2Int cell) const;
    GridTile* GetHitTile(const GridCellsGroup& footprint, Vector2Int cell) const;
    Vector2 GetHitTilePosByCellPos(Vector2Int cell) const;
    Vector2 GetSnappedCenter() const;
    bool CheckAllCellsCanPlaceAsNormal();
    bool CheckAllCellsCanPlaceAsObstacle();
    void ResetCanPlaceColor();
    bool IsOverItsOwnTiles() const;
    std::vector<GridTile*> GetOverlayTiles(const GridCellsGroup& footprint) const;
    std::vector<GridUnit*> GetOverlayUnits(const GridCellsGroup& footprint) const;
    StorageBoxItem* FindStoredPartner() const;
    CombinableUnit* FindCoveredPartner() const;
    std::optional<ProductPlace> FindPlaceOfProduct(const CombinableUnit& partner) const;
    void MarkPlaceOfProduct();
    bool TrySlideOntoPartner();
    std::vector<CombinableUnit*> GetOverlayCombinableUnits(const CombinableUnit* main,
                                                           const GridCellsGroup& footprint) const;

    // The outcomes of a release (grid_unit_place_holder_drop.cpp).
    bool TryHandleSurvivorEquip();
    bool TryHandleStorageBoxCombination();
    void HandleSell();
    void HandleStore();
    void HandlePlaceCoating(GridUnit* target);
    void HandleCombine();
    void HandlePlaceSuccess();
    void HandlePlaceObstacleCleaner();
    void ResolveDrop();
    // After a failure in the middle of a drop: the held unit, if it is still there, gets a place again.
    void RecoverHeldUnit(Vector2 position, int turns);
    void HandleReject();
    void HandlePlaceFailed();
    void ReturnHeldUnit();
    void RestoreFailedPlacement(Vector2 position, int steps);
    bool TryHandlePlaceOverlayProcess();
    void MoveHeldUnitToAnchor();
    void OccupyTargetTiles();
    void ClearTargets();
    void ForgetHeldUnit();
    void Announce(int rotateTimes, bool isSuccess, PlaceResult result);
    Routine UpdateLinksNextFrame();
    Routine SetDownProduct(Ref<GridUnit> expectedUnit, Vector2 position,
                           std::unique_ptr<UnitLikeness> likeness);
    void MoveHandTo(Vector2 position);
    void HandleCombineCallback();
    bool TryAdjustSelfPositionForCombination();
    void ResumeCombinedItemPickup();

    Ref<SpriteRenderer> dragUnitSR;
    std::optional<CoatingOverlayView> copyCoating_;
    Ref<GridCellsGroup> dragCellsGroup;
    // Stands at the corrected pointer position; the copy's footprint is centred on it.
    Ref<SceneObject> simulateMouse;
    Ref<GridUnitOverlaySystem> overlaySystem;

    bool isSelected = false;
    Ref<GridUnit> selectedUnit;
    Ref<CombinableUnit> selectedCombinableUnit;
    std::int32_t interactionVersion_ = 0;
    // From its pick on. What a drop has pushed into the hand isn't.
    bool isHeldByButton_ = false;
    // The frame in which the last product is set down.
    std::int32_t productArrival_ = -1;
    std::string lastDraggedRecipeItemId;
    Vector3 lastDraggedRecipeWorldPosition;

    Vector2 mouseOffset, _mouseOffsetTarget;
    // The point by which the player holds the unit, from its middle.
    Vector2 grip_;
    bool _lerpingOffset = false;
    Vector2 lastMousePosition, dragVelocity;
    Vector3 dragRotationDelta;
    Vector2 startPos, targetPos;
    // Euler degrees; each quarter turn adds ±90 to the target's z.
    Vector3 startRot, targetRot;
    // Where the held unit stood, where it would land, and which tiles are tinted.
    std::vector<Ref<GridTile>> startTiles, targetTiles, coloredTiles;
};

}  // namespace game
