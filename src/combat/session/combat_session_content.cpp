/*
 * Builds the content a combat session starts from. Build makes the plain services first, since
 * RegisterDefinitions hands them to the registrations that fill one shared catalog set. That set
 * is sealed before the cue service and the world are made from it. The world needs a service set,
 * the entity map needs the world, and the combat service needs the map, so the set goes to the
 * world with its combat entry still empty and gets it as the last step.
 */
#include "combat/session/combat_session_content.h"

#include "combat/ability_system/definitions/catalog_set.h"
#include "combat/ability_system/values/engine_services.h"
#include "combat/ability_system/values/system_options.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_combat_service.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_cue_service.h"
#include "combat/statuses/gameplay_status_host_service.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/projectile_status_service.h"
#include "combat/statuses/status_runtime_service.h"
#include "combat/unit_state/schema/combat_attribute_schema.h"
#include "mechanics/links/linked_projectile_binding_bridge.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "skills/services/timed_skill_projection_service.h"

namespace game {
namespace {

// Many small units: a wave has hundreds, and most carry one or two effects.
constexpr GameplaySystemOptions kWorldOptions{
    .initialEntityCapacity = 256,
    .initialAbilityCapacityPerEntity = 4,
    .initialExecutionCapacityPerEntity = 2,
    .initialEffectCapacityPerEntity = 8,
    .initialModifierCapacityPerEntity = 8,
    .initialEventListenerCapacityPerEntity = 8,
    .initialCueCapacityPerEntity = 4,
    .initialSchedulerCapacity = 512,
    .initialCommandCapacity = 128,
    .maxScheduledCallbacksPerTick = 2048,
};
constexpr std::int32_t kHitsInFlight = 64;

// Ids are handed out in the order of these lines.
void RegisterDefinitions(CombatSessionContent& c, const std::shared_ptr<GameplayCatalogSet>& set) {
    GameplayCatalogSet& catalogs = *set;
    c.combatAttributes = std::make_shared<CombatAttributeSchema>(set);
    // The results feed later lines: combatAttributes goes into the mana and status registrations,
    // poisonDefinitions into the status one. Moving a line up can hand an empty value on, and it
    // shifts the ids as well.
    c.poisonDefinitions =
        GameplayCatalogRegistration::RegisterDefinitions(catalogs, *c.poisonService, *c.statusService);
    c.manaDefinitions = ManaCatalog::Register(catalogs, *c.combatAttributes);
    c.manaGeneDefinitions = {GameplayCatalogRegistration::RegisterManaGeneGameplayDefinitions(catalogs)};
    c.sheepDefinitions = SheepCatalogDefinitions::Register(catalogs);
    LinkedAbilityRegistration::Register(catalogs, c.linkedProjectileBindingBridge);
    TowerMechanicRuntimeService::RegisterTowerMechanicGameplayDefinitions(catalogs);
    c.statusDefinitions = StatusRuntimeService::RegisterStatusDefinitions(
        catalogs, *c.statusService, *c.combatAttributes, c.poisonDefinitions, *c.projectileStatuses,
        *c.timedSkillProjections);
    // Closes the set after the last registration, so a new registration belongs above this line.
    catalogs.Seal();
}

}  // namespace

CombatSessionContent CombatSessionContent::Build(LightPhysicsQueries* projectileQueries) {
    CombatSessionContent content;
    // A plain pointer without ownership: the caller must keep the queries alive for as long as the
    // content uses them.
    content.projectileQueries = projectileQueries;
    content.poisonService = std::make_shared<PoisonGameplayService>();
    content.statusService = std::make_shared<GameplayStatusHostService>();
    content.projectileStatuses = std::make_shared<ProjectileStatusService>();
    content.timedSkillProjections = std::make_shared<TimedSkillProjectionService>();
    content.linkedProjectileBindingBridge = std::make_shared<LinkedProjectileBindingBridge>();

    const auto catalogs = std::make_shared<GameplayCatalogSet>();
    RegisterDefinitions(content, catalogs);
    content.coatingDefinitions =
        std::make_shared<CoatingRuntimeConfigurationCatalog>(CoatingRuntimeConfigurationCatalog::Build());

    const auto cues = std::make_shared<GameplayCueService>(catalogs->cues);
    const auto services = std::make_shared<GameplayServiceSet>();
    services->clock = std::make_shared<EngineGameplayClock>();
    services->cues = cues;
    content.world = GameplayAbilitySystemWorld::Create(
        catalogs, services, std::make_shared<GameplaySystemOptions>(kWorldOptions));
    content.entityMap = GameplayEntityMap::Create(*content.world);
    // The cue service has to exist before the world and the map only after it, so the two are
    // joined here.
    cues->Attach(content.entityMap.get());
    // Fills the same set object that Create was given above. Code placed between Create and this
    // line must not count on services->combat.
    services->combat = std::make_shared<GameplayCombatService>(*content.entityMap, kHitsInFlight);
    return content;
}

}  // namespace game
