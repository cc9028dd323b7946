#pragma once

#include "combat/content/obstacles/coating_configuration.h"
#include "combat/statuses/gameplay_status_catalog.h"
#include "mechanics/genes/mana_catalog.h"
#include "mechanics/towers/sheep_catalog_definitions.h"

#include <memory>

namespace game {

class GameplayAbilitySystemWorld;
class GameplayEntityMap;
class LightPhysicsQueries;
class LinkedProjectileBindingBridge;
class TimedSkillProjectionService;

// What a session is built on: the ability system's world, the ids of all that is registered in it, and the
// few services that the registered abilities and effects call.
struct CombatSessionContent {
    // Registers the game's abilities and effects, and makes their world.
    static CombatSessionContent Build(LightPhysicsQueries* projectileQueries);

    std::shared_ptr<PoisonGameplayService> poisonService;
    std::shared_ptr<GameplayStatusHostService> statusService;
    std::shared_ptr<ProjectileStatusService> projectileStatuses;
    std::shared_ptr<TimedSkillProjectionService> timedSkillProjections;
    std::shared_ptr<LinkedProjectileBindingBridge> linkedProjectileBindingBridge;

    std::shared_ptr<const CombatAttributeSchema> combatAttributes;
    PoisonGameplayDefinitions poisonDefinitions;
    ManaCatalog manaDefinitions;
    ManaGeneRuntimeDefinitions manaGeneDefinitions;
    SheepCatalogDefinitions sheepDefinitions;
    GameplayStatusCatalog statusDefinitions;
    std::shared_ptr<const CoatingRuntimeConfigurationCatalog> coatingDefinitions;
    LightPhysicsQueries* projectileQueries = nullptr;

    std::shared_ptr<GameplayEntityMap> entityMap;
    // Last, so that it ends before everything that its effects call.
    std::shared_ptr<GameplayAbilitySystemWorld> world;
};

}  // namespace game
