#include "save/save_troubles.h"

#include "engine/scene/process_hooks.h"

namespace game {

Event<SaveTrouble> SaveTroubles::Occurred;

namespace {
const ProcessHook reset(ProcessStage::Reset, "SaveTroubles", [] { SaveTroubles::Occurred.Clear(); });
}

}  // namespace game
