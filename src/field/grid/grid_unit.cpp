#include "field/grid/grid_unit.h"
#include <cmath>
#include "catalog/black_board/game_black_board.h"
#include "engine/animation/feedback_player.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_composite_collider.h"
#include "run/loop/level_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

REGISTER_TYPE(GridUnit)
    .Field("unitTypeProp", &GridUnit::unitTypeProp)
    .Field("bodyHolder", &GridUnit::bodyHolder)
    .Field("bodyRenderer", &GridUnit::bodyRenderer)
    .Field("_feedbackOnPlace", &GridUnit::_feedbackOnPlace)
    .Field("_feedbackOnCombination", &GridUnit::_feedbackOnCombination)
    .Field("dragStartDistanceThreshold", &GridUnit::dragStartDistanceThreshold)
    .Field("clickMaxDuration", &GridUnit::clickMaxDuration)
    .Field("longPressDuration", &GridUnit::longPressDuration);
Event<GridUnit*> GridUnit::OnObstacleMoved;
Event<GridUnit*> GridUnit::OnJackMovableUnitMoved;
Event<> GridUnit::OnEnemyNavigationChanged;
bool GridUnit::AffectsEnemyNavigation(const GridUnit* unit) {
    return {};
}
void GridUnit::NotifyEnemyNavigationChanged(const GridUnit* previous, const GridUnit* next) {}
void GridUnit::OnEnable() {}
void GridUnit::OnStart() {}
void GridUnit::OnDisable() {}
void GridUnit::OnDestroy() {}
Transform* GridUnit::BodyRenderer() const {
    return {};
}
SpriteRenderer* GridUnit::SR() const {
    return {};
}
void GridUnit::SetSR(SpriteRenderer* renderer) {}
SceneObject* GridUnit::GetSceneObject() const {
    return {};
}
bool GridUnit::IsPlainUnit() const {
    return {};
}
void GridUnit::Init() {}
SpriteRenderer* GridUnit::ResolveUnitSpriteRenderer() const {
    return {};
}
void GridUnit::InitBodyRenderer() {}
std::optional<std::string> GridUnit::GetEntityID() const {
    return {};
}
Vector2 GridUnit::GetPosition() const {
    return {};
}
void GridUnit::SetPosition(Vector2 position) {}
Vector3 GridUnit::GetRotation() const {
    return {};
}
void GridUnit::SetCollsEnable(bool enabled) {}
void GridUnit::SetCollsDisable(float duration) {}
Routine GridUnit::DisableCollidersFor(float seconds) {
    co_return;
}
void GridUnit::Destroy() {}
void GridUnit::KillRuntimeTweens() {}
void GridUnit::OnCellsRotate() {}
bool GridUnit::ShouldKeepBodyRotationOnPlace() const {
    return {};
}
void GridUnit::PlayPlaceEffect() {}
void GridUnit::PlayFlashEffect() {}
void GridUnit::PlayCombinationEffect() {}
Routine GridUnit::ShineAfterCombination() {
    co_return;
}

}  // namespace game
