#include "meta/open_skin_selection.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "engine/registry/register.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/skin_selection_panel.h"

namespace game {

REGISTER_TYPE(OpenSkinSelection)
    .Base<InteractionSpot>()
    .Field("panel", &OpenSkinSelection::panel)
    .Field("allowDirectInteraction", &OpenSkinSelection::allowDirectInteraction);

void OpenSkinSelection::Configure(SkinSelectionPanel* window) {
    panel = window;
}

bool OpenSkinSelection::IsFunctionAvailable() {
    return InRunEventPersistence::IsNpcFunctionUnlocked(InRunEventCatalog::IllusionistNpcId);
}

bool OpenSkinSelection::TryOpenPanel() {
    if (GameplayInputGate::IsLocked() || !panel || !IsFunctionAvailable()) return false;
    panel->Open();
    return panel->IsOpen();
}

}  // namespace game
