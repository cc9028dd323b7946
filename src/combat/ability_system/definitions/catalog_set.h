#pragma once

#include "combat/ability_system/attributes/attribute_catalog.h"
#include "combat/ability_system/attributes/integer_attribute_catalog.h"
#include "combat/ability_system/definitions/definition_catalogs.h"
#include "combat/ability_system/definitions/effect_config_store.h"
#include "combat/ability_system/tags/tag_catalog.h"

namespace game {

// Everything that a world can name. Filled by the content, sealed once, then only read: ids stay as they are.
class GameplayCatalogSet {
public:
    GameplayCatalogSet() = default;
    GameplayCatalogSet(const GameplayCatalogSet&) = delete;
    GameplayCatalogSet& operator=(const GameplayCatalogSet&) = delete;

    GameplayTagCatalog tags;
    GameplayAttributeCatalog attributes;
    GameplayIntegerAttributeCatalog integerAttributes;
    GameplayAbilityCatalog abilities;
    GameplayEffectCatalog effects;
    GameplayCueCatalog cues;
    GameplayEffectConfigStore effectConfigs;

    bool IsSealed() const;
    // Checks that definitions name only what exists. The first that doesn't is reported, and nothing is
    // sealed.
    void Seal();

private:
    void ValidateReferences() const;
};

}  // namespace game
