/*
 * Refuses a blank stable key when a source is built and folds a whole source into one hash.
 */
#include "combat/ability_system/damage/gameplay_source.h"

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace game {

GameplaySource::GameplaySource(EntityHandle entity_, std::int32_t sourceTypeId_, std::int32_t providerId_,
                               InternedText stableId_)
    : entity(entity_), sourceTypeId(sourceTypeId_), providerId(providerId_), stableId(stableId_) {
    // IsSet is asked first, so the default argument, an unset key, is accepted and its text isn't
    // looked at.
    if (stableId.IsSet() && engine::IsBlank(stableId.Text()))
        engine::ThrowArgument("已提供的逻辑来源键不能为空。", "stableId");
}

std::int32_t GameplaySource::GetHashCode() const {
    std::int32_t hash = entity.worldId;
    hash = CombineHash(hash, entity.index);
    hash = CombineHash(hash, entity.generation);
    hash = CombineHash(hash, sourceTypeId);
    hash = CombineHash(hash, providerId);
    // The key's hash is cut to 32 bits; equal sources still hash alike.
    return CombineHash(hash, static_cast<std::int32_t>(std::hash<InternedText>{}(stableId)));
}

}  // namespace game
