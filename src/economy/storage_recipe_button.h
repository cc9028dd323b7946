#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Opens the recipes without a keyboard.
class StorageRecipeButton : public Component {
public:
    // UNBUILT: must say whether such a button is on the screen.
    static bool HasActiveButton() { return false; }
};

}  // namespace game
