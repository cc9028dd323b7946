/*
 * Checks that the ids inside effect and ability definitions exist in the set's catalogs, then
 * closes all catalogs together. Sealing walks the effects, then the abilities, and looks up what
 * each one names. A failed lookup throws, and the error is wrapped with the asset id of the
 * definition at fault.
 */
#include "combat/ability_system/definitions/catalog_set.h"

#include "combat/ability_system/definitions/ability_definition.h"
#include "combat/ability_system/definitions/active_effect.h"
#include "combat/ability_system/definitions/effect_definition.h"
#include "engine/base/text.h"

namespace game {
namespace {

// The cast gives null both for no factory and for one whose states aren't saved, so these pass. A
// factory that does save needs an id that isn't blank and a version of at least 1.
void ValidatePersistence(const ICustomEffectStateFactory* factory) {
    const auto* persistence = dynamic_cast<const ICustomEffectStatePersistence*>(factory);
    if (persistence &&
        (engine::IsBlank(persistence->PersistenceId()) || persistence->PersistenceVersion() < 1))
        engine::ThrowArgument("领域状态编码器 ID 或版本无效。");
}

void Validate(const GameplayCatalogSet& set, const GameplayEffectDefinition& effect) {
    for (const GameplayTagQuery* query : {&effect.ApplicationRequirements(), &effect.OngoingRequirements(),
                                          &effect.RemovalRequirements(), &effect.BlockedByTags()})
        query->Validate(set.tags);
    for (const auto tags : {effect.EffectTags(), effect.GrantedTags(), effect.ImmunityTags()})
        for (const GameplayTagId tag : tags) set.tags.ValidateId(tag);
    for (const AttributeModifierDefinition& modifier : effect.Modifiers())
        set.attributes.Get(modifier.attribute);
    const GameplayEffectCueSet& cues = effect.Cues();
    // An effect may leave cues out, so invalid ids are skipped. For the others the name is thrown
    // away: the call is made because it throws on an unknown id.
    for (const GameplayCueId cue : {cues.added, cues.stackChanged, cues.periodic, cues.removed})
        if (cue.IsValid()) set.cues.GetAssetId(cue);
    ValidatePersistence(effect.CustomStateFactory());
}

void Validate(const GameplayCatalogSet& set, const GameplayAbilityDefinition& ability) {
    ability.RequiredTags().Validate(set.tags);
    ability.BlockedByTags().Validate(set.tags);
    for (const GameplayTagQuery& query : ability.CancellationQueries()) query.Validate(set.tags);
    for (const GameplayTagId tag : ability.ExecutionGrantedTags()) set.tags.ValidateId(tag);
    for (const GameplayAbilityCost& cost : ability.Costs()) {
        // The two kinds of attribute live in separate catalogs, so the same number can be valid in
        // one and unknown in the other.
        if (cost.IsInteger())
            set.integerAttributes.GetName(cost.integerAttribute);
        else
            set.attributes.Get(cost.attribute);
    }
    if (ability.CooldownEffect().IsValid()) set.effects.Get(ability.CooldownEffect());
}

// Id can't be deduced from the arguments, so callers name both types. The type of the definition
// picks the Validate overload.
template <class Catalog, class Id>
void ValidateAll(const GameplayCatalogSet& set, const Catalog& catalog, const char* message) {
    // Catalog ids run from 1 to Count, without gaps.
    for (std::int32_t i = 1; i <= catalog.Count(); ++i) {
        const auto& definition = catalog.Get(Id(i));
        try {
            Validate(set, definition);
        } catch (...) {
            // The original error is kept as the inner one, since the new message only tells which
            // definition failed.
            throw engine::Error(engine::ErrorKind::InvalidOperation, message + definition.AssetId(), {},
                                {std::current_exception()});
        }
    }
}

}  // namespace

void GameplayCatalogSet::ValidateReferences() const {
    ValidateAll<GameplayEffectCatalog, EffectRuntimeId>(*this, effects, "Effect 加载依赖无效：");
    ValidateAll<GameplayAbilityCatalog, AbilityRuntimeId>(*this, abilities, "Ability 加载依赖无效：");
}

bool GameplayCatalogSet::IsSealed() const {
    return tags.IsSealed() && attributes.IsSealed() && integerAttributes.IsSealed() && abilities.IsSealed() &&
           effects.IsSealed() && cues.IsSealed() && effectConfigs.IsSealed();
}

void GameplayCatalogSet::Seal() {
    // Has to come before the first Seal: a sealed catalog can't be opened again, so a late failure
    // would leave the set half closed and beyond repair.
    ValidateReferences();
    tags.Seal();
    attributes.Seal();
    integerAttributes.Seal();
    abilities.Seal();
    effects.Seal();
    cues.Seal();
    effectConfigs.Seal();
}

}  // namespace game
