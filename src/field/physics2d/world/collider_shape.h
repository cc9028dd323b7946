#pragma once

#include "field/physics2d/world/collider_data.h"

namespace game {

// Where a point beside a transform ends up: scaled, then turned by the transform's own angle.
Vector2 TransformOffsetToWorld(Vector2 offset, Vector2 scale, float degrees);

// The box of a collider: its own size, and where that stands in the world.
struct BoxShape {
    Vector2 size{1, 1};
    Vector2 worldCenter;
    Vector2 worldSize{1, 1};
    Vector2 worldAxisX{1, 0};
    Vector2 worldAxisY{0, 1};

    // Returns the new bounds. A negative scale turns that axis round, and changes neither size nor bounds.
    LightAABB Update(Vector2 offset, Vector2 position, Vector2 scale, float degrees);
    void Write(LightColliderSnapshot& snapshot, const LightAABB& bounds) const;
};

struct CircleShape {
    float radius = 0.5f;
    Vector2 worldCenter;
    float worldRadius = 0.5f;

    // The larger scale counts: a circle never becomes an ellipse.
    LightAABB Update(Vector2 offset, Vector2 position, Vector2 scale, float degrees);
    void Write(LightColliderSnapshot& snapshot, const LightAABB& bounds) const;
};

}  // namespace game
