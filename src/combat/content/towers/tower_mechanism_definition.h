#pragma once

#include "combat/content/rules/linked_rules.h"
#include "combat/content/towers/laser_tower_configuration.h"
#include "combat/content/towers/mana_configuration.h"
#include "combat/content/towers/sheep_configuration.h"
#include "combat/content/towers/station_configurations.h"
#include "combat/content/towers/tower_mechanic_configuration.h"
#include "combat/content/towers/weapon_passives.h"

namespace game {

struct TowerRuntimeRules {
    // Plain guns and walls: they read no values, yet have a life in combat like the others.
    static bool IsLifecycleFree(std::string_view contentId);
};

// Everything special about one tower: each part belongs to one combat service, and most towers have one or
// two.
struct TowerMechanismDefinition {
    std::string contentId;
    std::optional<PoisonGunConfiguration> poisonGun;
    std::optional<PlagueGunPassiveConfig> plagueGun;
    std::optional<AcidPoolWeaponPassiveConfig> acidPoolWeapon;
    std::optional<LavaPoolWeaponPassiveConfig> lavaPoolWeapon;
    std::optional<ProjectileStatusPassiveConfig> projectileStatus;
    std::optional<SheepWeaponConfiguration> sheepWeapon;
    std::optional<ManaWeaponConfiguration> manaWeapon;
    std::optional<ManaMechanicConfiguration> manaMechanic;
    std::optional<TowerMechanicConfiguration> towerMechanic;
    std::optional<LaserTowerConfiguration> laserTower;
    // Rules for the tower's own shots.
    std::optional<LinkedProjectileRuleSet> directTowerProjectile;
    bool hasLifecycleFreeTowerMechanic = false;
    std::optional<TrapTowerConfiguration> trap;
    std::optional<GuardTowerConfiguration> guard;
    std::optional<ConnectorTowerConfiguration> connector;

    // Whether there is any part. Values that don't fit are an argument error, and `definition` stays as it
    // was.
    static bool TryParse(std::string_view contentId, std::string_view mechanismText,
                         TowerMechanismDefinition& definition);
    static bool TryParse(std::string_view contentId, MechanismValues values,
                         TowerMechanismDefinition& definition);

    // All that may read a tower's values, in the order in which they do.
    static std::vector<const MechanismFamily*> Families();
};

}  // namespace game
