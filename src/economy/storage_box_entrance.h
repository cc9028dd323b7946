#pragma once

#include "core/prelude.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <optional>

namespace game {

// Lets the tray glide in from beside the picture, and out again, with all that lies in it. It sits on the
// tray's panel and draws it there by the offset at which that follows the board.
class StorageBoxEntrance : public Component {
public:
    void Come();
    // Answers to nothing any more, and is inactive once it is out of sight.
    void Leave();

private:
    Vector2 Home();
    // Canvas units to the right until nothing of it is seen.
    float WayOut();

    std::optional<Vector2> home_;
};

}  // namespace game
