#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <string>

namespace game {

enum class SkinSelectionOwner : std::int32_t { Princess, Dragon };

// Which skins the player owns and wears.
class SkinSelectionSaveService {
public:
    static inline Event<SkinSelectionOwner> OnSkinSelected;

    // UNBUILT: the id of the owner's selected skin, or else of its default one.
    static std::string GetSelectedSkinId(SkinSelectionOwner /*owner*/) { return "Dragon_Default"; }
    // UNBUILT: whether the catalogue has this skin for this owner.
    static bool IsSkinOf(SkinSelectionOwner /*owner*/, std::string_view /*skinId*/) { return false; }
    // UNBUILT: add the skin to the owned ones and select it.
    static bool UnlockAndSelectForDebug(std::string_view /*skinId*/) { return false; }
};

}  // namespace game
