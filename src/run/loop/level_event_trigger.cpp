/*
 * Registers an empty marker component that has no behaviour of its own.
 */
#include "run/loop/level_event_trigger.h"

#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(LevelEventTrigger);

}  // namespace game
