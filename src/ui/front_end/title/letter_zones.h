#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"

#include <optional>
#include <vector>

namespace game {

// The ground around a landed letter, which nobody walks on.
struct LetterZone {
    Vector2 center;
    float radius = 0;
};

// All zones as one walker sees them. Points lie on the ground: y is the depth of the stage.
struct LetterZones {
    std::vector<LetterZone> zones;
    // Landed or not.
    std::size_t letterCount = 0;
    // Where the walker stands and looks: that decides the way out of a zone's very middle.
    Vector2 position, facing{1, 0};

    // Both answer the nearest; null when there is none.
    const LetterZone* Containing(Vector2 point) const;
    const LetterZone* Blocking(Vector2 start, Vector2 target) const;

    // It enters no zone, and leads outwards in those where it begins.
    bool IsStepSafe(Vector2 start, Vector2 end) const;
    // The step, turned aside as little as makes it safe.
    std::optional<Vector2> FindSafeStep(Vector2 start, Vector2 end) const;
    Vector2 EscapeDirection(Vector2 point, const LetterZone& zone) const;
    // The point, pushed until it is `extra` away from every zone.
    Vector2 SafePosition(Vector2 point, float extra) const;
    Vector2 DetourPoint(Vector2 start, Vector2 target, const LetterZone& zone, float padding) const;
};

}  // namespace game
