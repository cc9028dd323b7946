#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/vector.h"

namespace game {

enum class GameplayCueEvent : std::int32_t { Execute, Added, StackChanged, Periodic, Removed, Ability };

// That something be shown or heard. Without a cue id it asks for nothing.
struct GameplayCueRequest {
    GameplayCueId cueId;
    GameplayCueEvent event = GameplayCueEvent::Execute;
    EntityHandle source;
    EntityHandle target;  // on whom it is shown
    EffectHandle effect;
    AbilityExecutionHandle abilityExecution;
    engine::Vector2 position;
    engine::Vector2 direction;
    float strength = 0;
    std::int32_t stackCount = 0;
};

}  // namespace game
