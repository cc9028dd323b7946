/*
 * Ties a scene object to an ability system entity and undoes the tie on release. Both ways of
 * binding demand an unbound component and enter the object with its aliases in the map; whether
 * the entity is owned decides how Release ends it.
 */
#include "combat/session/gameplay_entity_binding.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/gameplay_entity_map.h"
#include "engine/registry/register.h"

namespace game {

REGISTER_TYPE(GameplayEntityBinding).Field("entityAliases", &GameplayEntityBinding::entityAliases);

void GameplayEntityBinding::RequireUnbound() const {
    if (abilitySystem_) ThrowInvalidOperation("GameplayEntityBinding 已初始化。");
}

void GameplayEntityBinding::Initialize(GameplayAbilitySystemWorld& world, GameplayEntityMap& map) {
    RequireUnbound();
    abilitySystem_ = world.CreateAbilitySystem();
    entity_ = abilitySystem_->Owner();
    entityMap_ = &map;
    ownsAbilitySystem_ = true;
    try {
        // The members are set before this call so that Release can destroy the new entity if the
        // map refuses the object.
        map.RebindRoot(&Object(), entity_, entityAliases);
    } catch (...) {
        Release();
        throw;
    }
}

void GameplayEntityBinding::BindExisting(GameplayAbilitySystemWorld& world, GameplayEntityMap& map,
                                         EntityHandle entity) {
    RequireUnbound();
    AbilitySystemComponent* existing = world.Entities().TryGetAbilitySystem(entity);
    if (!existing) ThrowArgument("只能绑定存活的逻辑实体。");
    // Comes before the members are set: if it throws, the binding stays unbound and the entity is
    // untouched.
    map.RebindRoot(&Object(), entity, entityAliases);
    abilitySystem_ = existing->shared_from_this();
    entity_ = entity;
    entityMap_ = &map;
    ownsAbilitySystem_ = false;
}

// Clearing the pointer first makes repeated calls harmless, and the local copy keeps the component
// alive meanwhile.
void GameplayEntityBinding::Release() {
    const auto released = std::exchange(abilitySystem_, nullptr);
    if (!released || released->World().IsDisposed()) return;
    if (ownsAbilitySystem_)
        released->World().DestroyAbilitySystem(entity_);
    else
        entityMap_->DetachRoot(&Object(), entity_);
}

}  // namespace game
