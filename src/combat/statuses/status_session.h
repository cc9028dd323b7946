#pragma once

#include "combat/ability_system/damage/gameplay_source.h"
#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"

#include <functional>
#include <string_view>

namespace engine {
class SceneObject;
}

namespace game {

class AbilitySystemComponent;
class CombatHostServices;
class EnemyBase;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;
class PoisonGameplayService;
class TowerBase;

// What the status services see of their combat session. It lives as long as they do. While the session is not
// active, every look-up answers null, false or the invalid handle.
struct StatusSession {
    GameplayAbilitySystemWorld& world;
    GameplayEntityMap& entityMap;
    // Complete only once the session has made all its services: never read it in a constructor.
    const CombatHostServices& services;
    // It numbers the contents that statuses are credited to.
    PoisonGameplayService& sourceTypes;
    // The source of what no unit has caused.
    EntityHandle environment;
    std::function<bool()> isActive;
    std::function<bool()> isCombatPhaseActive;
    std::function<AbilitySystemComponent*(SceneObject*)> ensureAbilitySystem;
    std::function<void(EnemyBase*)> registerEnemy;

    // "Ensure" gives an object its entity when it has none; "Find" never does.
    AbilitySystemComponent* Ensure(SceneObject* object) const;
    EntityHandle EnsureEntity(SceneObject* object) const;
    AbilitySystemComponent* EnsureEnemy(EnemyBase* enemy) const;
    AbilitySystemComponent* Find(const SceneObject* object) const;
    AbilitySystemComponent* Find(const EnemyBase* enemy) const;
    // A released or recycled object has another entity.
    bool IsCurrent(const SceneObject* object, EntityHandle entity) const;

    GameplaySource SourceOf(EntityHandle entity) const;
    // The same key is always the same source on one entity.
    GameplaySource SourceForKey(EntityHandle entity, std::string_view key) const;
    // Registers the tower's content as a source that damage can be credited to.
    GameplaySource TowerSource(const TowerBase& tower, EntityHandle entity) const;
    // Scaled game time, in seconds.
    double Time() const;
};

}  // namespace game
