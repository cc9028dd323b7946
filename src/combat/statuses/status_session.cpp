#include "combat/statuses/status_session.h"

#include "combat/ability_system/abilities/ability_context.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/values/service_set.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/gameplay_ability_owner_resolver.h"
#include "combat/statuses/poison_gameplay_service.h"
#include "combat/statuses/stable_gameplay_provider_id.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_persistence_binding.h"

namespace game {

AbilitySystemComponent* StatusSession::Ensure(SceneObject* object) const {
    return object && isActive() ? ensureAbilitySystem(object) : nullptr;
}

EntityHandle StatusSession::EnsureEntity(SceneObject* object) const {
    const AbilitySystemComponent* system = Ensure(object);
    return system ? system->Owner() : EntityHandle();
}

AbilitySystemComponent* StatusSession::EnsureEnemy(EnemyBase* enemy) const {
    if (!enemy || !isActive()) return nullptr;
    if (AbilitySystemComponent* live = Find(enemy)) return live;
    // Registering again would give a dying enemy a new life, and make it forget the wounds it died with. One
    // that went back to its pool alive has no numbers either, though its shots may still be on their way.
    if (enemy->IsDead() || enemy->Persistence()->IsRetired()) return nullptr;
    registerEnemy(enemy);
    return Find(enemy);
}

AbilitySystemComponent* StatusSession::Find(const SceneObject* object) const {
    if (!object || !isActive()) return nullptr;
    return world.Entities().TryGetAbilitySystem(entityMap.GetEntity(object));
}

AbilitySystemComponent* StatusSession::Find(const EnemyBase* enemy) const {
    return enemy ? Find(&enemy->Object()) : nullptr;
}

bool StatusSession::IsCurrent(const SceneObject* object, EntityHandle entity) const {
    return object && entity.IsValid() && isActive() && entityMap.GetEntity(object) == entity;
}

GameplaySource StatusSession::SourceOf(EntityHandle entity) const {
    return {entity, sourceTypes.GetSourceTypeId(entity), 0};
}

GameplaySource StatusSession::SourceForKey(EntityHandle entity, std::string_view key) const {
    return {entity, sourceTypes.GetSourceTypeId(entity), StableGameplayProviderId::Resolve(key)};
}

GameplaySource StatusSession::TowerSource(const TowerBase& tower, EntityHandle entity) const {
    const std::string& contentId = tower.Data() ? tower.ContentId() : tower.SpecifiedID();
    return {entity, sourceTypes.RegisterSource(entity, contentId), 0};
}

double StatusSession::Time() const {
    return world.Clock().Time();
}

EntityWithData* GameplayAbilityOwnerResolver::Resolve(const AbilitySystemComponent* abilitySystem) {
    if (!abilitySystem) return nullptr;
    const auto* map =
        dynamic_cast<const GameplayEntityMap*>(abilitySystem->World().Services().entityLifecycle.get());
    const SceneObject* object = map ? map->TryGetObject(abilitySystem->Owner()) : nullptr;
    return object ? object->TryGet<EntityWithData>() : nullptr;
}

EntityWithData* GameplayAbilityOwnerResolver::Resolve(const AbilityContext& context) {
    return Resolve(context.abilitySystem.get());
}

}  // namespace game
