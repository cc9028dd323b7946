#pragma once

#include "combat/ability_system/interned_text.h"
#include "combat/ability_system/values/handles.h"

#include <cstdint>

namespace game {

// Who causes an ability, an effect or a hit.
struct GameplaySource {
    EntityHandle entity;
    std::int32_t sourceTypeId = 0;
    std::int32_t providerId = 0;
    // A persistent key of the source; none for most.
    InternedText stableId;

    GameplaySource() = default;
    // Refuses a stable id that is given but blank.
    GameplaySource(EntityHandle entity, std::int32_t sourceTypeId, std::int32_t providerId,
                   InternedText stableId = {});

    bool operator==(const GameplaySource&) const = default;
    std::int32_t GetHashCode() const;
};

}  // namespace game
