#pragma once

#include "core/scene/singleton.h"

namespace game {

// Applies the rules of the mode that the run is played in.
class GameModeManager : public Singleton<GameModeManager> {
public:
    // UNBUILT: must apply the run's mode, anew when that is forced.
    void Init(bool /*forceReapply*/) {}
};

}  // namespace game
