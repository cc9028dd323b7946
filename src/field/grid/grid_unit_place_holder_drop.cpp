#include <algorithm>
#include "engine/animation/feedback_player.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "field/entities/entity_with_data.h"
#include "field/entities/unit.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_overlay_system.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/storage_combination_target_query.h"
#include "mechanics/links/link_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

void GridUnitPlaceHolder::OnPlace(GridUnit* unit) {}
void GridUnitPlaceHolder::CancelDragonPick(GridUnit* unit) {}
void GridUnitPlaceHolder::ClearTargets() {}
void GridUnitPlaceHolder::ForgetHeldUnit() {}
void GridUnitPlaceHolder::Announce(int rotateTimes, bool isSuccess, PlaceResult result) {}
void GridUnitPlaceHolder::MoveHeldUnitToAnchor() {}
void GridUnitPlaceHolder::OccupyTargetTiles() {}
bool GridUnitPlaceHolder::TryHandleSurvivorEquip() {
    return {};
}
bool GridUnitPlaceHolder::TryHandleStorageBoxCombination() {
    return {};
}
void GridUnitPlaceHolder::HandleSell() {}
void GridUnitPlaceHolder::HandleStore() {}
void GridUnitPlaceHolder::HandlePlaceCoating(GridUnit* target) {}
Routine GridUnitPlaceHolder::UpdateLinksNextFrame() {
    co_return;
}
void GridUnitPlaceHolder::HandleCombine() {}
bool GridUnitPlaceHolder::TryHandlePlaceOverlayProcess() {
    return {};
}
void GridUnitPlaceHolder::HandlePlaceSuccess() {}
void GridUnitPlaceHolder::HandlePlaceObstacleCleaner() {}
void GridUnitPlaceHolder::HandleReject() {}
void GridUnitPlaceHolder::HandlePlaceFailed() {}
void GridUnitPlaceHolder::RestoreFailedPlacement(Vector2 position, int steps) {}
void GridUnitPlaceHolder::OnCombination(GridUnit* unit) {}
void GridUnitPlaceHolder::MoveHandTo(Vector2 position) {}
Routine GridUnitPlaceHolder::SetDownProduct(Ref<GridUnit> expectedUnit, Vector2 position) {
    co_return;
}
void GridUnitPlaceHolder::HandleCombineCallback() {}
bool GridUnitPlaceHolder::TryAdjustSelfPositionForCombination() {
    return {};
}
void GridUnitPlaceHolder::ResumeCombinedItemPickup() {}

}  // namespace game
