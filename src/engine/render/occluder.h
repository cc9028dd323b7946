#pragma once

#include "engine/scene/component.h"

namespace engine {

// Stands on the ground and never moves. It is drawn with the ground, below all figures, and still its sprite
// covers those who are behind it, which means higher on the screen. They shine through.
class Occluder : public Component {
public:
    // Where it touches the ground, as a share of its height from below.
    float footShare = 0.1f;

    void OnLiveChanged(bool isLive) override;
};

}  // namespace engine
