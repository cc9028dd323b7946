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
class EnemyBase;
class LevelManager;
class LinkManager;
class TowerBase;

// Services don't know their session: they get these small functions into it. While the session is not active,
// most of them answer null, false or the invalid handle.
struct SessionHook {
    using IsActive = std::function<bool()>;
    // "Ensure" hooks of this type make an ability system when the object has none; "find" hooks never do.
    using AbilitySystemOf = std::function<AbilitySystemComponent*(SceneObject*)>;
    using AbilitySystemOfTower = std::function<AbilitySystemComponent*(TowerBase*)>;
    using AbilitySystemOfEnemy = std::function<AbilitySystemComponent*(EnemyBase*)>;
    using EntityOf = std::function<EntityHandle(SceneObject*)>;
    using IsCurrentEntity = std::function<bool(SceneObject*, EntityHandle)>;
    using IsValidEntity = std::function<bool(EntityHandle)>;
    using SourceForKey = std::function<GameplaySource(EntityHandle, std::string_view)>;
    using SourceTypeOf = std::function<std::int32_t(EntityHandle)>;
    using RegisterEnemy = std::function<void(EnemyBase*)>;
    using GetLinkManager = std::function<LinkManager*()>;
    using GetLevelManager = std::function<LevelManager*()>;
};

}  // namespace game
