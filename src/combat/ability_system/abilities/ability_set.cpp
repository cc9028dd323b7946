/*
 * A set holds fixed data; the check walks its abilities and effects against the catalogs and
 * throws at the first entry that does not fit.
 */
#include "combat/ability_system/abilities/ability_set.h"

#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "engine/base/error.h"

namespace game {

GameplayAbilitySet::GameplayAbilitySet(std::string id, std::vector<AbilitySetAbility> abilities,
                                       std::vector<GameplayEffectSpec> effects)
    : id_(std::move(id)), abilities_(std::move(abilities)), effects_(std::move(effects)) {}

void GameplayAbilitySet::Validate(const GameplayCatalogSet& catalogs) const {
    // The result is dropped; the lookup itself is the check.
    for (const AbilitySetAbility& ability : abilities_) catalogs.abilities.Get(ability.definition);
    for (std::size_t i = 0; i < effects_.size(); ++i) {
        const EffectRuntimeId id = effects_[i].effectRuntimeId;
        // Compared with the entries before it. Restoring a save tells the effects of a set apart
        // by this id.
        for (std::size_t earlier = 0; earlier < i; ++earlier)
            if (effects_[earlier].effectRuntimeId == id)
                engine::ThrowArgument("AbilitySet " + id_ + " 重复声明了同一初始效果。");
        const GameplayEffectDefinition& effect = catalogs.effects.Get(id);
        // An instant effect leaves nothing to remove later, and a shared stack could mix in what
        // others applied.
        if (effect.DurationType() == GameplayEffectDurationType::Instant ||
            effect.Stacking().scope != GameplayEffectStackingScope::Independent)
            engine::ThrowArgument("AbilitySet " + id_ + " 的效果 " + effect.AssetId() +
                                  " 必须为独立、可撤销的持续效果。");
    }
}

}  // namespace game
