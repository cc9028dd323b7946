#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

enum class ManaMechanicKind : std::uint8_t {
    MagFlowGun,
    MagPolestar,
    MagVortexCannon,
    VeskmanaStorm,
    ManaBloodSaw,
    HeavyManaGun,
    AstralAegis
};

// How a tower earns mana, and what its mana does for it.
struct ManaMechanicConfiguration {
    ManaMechanicKind kind{};
    std::int32_t killMana = 0;
    std::int32_t manaPerTrack = 0;
    std::int32_t armorPerTrack = 0;
    std::int32_t trackPerStep = 0;
    std::int32_t maximumTrackBonus = 0;
    float freezeDuration = 0;  // seconds
    std::int32_t manaOnFreeze = 0;
    std::int32_t manaThreshold = 0;
    float thresholdPercentPerStep = 0;
    std::int32_t lifestealStack = 0;
    std::int32_t woundStack = 0;
    std::int32_t overhealUnit = 0;
    std::int32_t manaOnOverheal = 0;
    float fixedWeight = 0;
    float weightUnitForAttack = 0;
    float attackPerWeightStep = 0;
    float weightPerManaStep = 0;
    std::int32_t weightDuration = 0;
    float weightDamageFactor = 0;

    // Its bullets circle it on tracks.
    bool SendsBulletsRound() const;
    static const MechanismTable<ManaMechanicConfiguration>& Table();
};

enum class ManaWeaponKind : std::uint8_t {
    RamsHornMagicGun,
    ShepherdsWhisper,
    MutationBlaster,
    ArcaneFissionBlaster
};

// What each threshold of mana adds to a weapon that makes sheep.
struct ManaWeaponConfiguration {
    ManaWeaponKind kind{};
    std::int32_t manaThreshold = 0;
    float bonusPerThreshold = 0;
    float maximumBonus = 0;
    float sheepDamageMultiplier = 0;
    float sheepAttackPerKill = 0;
    std::int32_t manaOnSheepHit = 0;
    float bombSheepDamagePercent = 0;
    float bombSheepExplosionRadius = 0;

    static const MechanismTable<ManaWeaponConfiguration>& Table();
};

}  // namespace game
