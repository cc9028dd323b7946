#pragma once

#include "core/scene/singleton.h"

namespace game {

struct RunDifficultySnapshot;

// The difficulty of the run that is being played.
class DifficultyManager : public Singleton<DifficultyManager> {
public:
    // UNBUILT: must give the run's snapshot; null before a run has begun.
    const RunDifficultySnapshot* CurrentSnapshot() const { return nullptr; }
};

}  // namespace game
