#pragma once

#include "core/scene/singleton.h"

namespace game {

// Starts the scripted tutorials of a run.
class TutorialCoordinator : public Singleton<TutorialCoordinator> {
public:
    // UNBUILT: must say whether one is running.
    bool IsTutorialRunning() const { return false; }
};

}  // namespace game
