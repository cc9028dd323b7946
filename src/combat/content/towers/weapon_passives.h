#pragma once

#include "combat/ability_system/flags.h"
#include "combat/content/reader/mechanism_table.h"

// What a tower's weapon leaves behind or does to those whom it hits. Sizes are scales of the area, durations
// and intervals are in seconds.
namespace game {

struct PoisonGunConfiguration {
    std::int32_t poisonGunStack = 0;

    static const MechanismTable<PoisonGunConfiguration>& Table();
};

// The fog of the plague gun.
struct PlagueGunPassiveConfig {
    float radius = 0;
    float duration = 0;

    static const MechanismTable<PlagueGunPassiveConfig>& Table();
};

struct AcidPoolWeaponPassiveConfig {
    bool isToxic = false;
    float scale = 0;
    float tickInterval = 0;
    std::int32_t damage = 0;
    float baseDuration = 0;
    float linkedDurationBonus = 0;
    std::int32_t poisonStacks = 0;
    std::int32_t poolCount = 1;
    // For each so many stacks on the target there are more pools, up to the maximum.
    std::int32_t poisonStacksPerExtraPool = 0;
    std::int32_t extraPoolsPerStep = 0;
    std::int32_t maxExtraPools = std::numeric_limits<std::int32_t>::max();

    float Duration() const { return baseDuration + linkedDurationBonus; }
    // In place of the earlier bonus.
    AcidPoolWeaponPassiveConfig WithLinkedDurationBonus(float bonus) const;

    static const MechanismTable<AcidPoolWeaponPassiveConfig>& Table();
};

struct LavaPoolWeaponPassiveConfig {
    float scale = 0;
    float tickInterval = 0;
    std::int32_t damage = 0;
    float baseDuration = 0;
    float linkedDurationBonus = 0;

    float Duration() const { return baseDuration + linkedDurationBonus; }
    // In place of the earlier bonus.
    LavaPoolWeaponPassiveConfig WithLinkedDurationBonus(float bonus) const;

    static const MechanismTable<LavaPoolWeaponPassiveConfig>& Table();
};

enum class ProjectileStatusPassiveFlags : std::uint16_t {
    None = 0,
    Frozen = 1,
    SlowDown = 2,
    Poison = 4,
    ColdVenom = 8,
    GreaterColdVenom = 16,
    PercentDamageOnPoison = 32,
    WaterPuddleOnFirstHit = 64,
    IceLavaOnFirstHit = 128,
    ExecuteByChance = 256,
};
template <>
inline constexpr bool kIsFlagSet<ProjectileStatusPassiveFlags> = true;

// The statuses that a tower's shots carry. A field counts when its flag is set.
struct ProjectileStatusPassiveConfig {
    ProjectileStatusPassiveFlags flags = ProjectileStatusPassiveFlags::None;
    float frozenDuration = 0;  // below 0: without end
    std::int32_t slowDownStacks = 0;
    float slowDownDuration = 0;
    std::int32_t poisonStacks = 0;
    float poisonDamagePercent = 0;
    // All that follow are at least 0.
    std::int32_t requiredPoisonStacks = 0;
    float areaScale = 0;
    float areaTickInterval = 0;
    std::int32_t areaDamage = 0;
    float areaDuration = 0;
    float areaDurationBonus = 0;
    std::int32_t areaDamageBonus = 0;
    float frozenDurationBonus = 0;
    float executeChance = 0;
    float poisonDamagePercentBonus = 0;

    // In place of the earlier bonuses.
    ProjectileStatusPassiveConfig WithAreaBonuses(float durationBonus, std::int32_t damageBonus) const;
    ProjectileStatusPassiveConfig WithTagBonuses(float frozenDurationAdded, float executeByChance,
                                                 float poisonDamageAdded) const;

    static const MechanismTable<ProjectileStatusPassiveConfig>& Table();
};

// Poison that a shot carries by chance.
struct ProjectilePoisonChanceConfig {
    float chancePercent = 0;
    std::int32_t stacks = 0;
};

}  // namespace game
