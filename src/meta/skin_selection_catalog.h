#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <string>

namespace engine {
class Sprite;
}

namespace game {

struct SkinDefinition {
    std::string id;
    Ref<Sprite> previewSprite;
    Vector2Int gridSize{1, 1};
};

// All skins of the princess and the dragon.
class SkinSelectionCatalog {
public:
    // UNBUILT: must load the catalogue.
    static const SkinSelectionCatalog* Load() { return nullptr; }
    // UNBUILT: must find the skin by its id.
    const SkinDefinition* FindSkin(std::string_view /*skinId*/) const { return nullptr; }
};

}  // namespace game
