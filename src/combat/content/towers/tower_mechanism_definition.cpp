#include "combat/content/towers/tower_mechanism_definition.h"

#include "combat/content/reader/configuration_snapshot.h"
#include "combat/content/rules/linked_rule_tables.h"

namespace game {

bool TowerRuntimeRules::IsLifecycleFree(std::string_view contentId) {
    static constexpr std::string_view kIds[] = {
        "T_Revolver",     "T_Pistol",       "T_ChargeGun",           "T_ShotGun",      "T_SniperGun",
        "T_MetalTorrent", "T_SapphireWall", "T_SapphireWall_Extend", "T_DoublePistol", "T_Gatling",
        "T_FireGun",      "T_BurstRifle",   "T_PoisonMiniGun",       "T_AK47"};
    return std::find(std::begin(kIds), std::end(kIds), contentId) != std::end(kIds);
}

bool TowerMechanismDefinition::TryParse(std::string_view contentId, std::string_view mechanismText,
                                        TowerMechanismDefinition& definition) {
    const auto snapshot = CombatConfigurationSnapshot::Parse(std::string(contentId), mechanismText);
    return TryParse(contentId, snapshot.Values(), definition);
}

bool TowerMechanismDefinition::TryParse(std::string_view contentId, MechanismValues values,
                                        TowerMechanismDefinition& definition) {
    bool hasAny = false;
    const auto read = [&](auto& part, const auto& table) {
        part = table.TryRead(contentId, values);
        hasAny |= part.has_value();
    };
    // Of several values that don't fit, the first in this order is told.
    TowerMechanismDefinition parsed;
    parsed.contentId = contentId;
    read(parsed.poisonGun, PoisonGunConfiguration::Table());
    read(parsed.plagueGun, PlagueGunPassiveConfig::Table());
    read(parsed.acidPoolWeapon, AcidPoolWeaponPassiveConfig::Table());
    read(parsed.lavaPoolWeapon, LavaPoolWeaponPassiveConfig::Table());
    read(parsed.projectileStatus, ProjectileStatusPassiveConfig::Table());
    read(parsed.sheepWeapon, SheepWeaponConfiguration::Table());
    read(parsed.manaWeapon, ManaWeaponConfiguration::Table());
    read(parsed.manaMechanic, ManaMechanicConfiguration::Table());
    read(parsed.towerMechanic, TowerMechanicConfiguration::Table());
    read(parsed.laserTower, LaserTowerConfiguration::Table());
    read(parsed.directTowerProjectile, DirectTowerProjectileRules());
    parsed.hasLifecycleFreeTowerMechanic = TowerRuntimeRules::IsLifecycleFree(contentId);
    read(parsed.trap, TrapTowerConfiguration::Table());
    read(parsed.guard, GuardTowerConfiguration::Table());
    read(parsed.connector, ConnectorTowerConfiguration::Table());
    definition = std::move(parsed);
    return hasAny || definition.hasLifecycleFreeTowerMechanic;
}

std::vector<const MechanismFamily*> TowerMechanismDefinition::Families() {
    return {&PoisonGunConfiguration::Table(),        &PlagueGunPassiveConfig::Table(),
            &AcidPoolWeaponPassiveConfig::Table(),   &LavaPoolWeaponPassiveConfig::Table(),
            &ProjectileStatusPassiveConfig::Table(), &SheepWeaponConfiguration::Table(),
            &ManaWeaponConfiguration::Table(),       &ManaMechanicConfiguration::Table(),
            &TowerMechanicConfiguration::Table(),    &LaserTowerConfiguration::Table(),
            &DirectTowerProjectileRules(),           &TrapTowerConfiguration::Table(),
            &GuardTowerConfiguration::Table(),       &ConnectorTowerConfiguration::Table()};
}

}  // namespace game
