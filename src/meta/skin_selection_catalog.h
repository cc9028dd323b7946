#pragma once

#include "engine/registry/asset.h"
#include "engine/render/sprite.h"
#include "save/save_record.h"

namespace game {

// One look of the princess or the dragon.
struct SkinDefinition {
    std::string id;
    SkinSelectionOwner owner = SkinSelectionOwner::Princess;
    // Name and effect as they are shown when the text tables have none.
    std::string displayName;
    Ref<Sprite> previewSprite;
    Vector2Int gridSize{1, 1};
    std::string effectDescription;
    // The achievement that claiming it needs; empty for none.
    std::string achievementKey;
    bool isDefault = false;
    std::int32_t unlockCost = 0;
    // A gift of the illusionist, which can't be claimed.
    bool autoUnlockWithIllusionist = false;

    std::int32_t UnlockCost() const { return std::max(0, unlockCost); }
    bool UsesCurrencyUnlock() const { return !isDefault && unlockCost > 0; }
};

// All skins, in the order in which they are shown.
class SkinSelectionCatalog : public DataAsset {
public:
    static constexpr std::string_view ResourcePath = "SO/SkinSelection/SkinSelectionCatalog";

    std::vector<SkinDefinition> definitions;

    // Null when the content has none; there are no skins then.
    static const SkinSelectionCatalog* Load();
    std::vector<const SkinDefinition*> GetSkins(SkinSelectionOwner owner) const;
    const SkinDefinition* FindSkin(std::string_view id) const;
    const SkinDefinition* GetDefaultSkin(SkinSelectionOwner owner) const;
};

}  // namespace game
