/*
 * Stores ability and effect definitions and cue names, and finds them by number or by asset id.
 * Registering adds to a map from asset id to number and to a vector in which number n sits at n -
 * 1. Resolve reads the map, Get and GetAssetId read the vector. Sealing stops registration but not
 * lookups.
 */
#include "combat/ability_system/definitions/definition_catalogs.h"

#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "engine/base/error.h"
#include "engine/base/text.h"

namespace game {
namespace {

// Names the kind of definition in the error messages of the shared template.
template <class Definition>
constexpr const char* kKind = "";
template <>
constexpr const char* kKind<GameplayAbilityDefinition> = "Ability";
template <>
constexpr const char* kKind<GameplayEffectDefinition> = "GameplayEffect";

[[noreturn]] void ThrowNotFound(const std::string& message) {
    throw engine::Error(engine::ErrorKind::KeyNotFound, message);
}

}  // namespace

template <class Definition, class Id>
Id GameplayDefinitionCatalog<Definition, Id>::Register(std::shared_ptr<const Definition> definition) {
    const std::string kind = kKind<Definition>;
    // Comes first, so a sealed catalog gives this error even for a null or duplicate definition.
    if (sealed_)
        engine::ThrowInvalidOperation((std::is_same_v<Definition, GameplayAbilityDefinition>
                                           ? "GameplayAbilityCatalog"
                                           : "GameplayEffectCatalog") +
                                      std::string(" 已封存。"));
    if (!definition) engine::ThrowArgumentNull("definition");
    // The first definition gets 1, so 0 is never handed out.
    const Id id(Count() + 1);
    // Must succeed before the vector grows: a duplicate throws here, and the next free id stays
    // the same.
    if (!idsByAssetId_.TryAdd(definition->AssetId(), id))
        engine::ThrowInvalidOperation("重复的 " + kind + " AssetId：" + definition->AssetId());
    definitions_.push_back(std::move(definition));
    return id;
}

template <class Definition, class Id>
Id GameplayDefinitionCatalog<Definition, Id>::Resolve(std::string_view assetId) const {
    if (const Id* id = idsByAssetId_.Find(assetId)) return *id;
    // Never returns, which is why no value follows it.
    ThrowNotFound(kKind<Definition> + std::string(" 未注册：") + std::string(assetId));
}

template <class Definition, class Id>
const Definition& GameplayDefinitionCatalog<Definition, Id>::Get(Id id) const {
    // With two entries, 1 and 2 pass and read slots 0 and 1; 0, 3 and negative ids throw.
    if (id.value < 1 || id.value > Count()) engine::ThrowOutOfRange("id");
    return *definitions_[static_cast<std::size_t>(id.value) - 1];
}

// The template's bodies are in this source file, so other files can link only against the
// instantiations made here. A further kind of definition needs a line here and an extern one in
// the header.
template class GameplayDefinitionCatalog<GameplayAbilityDefinition, AbilityRuntimeId>;
template class GameplayDefinitionCatalog<GameplayEffectDefinition, EffectRuntimeId>;

GameplayCueId GameplayCueCatalog::Register(std::string_view assetId) {
    if (sealed_) engine::ThrowInvalidOperation("GameplayCueCatalog 已封存。");
    // Cues arrive as bare text, so blank names are caught here; definitions have had theirs
    // checked when they were built.
    if (engine::IsBlank(assetId)) engine::ThrowArgument("Cue AssetId 不能为空。", "assetId");
    const GameplayCueId id(Count() + 1);
    if (!idsByAssetId_.TryAdd(std::string(assetId), id))
        engine::ThrowInvalidOperation("重复的 Cue AssetId：" + std::string(assetId));
    assetIds_.emplace_back(assetId);
    return id;
}

GameplayCueId GameplayCueCatalog::Resolve(std::string_view assetId) const {
    if (const GameplayCueId* id = idsByAssetId_.Find(assetId)) return *id;
    ThrowNotFound("Gameplay Cue 未注册：" + std::string(assetId));
}

const std::string& GameplayCueCatalog::GetAssetId(GameplayCueId id) const {
    if (id.value < 1 || id.value > Count()) engine::ThrowOutOfRange("id");
    return assetIds_[static_cast<std::size_t>(id.value) - 1];
}

}  // namespace game
