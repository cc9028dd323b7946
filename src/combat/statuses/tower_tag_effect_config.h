#pragma once

#include <cstdint>

#include "core/vocabulary/item_tag.h"
#include "core/vocabulary/unit_property.h"

namespace game {

// What the tags of a tower's neighbours drive.
enum class TowerTagEffectKind : std::uint8_t {
    AttributeModifier,
    AcidPoolDuration,
    LavaPoolDuration,
    SheepKillAttackGrowth,
    BombSheepInfectionChance,
    ManaThresholdMaximumBonus,
    ManaOrbitTrackBonus,
    VeskmanaFreezeMana,
    ManaBloodSawLifesteal,
    HeavyManaDamageFactor,
    HeavyManaKillMana,
    DirectProjectileMagnitude,
    TowerMechanicMagnitude,
    TowerMechanicDualMagnitude,
    LaserTowerMagnitude,
    LaserTowerDualMagnitude,
    IceLavaAreaDualMagnitude,
    ProjectileFrozenDuration,
    ProjectileExecuteChance,
    ProjectilePoisonDamagePercent
};

// A tower's tag effect. With a required stack of 0 it grows with every stack; else it is all or nothing.
struct TowerTagEffectConfig {
    TowerTagEffectKind Kind{};
    EItemTag RequiredTag = EItemTag::None;
    std::int32_t RequiredStack = 0;
    float MagnitudePerStack = 0;
    EItemTag SecondaryRequiredTag = EItemTag::None;
    std::int32_t SecondaryRequiredStack = 0;
    float SecondaryMagnitudePerStack = 0;
    EUnitProperty Property = EUnitProperty::None;
    EPropertyBonusType BonusType = EPropertyBonusType::None;
    // The second magnitude drives something of its own.
    bool HasSecondaryAction = false;
    TowerTagEffectKind SecondaryKind{};
    EUnitProperty SecondaryProperty = EUnitProperty::None;
    EPropertyBonusType SecondaryBonusType = EPropertyBonusType::None;
    // Otherwise a neighbour with either tag is one stack of both parts.
    bool CountRequiredTagsSeparately = false;

    bool HasSecondaryPart() const {
        using enum TowerTagEffectKind;
        return HasSecondaryAction || Kind == TowerMechanicDualMagnitude || Kind == LaserTowerDualMagnitude ||
               Kind == IceLavaAreaDualMagnitude;
    }
};

struct TowerTagEffectStackState {
    std::int32_t PrimaryStack = 0;
    std::int32_t SecondaryStack = 0;
};

}  // namespace game
