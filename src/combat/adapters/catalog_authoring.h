#pragma once

#include "combat/ability_system/definitions/catalog_set.h"
#include "core/prelude.h"
#include "engine/registry/asset.h"

namespace game {

struct GameplayAttributeAuthoringEntry {
    std::string AssetId;
    float Minimum = 0, Maximum = 0;
};

// A definition as a data asset. It may resolve the tags, attributes and cues of the set that it is given.
template <class Definition>
class GameplayAuthoringAsset : public DataAsset {
public:
    std::string assetId;

    const std::string& AssetId() const { return assetId; }
    virtual std::shared_ptr<const Definition> CreateDefinition(GameplayCatalogSet& catalogs) const = 0;
};

class GameplayAbilityAuthoringAsset : public GameplayAuthoringAsset<GameplayAbilityDefinition> {};
class GameplayEffectAuthoringAsset : public GameplayAuthoringAsset<GameplayEffectDefinition> {};

class GameplayCatalogAuthoringAsset : public DataAsset {
public:
    std::vector<std::string> gameplayTags;
    std::vector<GameplayAttributeAuthoringEntry> attributes;
    std::vector<std::string> cueAssetIds;
    std::vector<Ref<GameplayEffectAuthoringAsset>> effects;
    std::vector<Ref<GameplayAbilityAuthoringAsset>> abilities;

    // A sealed set. Throws with all problems at once, one a line.
    std::shared_ptr<GameplayCatalogSet> BuildCatalogs() const;
    void Validate(std::vector<std::string>& problems) const;
};

}  // namespace game
