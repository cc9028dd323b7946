#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// The splash where somebody on the title was hit: it spreads the way the blow went.
class MultiDirBloodStain : public Component {
public:
    // The pieces of a stain are their children.
    Ref<SceneObject> leftUp, left, leftDown, rightUp, right, rightDown;
    float animDuration = 0.5f;
    Vector2 bloodStainCountRange{1, 3};

    void ShowBloodStain(Vector3 direction);
};

}  // namespace game
