#pragma once

#include "core/prelude.h"

#include <cstdint>

namespace game {

enum class LootChestType : std::int32_t { Skill, Token };

enum class LootChestSource : std::int32_t {
    DefaultSkill,  // The skill chest of every loot phase.
    DogeExtra,     // A further one, at a given place.
    DefaultToken,
    FixedOptions
};

// Which offer of which chest. It travels with the chest, its panel and its saved form, each with a copy of
// its own, so that the same offer can be drawn again.
struct LootChestSeedContext {
    std::int32_t RunSeed = 0;
    std::int32_t Round = 0;
    std::int32_t ChestSequence = 0;  // Within the loot phase.
    std::int32_t ChestType = 0;      // A LootChestType.
    std::int32_t ChestSource = 0;    // A LootChestSource.
    std::int32_t RerollIndex = 0;    // Raised by each paid reroll.

    LootChestSeedContext Clone() const { return *this; }
    bool operator==(const LootChestSeedContext&) const = default;
};

}  // namespace game
