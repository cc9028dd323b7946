#include "field/grid/grid_unit_place_holder.h"
#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "engine/animation/feedback_player.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/window/screen.h"
#include "field/entities/procedural_attack_range_signer.h"
#include "field/entities/unit.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit_enhance_mark_controller.h"
#include "field/grid/grid_unit_overlay_system.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "mechanics/links/link_manager.h"
#include "presentation/audio/audio_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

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
void GridUnitPlaceHolder::CallBeginDragGridUnit(GridUnit* unit) {}
void GridUnitPlaceHolder::CallEndDragGridUnit(GridUnit* unit) {}
void GridUnitPlaceHolder::CallPlaceGridUnit(const PlaceContext& context) {}
void GridUnitPlaceHolder::OnCreate() {}
CombinableUnit* GridUnitPlaceHolder::GetSelectedCombinableUnit() const {
    return {};
}
GridUnitOverlaySystem* GridUnitPlaceHolder::OverlaySystem() const {
    return {};
}
void GridUnitPlaceHolder::SetHoveredEnhanceUnit(GridUnit* unit) {}
void GridUnitPlaceHolder::ClearHoveredEnhanceUnit(GridUnit* unit) {}
bool GridUnitPlaceHolder::IsDraggedRotationLockedUnit() const {
    return {};
}
Vector2 GridUnitPlaceHolder::modifiedMousePos() const {
    return {};
}
Vector2 GridUnitPlaceHolder::DragScreenPosition() const {
    return {};
}
void GridUnitPlaceHolder::OnPick(GridUnit* unit) {}
void GridUnitPlaceHolder::LiftFromTiles(GridUnit& unit) {}
void GridUnitPlaceHolder::ShowCopyOf(GridUnit& unit) {}
void GridUnitPlaceHolder::SetAttackRangeSigner(const GridUnit* unit) {}
void GridUnitPlaceHolder::SetDragUnitSprite(const GridUnit* unit) {}
void GridUnitPlaceHolder::SetDragBodyRendererPosition(const GridUnit& unit) {}
void GridUnitPlaceHolder::ReplaceCombineTip(SceneObject* from, SceneObject* to) {}
void GridUnitPlaceHolder::OnUpdate() {}
void GridUnitPlaceHolder::RecalculateMouseOffset() {}
void GridUnitPlaceHolder::ApplyFingerOffsetToTarget() {}
void GridUnitPlaceHolder::EaseMouseOffset() {}
void GridUnitPlaceHolder::TurnOnSecondFinger() {}
void GridUnitPlaceHolder::UpdateDragVelocity() {}
void GridUnitPlaceHolder::UpdateDragUnitPos() {}
void GridUnitPlaceHolder::SetDragUnitPosDamp() {}
void GridUnitPlaceHolder::UpdateDragUnitRot() {}
void GridUnitPlaceHolder::SetDragUnitRotDamp() {}
void GridUnitPlaceHolder::RotateClockwise() {}
void GridUnitPlaceHolder::RotateDragUnit(bool clockwise) {}
void GridUnitPlaceHolder::UpdateSpriteRotation() {}
void GridUnitPlaceHolder::UpdateDragUnitState() {}
void GridUnitPlaceHolder::CheckQuickSell() {}
void GridUnitPlaceHolder::ResetSelectState() {}
void GridUnitPlaceHolder::ResetDragState() {}
int GridUnitPlaceHolder::GetSignedRotateSteps() const {
    return {};
}
void GridUnitPlaceHolder::ApplyRotationToUnit(GridUnit* unit, int steps) {}
int GridUnitPlaceHolder::ConvertToClockwiseTimes(int steps) {
    return {};
}
PlaceContext GridUnitPlaceHolder::GetPlaceContext(GridUnit* unit, int rotateTimes, bool isSuccess,
                                                  PlaceResult result) {
    return {};
}

}  // namespace game
