#pragma once

#include "testing/game_driver.h"

// Windows as a player meets them, whatever their classes.
namespace game {

// What takes the clicks that miss an open window: it lies under every corner of the screen. Null while none
// is open.
SceneObject* TryFindWindowGround(GameDriver& game);
// False when no window is open. Throws when Escape leaves it, or opens another.
bool TryCloseByEscape(GameDriver& game);

}  // namespace game
