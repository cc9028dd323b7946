#pragma once

#include "core/prelude.h"
#include "engine/base/random.h"
#include "engine/scene/component.h"

namespace game {

// Birds in the trees around the camp: one sings now and then, each time from another side.
class CampBirds : public Component {
public:
    Vector2 pauseSeconds{10, 30};
    // Where the trees begin, seen from its object.
    Vector2 clearing{9, 5};

    void OnStart() override { DrawPause(); }
    void OnUpdate() override;

private:
    void DrawPause();

    // Its own, so that sounds never change what the game draws.
    Random random_;
    double nextSong_ = 0;
};

}  // namespace game
