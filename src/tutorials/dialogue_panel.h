#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// The speech bubbles of a scene.
// UNBUILT: must type out what characters say. Other bubbles are placed beside it, and sorted like it.
class DialoguePanel : public Component {};

}  // namespace game
