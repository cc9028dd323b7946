#pragma once

#include "combat/ability_system/values/service_set.h"
#include "core/prelude.h"
#include "engine/base/ref.h"

#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace engine {
class SceneObject;
class Transform;
}  // namespace engine

namespace game {

class EnemyBase;
class GameplayAbilitySystemWorld;
class GeneBase;
class IDamageable;
class LightBody2D;
class TowerBase;

// A component whose own steering must rest while an ability moves its body.
class IGameplayMovementLock {
public:
    virtual void SetGameplayMovementLocked(bool isLocked) = 0;

protected:
    ~IGameplayMovementLock() = default;
};

// The ability system knows entities, the game knows scene objects: this is the way between them. An entity
// has one root object and any number of aliases. Look-ups never fail; they answer null or the invalid handle.
class GameplayEntityMap final : public IGameplayEntityLifecycleSink {
public:
    // The world tells the map of each entity that it destroys.
    static std::shared_ptr<GameplayEntityMap> Create(GameplayAbilitySystemWorld& world);
    explicit GameplayEntityMap(GameplayAbilitySystemWorld& world);

    void RegisterRoot(SceneObject* object, EntityHandle entity);
    void RegisterAlias(SceneObject* object, EntityHandle entity);
    // Replaces all that is bound to the entity. When it throws, nothing has changed.
    void RebindRoot(SceneObject* root, EntityHandle entity, std::span<const Ref<SceneObject>> aliases = {});
    // Only when this object is the root, so that a release never undoes a newer registration.
    bool DetachRoot(const SceneObject* expectedRoot, EntityHandle entity);
    // A root takes its whole entity along.
    void UnregisterObject(const SceneObject* object);
    void UnregisterEntity(EntityHandle entity);
    void RemoveObjectId(EntityHandle entity, std::int32_t objectId);
    void OnAbilitySystemDestroyed(EntityHandle entity) override { UnregisterEntity(entity); }

    // Only while the entity takes part in play.
    EntityHandle GetEntity(const SceneObject* object) const;
    // Also the entity of a dead or disabled unit.
    EntityHandle GetRegisteredEntity(const SceneObject* object) const;
    bool TryGetEntity(const SceneObject* object, EntityHandle& entity) const {
        return (entity = GetEntity(object)).IsValid();
    }
    bool TryGetRegisteredEntity(const SceneObject* object, EntityHandle& entity) const {
        return (entity = GetRegisteredEntity(object)).IsValid();
    }

    // The root, and its components as they were when it was bound.
    SceneObject* TryGetObject(EntityHandle entity) const;
    IDamageable* TryGetDamageable(EntityHandle entity) const;
    TowerBase* TryGetTower(EntityHandle entity) const;
    EnemyBase* TryGetEnemy(EntityHandle entity) const;
    GeneBase* TryGetGene(EntityHandle entity) const;
    // False without a body; the lock may be null.
    bool TryGetMovement(EntityHandle entity, Transform*& transform, LightBody2D*& body,
                        IGameplayMovementLock*& movementLock) const;
    // The content id of the entity's unit; empty when it has none.
    std::string_view ResolveSourceId(EntityHandle entity) const;

    std::size_t EntityCount() const { return entities_.size(); }

private:
    struct EntityComponents {
        Ref<SceneObject> Root;
        Ref<IDamageable> Damageable;
        Ref<TowerBase> Tower;
        Ref<EnemyBase> Enemy;
        Ref<GeneBase> Gene;
        Ref<LightBody2D> LightBody;
        Ref<IGameplayMovementLock> MovementLock;
        // Few units have any, so binding a root allocates no list.
        std::vector<std::int32_t> AliasIds;
    };

    const EntityComponents* Find(EntityHandle entity) const;

    GameplayAbilitySystemWorld& world_;
    std::unordered_map<std::int32_t, EntityHandle> entitiesByObjectId_;
    std::unordered_map<EntityHandle, EntityComponents> entities_;
};

}  // namespace game
