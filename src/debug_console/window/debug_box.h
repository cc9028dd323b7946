#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

namespace game {

// While one is live, the debug tools outline every enabled collider of the rigid bodies, on inactive objects
// too: boxes red, polygons blue and circles green.
class DebugBox final : public Component {
public:
    struct Outline {
        // In the world; the last joins the first.
        std::vector<Vector3> corners;
        Color32 color;
    };

    std::vector<Outline> CollectOutlines() const;
    // From a controller's OnVeskUI.
    static void DrawIfPresent();
};

}  // namespace game
