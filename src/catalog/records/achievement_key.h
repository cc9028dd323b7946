#pragma once

#include <cstdint>

namespace game {

// The achievements. Records, files and texts know them by these names.
enum class AchievementKey : std::int32_t {
    None,
    FirstPassNight,
    FirstVictory,
    Kill5000Enemies,
    Spend1000Gold,
    CraftLegendary,
    NoDamageVictory,
    MagicWandVictory,
    SwordVictory,
    SellLowDurability,
    TotalCombine50,
    Has10Skills,
    HighArmor999,
    WallAbsorb5000,
    NoEmptySpace,
    OneShotTenKills,
    ManyBullets150,
    ThornDamage1000OneTime,
    ExplosionKills15,
    HighPoison200,
    FreezeMany30,
    FastKillBoss10s,
    HighDamage1000,
    HighDamage3000,
    SingleWeaponLastWave,
    NeverLeaveDragon,
    BrokenItemsClear,
    WrenchRepair1000,
    NoRerollVictory,
    CommonOnlyVictory,
};

}  // namespace game
