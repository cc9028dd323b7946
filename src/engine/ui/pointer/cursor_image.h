#pragma once

#include "engine/scene/component.h"

namespace engine {

// Follows the mouse in place of the system's arrow. Put it on an image of the topmost overlay canvas; its
// pivot is the tip. It never takes the pointer itself.
class CursorImage : public Component {
public:
    // After everything that moves canvases.
    static constexpr int kOrder = 10000;

    void OnEnable() override;
    void OnLateUpdate() override;
};

}  // namespace engine
