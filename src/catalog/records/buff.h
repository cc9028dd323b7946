#pragma once

#include "core/prelude.h"
#include "core/tables/rows/enemy_rows.h"
#include "engine/base/ref.h"

#include <optional>
#include <string_view>

namespace engine {
class SceneObject;
}

namespace game {

// An effect of the buff table, and the unit that caused it.
struct Buff {
    Ref<SceneObject> sourceUnit;
    const BuffEffect* buffEffect = nullptr;

    static Buff Create(const BuffEffect* buffEffect, Ref<SceneObject> sourceUnit) {
        return {sourceUnit, buffEffect};
    }
    // None, and a warning, for an unknown id.
    static std::optional<Buff> CreateByEffectID(std::string_view effectID, Ref<SceneObject> sourceUnit);
};

}  // namespace game
