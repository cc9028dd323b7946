#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Moves the pointer's state on, before anybody reads it. One of them stands in the persistent scene.
class InputConfig : public Component {
public:
    static constexpr int kOrder = -10000;
    void OnUpdate() override;
};

}  // namespace game
