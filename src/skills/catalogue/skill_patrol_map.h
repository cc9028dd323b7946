#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <optional>

namespace game {

// While it lasts, the guards walk along the border of the open board.
class Skill_PatrolMap {
public:
    struct PatrolTarget {
        Vector2 position;
        float speed = 0;
    };

    // UNBUILT: must give the point of the route for this slot; none while there is no patrol.
    static std::optional<PatrolTarget> TryResolvePatrolTarget(std::int32_t /*slotIndex*/,
                                                              std::int32_t /*activeCount*/,
                                                              float /*playerMoveSpeed*/) {
        return std::nullopt;
    }
};

}  // namespace game
