#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Dresses the princess or the dragon in the chosen skin.
class SkinSelectionOwnerApplier : public Component {
public:
    // UNBUILT: must name the skin that is shown.
    std::string AppliedSkinId() const { return "Dragon_Default"; }
    // UNBUILT: must show the saved skin.
    void RestoreDragonSkin(const std::string& /*skinId*/) {}
};

}  // namespace game
