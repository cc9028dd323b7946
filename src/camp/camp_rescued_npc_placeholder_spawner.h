#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// Puts the rescued people into the camp.
class CampRescuedNpcPlaceholderSpawner : public Component {
public:
    // UNBUILT: must find the camp's spawner, or make one.
    static CampRescuedNpcPlaceholderSpawner* FindForCamp() { return nullptr; }
    // UNBUILT: must spawn the people unless they are there.
    void PrepareForSceneReveal() {}
};

}  // namespace game
