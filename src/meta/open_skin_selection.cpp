/*
 * Makes the wardrobe's interaction spot depend on the illusionist: each query asks the rescue
 * records anew whether that NPC's function is unlocked, and nothing is remembered here.
 */
#include "meta/open_skin_selection.h"

#include "camp/rescue/in_run_event_catalog.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(OpenSkinSelection)
    .Base<InteractionSpot>()
    .Field("panel", &OpenSkinSelection::panel)
    .Field("allowDirectInteraction", &OpenSkinSelection::allowDirectInteraction);

bool OpenSkinSelection::IsFunctionAvailable() const {
    return InRunEventPersistence::IsNpcFunctionUnlocked(InRunEventCatalog::IllusionistNpcId);
}

}  // namespace game
