#pragma once

#include <functional>
#include <vector>

#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class SceneObject;
}

namespace game {

// Lets a unit count as destroyed, for items and traps, without its dying. However a chain of them loops back,
// it reaches each object once.
class SimulatedDestructionDispatcher {
public:
    Event<SceneObject*> Destroyed;

    // `damageSource` hears of each object before the listeners do.
    explicit SimulatedDestructionDispatcher(std::function<void(SceneObject*)> damageSource)
        : damageSource_(std::move(damageSource)) {}
    void Dispose();

    void Dispatch(SceneObject* owner);

private:
    std::function<void(SceneObject*)> damageSource_;
    // The ids that the running chain has reached; empty between chains.
    std::vector<std::int32_t> visited_;
    bool disposed_ = false;
};

}  // namespace game
