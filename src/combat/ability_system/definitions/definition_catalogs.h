/*
 * Declares the catalogs that give out ids for abilities, effects and cues. Content registers
 * entries and then seals the catalog; after that only lookups work. Ids count up from 1 in order
 * of registration, so the same content must be registered in the same order to get the same ids.
 */
#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/ordered_map.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace game {

class GameplayAbilityDefinition;
class GameplayEffectDefinition;

// Definitions by id and by asset id. Use GameplayAbilityCatalog and GameplayEffectCatalog.
template <class Definition, class Id>
class GameplayDefinitionCatalog {
public:
    // Throws when sealed, on null and on an asset id already present.
    Id Register(std::shared_ptr<const Definition> definition);
    void Seal() { sealed_ = true; }
    bool IsSealed() const { return sealed_; }
    // Also the highest id given out so far.
    std::int32_t Count() const { return static_cast<std::int32_t>(definitions_.size()); }
    Id Resolve(std::string_view assetId) const;
    // The reference stays good as long as the catalog, which shares ownership and never drops an
    // entry.
    const Definition& Get(Id id) const;

private:
    engine::OrderedMap<std::string, Id> idsByAssetId_;
    std::vector<std::shared_ptr<const Definition>> definitions_;
    bool sealed_ = false;
};

extern template class GameplayDefinitionCatalog<GameplayAbilityDefinition, AbilityRuntimeId>;
extern template class GameplayDefinitionCatalog<GameplayEffectDefinition, EffectRuntimeId>;
using GameplayAbilityCatalog = GameplayDefinitionCatalog<GameplayAbilityDefinition, AbilityRuntimeId>;
using GameplayEffectCatalog = GameplayDefinitionCatalog<GameplayEffectDefinition, EffectRuntimeId>;

// Only names: what a cue shows is the cue service's business.
class GameplayCueCatalog {
public:
    GameplayCueId Register(std::string_view assetId);
    void Seal() { sealed_ = true; }
    bool IsSealed() const { return sealed_; }
    std::int32_t Count() const { return static_cast<std::int32_t>(assetIds_.size()); }
    GameplayCueId Resolve(std::string_view assetId) const;
    // The reference points into a vector, so a later Register may invalidate it.
    const std::string& GetAssetId(GameplayCueId id) const;

private:
    engine::OrderedMap<std::string, GameplayCueId> idsByAssetId_;
    // The name of id n is at n - 1.
    std::vector<std::string> assetIds_;
    bool sealed_ = false;
};

}  // namespace game
