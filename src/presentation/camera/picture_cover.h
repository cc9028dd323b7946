#pragma once

#include "engine/base/rect.h"
#include "engine/scene/component.h"

#include <optional>

namespace engine {
class Camera;
}

namespace game {

// A part of the interface that lies over the field while one fights. The picture makes room for it, and so a
// new bar or button needs no more than this beside its rectangle.
class PictureCover : public engine::Component {
public:
    // What it hides, from the middle of the camera's picture in half heights of it. None while it isn't seen.
    std::optional<engine::Rect> TryGetPlace(const engine::Camera& camera) const;
};

}  // namespace game
