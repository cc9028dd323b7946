#pragma once

#include "core/prelude.h"
#include "core/vocabulary/skill_kinds.h"
#include "engine/base/event.h"
#include "engine/base/ref.h"
#include "engine/scene/transform.h"

#include <variant>

namespace game {

// What travels with a trigger: nothing, a speed or a cooldown, a damage, or the transform of a unit.
using SkillValue = std::variant<std::monostate, float, std::int32_t, Ref<Transform>>;

// Where the rest of the game tells the skills what has happened.
class SkillEventManager {
public:
    static Event<ESkillTriggerType> OnSkillTriggered;
    static Question<SkillValue, ESkillTriggerType, const SkillValue&> OnSkillTriggeredWithObject;

    // All listeners run. Their failures are logged and never reach the raiser.
    static void TriggerSkillEvent(ESkillTriggerType trigger);
    // The answer holds nothing when nobody listens. Failures reach the raiser.
    static SkillValue TriggerSkillEvent(ESkillTriggerType trigger, const SkillValue& value);

    // These raise a value trigger and give the raiser's own value back unless one of its type is answered.
    static float ModifyValue(ESkillTriggerType trigger, float value);
    static std::int32_t ModifyValue(ESkillTriggerType trigger, std::int32_t value);
};

}  // namespace game
