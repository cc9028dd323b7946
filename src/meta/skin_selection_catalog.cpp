/*
 * Looks up skins in a catalog that is loaded as content. The lookups walk through `definitions` in
 * order and hand out pointers into it, so callers own nothing and the pointers hold only while
 * that list stays unchanged. An empty list or null tells that nothing was found.
 */
#include "meta/skin_selection_catalog.h"

#include "engine/content/assets.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_ENUM(SkinSelectionOwner).All();
REGISTER_TYPE(SkinDefinition)
    .Field("id", &SkinDefinition::id)
    .Field("owner", &SkinDefinition::owner)
    .Field("displayName", &SkinDefinition::displayName)
    .Field("previewSprite", &SkinDefinition::previewSprite)
    .Field("gridSize", &SkinDefinition::gridSize)
    .Field("effectDescription", &SkinDefinition::effectDescription)
    .Field("achievementKey", &SkinDefinition::achievementKey)
    .Field("isDefault", &SkinDefinition::isDefault)
    .Field("unlockCost", &SkinDefinition::unlockCost)
    .Field("autoUnlockWithIllusionist", &SkinDefinition::autoUnlockWithIllusionist);
REGISTER_TYPE(SkinSelectionCatalog).Field("definitions", &SkinSelectionCatalog::definitions);

const SkinSelectionCatalog* SkinSelectionCatalog::Load() {
    return engine::Load<SkinSelectionCatalog>(ResourcePath).Get();
}

std::vector<const SkinDefinition*> SkinSelectionCatalog::GetSkins(SkinSelectionOwner owner) const {
    std::vector<const SkinDefinition*> skins;
    // Keeps the order of the catalog, which becomes the order of the pages in the wardrobe.
    for (const SkinDefinition& skin : definitions)
        if (skin.owner == owner) skins.push_back(&skin);
    return skins;
}

const SkinDefinition* SkinSelectionCatalog::FindSkin(std::string_view id) const {
    const auto found = std::ranges::find(definitions, id, &SkinDefinition::id);
    // An empty id finds nothing, even if an entry was left without one.
    return id.empty() || found == definitions.end() ? nullptr : &*found;
}

const SkinDefinition* SkinSelectionCatalog::GetDefaultSkin(SkinSelectionOwner owner) const {
    // If an owner has several defaults, the first in the list counts.
    for (const SkinDefinition& skin : definitions)
        if (skin.owner == owner && skin.isDefault) return &skin;
    return nullptr;
}

}  // namespace game
