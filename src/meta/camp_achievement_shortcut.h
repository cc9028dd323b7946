#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// UNBUILT: must open the list of achievements from the camp.
class CampAchievementShortcut : public Component {};

}  // namespace game
