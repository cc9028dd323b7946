#pragma once

#include <cstdint>

namespace game {

// The mechanisms that a tooltip explains in a box of its own.
enum class MechanismExplanationType : std::int32_t {
    Unique,
    Execute,
    Lava,
    Explosion,
    AcidPool,
    ToxicAcidPool,
    PoisonEruption,
    Poisoned,
    Slow,
    Freeze,
    ColdVenom,
    GreaterColdVenom,
    Spike,
    Shield,
    Water,
    Wound,
    Charging,
    Trap,
    Fragile,
    Lifesteal,
    Rage,
    GreaterRage,
    AllPowerful,
    Connector,
    SpecificDirection,
    Weight,
    Seed,
    SpikeFruit,
    GreaterSpikeFruit,
    Fruit,
    Mana,
    Sheep,
    BombSheep,
    IceLava,
    Shadow,
    Guard,
    Mark,
    DmgImmunity,
    Ricochet
};

}  // namespace game
