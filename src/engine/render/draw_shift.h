#pragma once

#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace engine {

// Draws all that hangs on its object somewhat beside the place where it stands, so that what moves in steps
// is seen to glide, or faintly, while it appears. Rules read transforms, and never notice. It works on the
// root of a tree only.
class DrawShift : public Component {
public:
    virtual Vector2 Shift() const = 0;
    virtual float Opacity() const { return 1; }

    void OnLiveChanged(bool isLive) override;
};

}  // namespace engine
