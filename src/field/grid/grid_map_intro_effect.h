#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"

#include <vector>

namespace engine {
class SpriteRenderer;
}

namespace game {

// Drops the open tiles into place at the beginning of a run, in a wave from the middle outwards. It sits
// beside the GridMapManager, runs in real time, and locks the player's input meanwhile.
class GridMapIntroEffect : public Component {
public:
    bool playOnNewRun = true;
    // Seconds between the first tile and the farthest one, and of one tile's fall and bounce.
    float waveDuration = 0.35f, dropDuration = 0.24f;
    float dropHeight = 0.9f, bounceHeight = 0.035f;
    // How much tiles differ: seconds of delay, and share of their duration and height.
    float delayJitter = 0.13f, motionVariation = 0.4f;
    float impactCompression = 0.09f;
    // A strength of 0 leaves the camera still.
    float shakeStrength = 0.035f, shakeDuration = 0.1f;

    static Event<bool> OnPlaybackChanged;

    // Plays at most once for each component. Await it in a routine, or start it as one.
    Routine PlayOnce();
    bool IsPlaying() const { return isPlaying_; }

    void OnDisable() override { RestoreVisuals(); }

private:
    struct TileVisual {
        // The tile's own picture, hidden meanwhile, and the copy that falls.
        Ref<SpriteRenderer> source, visual;
        float delay = 0, duration = 0, heightScale = 1;
        bool landed = false;
    };

    void PrepareVisuals();
    // True in the frame in which the tile lands.
    bool Animate(TileVisual& tile, float elapsed) const;
    void RestoreVisuals();

    std::vector<TileVisual> visuals;
    bool played = false;
    bool isPlaying_ = false;
};

}  // namespace game
