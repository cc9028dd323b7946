#pragma once

// What nearly every file of the gameplay includes. Only headers that seldom change belong here: a change to
// one of them compiles the whole gameplay anew.

#include "precompiled/standard.h"

#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/logging/game_log.h"
#include "core/scene/singleton.h"
#include "engine/base/event.h"
#include "engine/base/format.h"
#include "engine/base/json.h"
#include "engine/base/numbers.h"
#include "engine/base/ordered_map.h"
#include "engine/base/ordered_set.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/routine.h"
#include "engine/scene/world.h"
#include "engine/tween/tween.h"
