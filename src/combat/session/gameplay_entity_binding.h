#pragma once

#include "combat/ability_system/values/handles.h"
#include "core/prelude.h"
#include "engine/scene/component.h"

#include <memory>
#include <vector>

namespace game {

class AbilitySystemComponent;
class GameplayAbilitySystemWorld;
class GameplayEntityMap;

// Gives an object that is no field unit an entity, until it is disabled.
class GameplayEntityBinding : public Component {
public:
    // Other objects that stand for the same entity, such as its hit boxes.
    std::vector<Ref<SceneObject>> entityAliases;

    AbilitySystemComponent* AbilitySystem() const { return abilitySystem_.get(); }
    // A new entity, which ends with the binding. The map must be that of the world.
    void Initialize(GameplayAbilitySystemWorld& world, GameplayEntityMap& map);
    // Somebody else's entity, which stays.
    void BindExisting(GameplayAbilitySystemWorld& world, GameplayEntityMap& map, EntityHandle entity);
    void Release();

    void OnDisable() override { Release(); }

private:
    void RequireUnbound() const;

    // Keeps the world's memory, and through its services the map.
    std::shared_ptr<AbilitySystemComponent> abilitySystem_;
    GameplayEntityMap* entityMap_ = nullptr;
    EntityHandle entity_;
    bool ownsAbilitySystem_ = false;
};

}  // namespace game
