#pragma once

#include "core/prelude.h"
#include "core/vocabulary/level_state.h"
#include "engine/base/event.h"

namespace game {

// What input and widgets must hear of, although it happens in folders above them. The owner raises it, and
// shows it under the name by which the others know it:
//
//     static inline auto& OnListSwitched = GameMoments::unlockerListSwitched;
struct GameMoments {
    // Whether it is shown now.
    static Event<bool> unlockerListSwitched;
};

}  // namespace game
