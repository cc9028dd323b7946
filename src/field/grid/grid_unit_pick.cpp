#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "engine/window/screen.h"
#include "field/entities/base_register.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/cursor_manager.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "mechanics/links/link_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"

// UNBUILT: the bodies of this file follow with the classes that they call.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace game {

bool GridUnit::IsFreelyMovableDragon() const {
    return {};
}
bool GridUnit::CanMoveInCurrentPhase() const {
    return {};
}
bool GridUnit::CanEnterPickInputState(bool showFixedNotice) const {
    return {};
}
void GridUnit::SetGlobalSuppressClickPick() {}
void GridUnit::ResetMouseState() {}
Vector3 GridUnit::GrabScreenPosition() const {
    return {};
}
float GridUnit::PointerTravel() const {
    return {};
}
void GridUnit::OnOverlayMouseDown() {}
void GridUnit::OnOverlayMouseOver() {}
void GridUnit::OnOverlayMouseUp() {}
void GridUnit::OnUpdate() {}
void GridUnit::Pick() {}
void GridUnit::ClickPick() {}
void GridUnit::ForcePickForDebug() {}
void GridUnit::BeginPickInteraction(bool clickFollowMode) {}
void GridUnit::Place() {}
void GridUnit::RestorePickedPresentation() {}
bool GridUnit::CheckIfActuallyMoved() const {
    return {};
}
void GridUnit::OnPickPhaseChanged(LevelState phase) {}
bool GridUnit::ShowsLinksWhenHovered() const {
    return {};
}
void GridUnit::OnOverlayMouseEnter() {}
void GridUnit::OnOverlayMouseExit() {}
void GridUnit::OnOverlayMouseClick() {}

}  // namespace game
