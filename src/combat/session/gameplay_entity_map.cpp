/*
 * Links scene objects and entities in both directions: one table leads from object ids to
 * entities, the other from an entity to its root, the root's components and its alias ids. Every
 * change must keep the two in step, so that each alias id in the second table also has its entry
 * in the first. Hits on a root or an alias lead to the same entity, and lookups by entity answer
 * from components gathered when the root was bound.
 */
#include "combat/session/gameplay_entity_map.h"

#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "engine/scene/object.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"

#include <algorithm>

namespace game {

// The world's services share ownership of the map, so it lives on there even if the caller drops
// the result.
std::shared_ptr<GameplayEntityMap> GameplayEntityMap::Create(GameplayAbilitySystemWorld& world) {
    auto map = std::make_shared<GameplayEntityMap>(world);
    world.Services().entityLifecycle = map;
    return map;
}

GameplayEntityMap::GameplayEntityMap(GameplayAbilitySystemWorld& world) : world_(world) {
    constexpr std::size_t kUsualUnitCount = 256;
    entitiesByObjectId_.reserve(kUsualUnitCount);
    entities_.reserve(kUsualUnitCount);
}

// The strict way in: an object or entity that is already bound is an error, where RebindRoot would
// replace the entity's old binding.
void GameplayEntityMap::RegisterRoot(SceneObject* object, EntityHandle entity) {
    if (!object || !world_.Entities().IsValid(entity)) ThrowArgument("只能登记有效的场景对象与实体句柄。");
    if (entitiesByObjectId_.contains(object->InstanceId()) || entities_.contains(entity))
        ThrowInvalidOperation("场景对象或实体句柄已经绑定。");
    RebindRoot(object, entity);
}

void GameplayEntityMap::RegisterAlias(SceneObject* object, EntityHandle entity) {
    const auto found = entities_.find(entity);
    if (!object || !world_.Entities().IsValid(entity) || found == entities_.end())
        ThrowArgument("必须先登记有效实体的根对象再登记别名。");
    // emplace does not overwrite, so an object already known is refused, even when it belongs to
    // this same entity.
    if (!entitiesByObjectId_.emplace(object->InstanceId(), entity).second)
        ThrowArgument("An item with the same key has already been added.");
    // Recorded with the entity too, or UnregisterEntity would leave this id behind.
    found->second.AliasIds.push_back(object->InstanceId());
}

// Replaces the whole binding of an entity. All argument and ownership checks come before the first
// change, so a refused call leaves the old binding as it was.
void GameplayEntityMap::RebindRoot(SceneObject* root, EntityHandle entity,
                                   std::span<const Ref<SceneObject>> aliases) {
    if (!root || !world_.Entities().IsValid(entity)) ThrowArgument("宿主绑定需要有效根对象与实体。");
    std::vector<std::int32_t> aliasIds;
    for (const Ref<SceneObject>& alias : aliases) {
        // Empty entries and the root itself are skipped; the root gets its own entry below.
        if (!alias || alias == root) continue;
        if (std::ranges::count(aliasIds, alias.Id()) > 0) ThrowArgument("宿主别名重复。");
        aliasIds.push_back(alias.Id());
    }
    // An id already bound to this entity is allowed, so a former alias may become the root.
    const auto belongsToAnother = [&](std::int32_t id) {
        const auto found = entitiesByObjectId_.find(id);
        return found != entitiesByObjectId_.end() && found->second != entity;
    };
    if (belongsToAnother(root->InstanceId()) || std::ranges::any_of(aliasIds, belongsToAnother))
        ThrowInvalidOperation("宿主或别名属于其他逻辑实体。");

    // Drops the ids of the old binding first. Going from root 10 with alias 11 to root 11 without
    // aliases, id 10 would otherwise still lead to the entity.
    UnregisterEntity(entity);
    entitiesByObjectId_[root->InstanceId()] = entity;
    for (const std::int32_t id : aliasIds) entitiesByObjectId_[id] = entity;
    // The components are looked up once, here. One added to the root later is not seen until the
    // entity is bound again.
    entities_[entity] = {.Root = root,
                         .Damageable = root->TryGet<IDamageable>(),
                         .Tower = root->TryGet<TowerBase>(),
                         .Enemy = root->TryGet<EnemyBase>(),
                         .Gene = root->TryGet<GeneBase>(),
                         .LightBody = root->TryGet<LightBody2D>(),
                         .MovementLock = root->TryGet<IGameplayMovementLock>(),
                         .AliasIds = std::move(aliasIds)};
}

// Acts only while the given object is still the root. A former owner that releases late thus
// cannot remove the binding of its successor.
bool GameplayEntityMap::DetachRoot(const SceneObject* expectedRoot, EntityHandle entity) {
    const EntityComponents* bound = Find(entity);
    if (!bound || !expectedRoot || bound->Root.Id() != expectedRoot->InstanceId()) return false;
    UnregisterEntity(entity);
    return true;
}

// A root takes the entire entity with it, aliases included; for an alias DetachRoot returns false
// and only that one id goes.
void GameplayEntityMap::UnregisterObject(const SceneObject* object) {
    const EntityHandle entity = GetRegisteredEntity(object);
    if (entity.IsValid() && !DetachRoot(object, entity)) RemoveObjectId(entity, object->InstanceId());
}

// Unknown entities are ignored. The ids are erased first because they are read from the record
// that the last line destroys.
void GameplayEntityMap::UnregisterEntity(EntityHandle entity) {
    const auto found = entities_.find(entity);
    if (found == entities_.end()) return;
    entitiesByObjectId_.erase(found->second.Root.Id());
    for (const std::int32_t id : found->second.AliasIds) entitiesByObjectId_.erase(id);
    entities_.erase(found);
}

void GameplayEntityMap::RemoveObjectId(EntityHandle entity, std::int32_t objectId) {
    entitiesByObjectId_.erase(objectId);
    if (const auto found = entities_.find(entity); found != entities_.end())
        std::erase(found->second.AliasIds, objectId);
}

// Gives an empty handle once the world no longer knows the entity, even if the object is still
// registered. Removal uses GetRegisteredEntity instead, so that entries of ended entities can
// still be found.
EntityHandle GameplayEntityMap::GetEntity(const SceneObject* object) const {
    const EntityHandle entity = GetRegisteredEntity(object);
    return world_.Entities().IsValid(entity) ? entity : EntityHandle();
}

EntityHandle GameplayEntityMap::GetRegisteredEntity(const SceneObject* object) const {
    if (!object) return {};
    const auto found = entitiesByObjectId_.find(object->InstanceId());
    return found == entitiesByObjectId_.end() ? EntityHandle() : found->second;
}

// The pointer leads into the table, so use it at once and do not keep it across a change of
// bindings.
const GameplayEntityMap::EntityComponents* GameplayEntityMap::Find(EntityHandle entity) const {
    const auto found = entities_.find(entity);
    return found == entities_.end() ? nullptr : &found->second;
}

// Like the getters below, returns null for an unbound entity and does not ask the world whether
// the entity still lives.
SceneObject* GameplayEntityMap::TryGetObject(EntityHandle entity) const {
    const EntityComponents* bound = Find(entity);
    return bound ? bound->Root.Get() : nullptr;
}

IDamageable* GameplayEntityMap::TryGetDamageable(EntityHandle entity) const {
    const EntityComponents* bound = Find(entity);
    return bound ? bound->Damageable.Get() : nullptr;
}

TowerBase* GameplayEntityMap::TryGetTower(EntityHandle entity) const {
    const EntityComponents* bound = Find(entity);
    return bound ? bound->Tower.Get() : nullptr;
}

EnemyBase* GameplayEntityMap::TryGetEnemy(EntityHandle entity) const {
    const EntityComponents* bound = Find(entity);
    return bound ? bound->Enemy.Get() : nullptr;
}

GeneBase* GameplayEntityMap::TryGetGene(EntityHandle entity) const {
    const EntityComponents* bound = Find(entity);
    return bound ? bound->Gene.Get() : nullptr;
}

// The body decides: without one all three outputs are null and the result is false, even if the
// root has a movement lock. With one, the lock may still be null.
bool GameplayEntityMap::TryGetMovement(EntityHandle entity, Transform*& transform, LightBody2D*& body,
                                       IGameplayMovementLock*& movementLock) const {
    const EntityComponents* bound = Find(entity);
    body = bound ? bound->LightBody.Get() : nullptr;
    transform = body ? &body->Transform() : nullptr;
    movementLock = body ? bound->MovementLock.Get() : nullptr;
    return body != nullptr;
}

// The first unit with a data record supplies the id, in the order tower, gene, enemy; a unit
// without a record is passed over. The view owns no text, and it is empty if nothing is found.
std::string_view GameplayEntityMap::ResolveSourceId(EntityHandle entity) const {
    const EntityWithData* const units[] = {TryGetTower(entity), TryGetGene(entity), TryGetEnemy(entity)};
    for (const EntityWithData* unit : units)
        if (const EntityDataSO* record = unit ? unit->GetEntityData() : nullptr) return record->ID;
    return {};
}

}  // namespace game
