#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// UNBUILT: must open the window of the upgrades when the princess uses its area.
class MetaProgressAreaOpener : public Component {};

}  // namespace game
