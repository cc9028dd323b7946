#pragma once

#include "field/entities/player_controller.h"

namespace game {

// The princess on the field, where a body of the light physics carries her.
// UNBUILT: must move that body.
class GameplayPlayerController : public PlayerController {};

}  // namespace game
