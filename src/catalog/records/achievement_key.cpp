#include "catalog/records/achievement_key.h"

#include "core/prelude.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_ENUM(AchievementKey)
    .Value("None", AchievementKey::None)
    .Value("FirstPassNight", AchievementKey::FirstPassNight)
    .Value("FirstVictory", AchievementKey::FirstVictory)
    .Value("Kill5000Enemies", AchievementKey::Kill5000Enemies)
    .Value("Spend1000Gold", AchievementKey::Spend1000Gold)
    .Value("CraftLegendary", AchievementKey::CraftLegendary)
    .Value("NoDamageVictory", AchievementKey::NoDamageVictory)
    .Value("MagicWandVictory", AchievementKey::MagicWandVictory)
    .Value("SwordVictory", AchievementKey::SwordVictory)
    .Value("SellLowDurability", AchievementKey::SellLowDurability)
    .Value("TotalCombine50", AchievementKey::TotalCombine50)
    .Value("Has10Skills", AchievementKey::Has10Skills)
    .Value("HighArmor999", AchievementKey::HighArmor999)
    .Value("WallAbsorb5000", AchievementKey::WallAbsorb5000)
    .Value("NoEmptySpace", AchievementKey::NoEmptySpace)
    .Value("OneShotTenKills", AchievementKey::OneShotTenKills)
    .Value("ManyBullets150", AchievementKey::ManyBullets150)
    .Value("ThornDamage1000OneTime", AchievementKey::ThornDamage1000OneTime)
    .Value("ExplosionKills15", AchievementKey::ExplosionKills15)
    .Value("HighPoison200", AchievementKey::HighPoison200)
    .Value("FreezeMany30", AchievementKey::FreezeMany30)
    .Value("FastKillBoss10s", AchievementKey::FastKillBoss10s)
    .Value("HighDamage1000", AchievementKey::HighDamage1000)
    .Value("HighDamage3000", AchievementKey::HighDamage3000)
    .Value("SingleWeaponLastWave", AchievementKey::SingleWeaponLastWave)
    .Value("NeverLeaveDragon", AchievementKey::NeverLeaveDragon)
    .Value("BrokenItemsClear", AchievementKey::BrokenItemsClear)
    .Value("WrenchRepair1000", AchievementKey::WrenchRepair1000)
    .Value("NoRerollVictory", AchievementKey::NoRerollVictory)
    .Value("CommonOnlyVictory", AchievementKey::CommonOnlyVictory);

}  // namespace game
