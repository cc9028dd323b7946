#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <cstdint>
#include <functional>

namespace engine {
class SceneObject;
}

namespace game {

// Tells of every change of a unit's mana.
class ManaChangeEventService {
public:
    // UNBUILT: must call the handler with the unit, its old and its new mana.
    Subscription SubscribeDelta(
        const std::function<void(SceneObject*, std::int32_t, std::int32_t)>& /*handler*/) {
        return {};
    }
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
