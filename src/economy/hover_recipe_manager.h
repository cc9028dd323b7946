#pragma once

#include "core/scene/singleton.h"
#include "engine/base/vector.h"

namespace game {

// Shows the recipes of the item that the player looks at.
class HoverRecipeManager : public Singleton<HoverRecipeManager> {
public:
    // UNBUILT: must remember the item whose tooltip was shown last.
    void RememberInspectedItem(const std::string& /*id*/, Vector3 /*position*/) {}
};

}  // namespace game
