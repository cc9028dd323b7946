#pragma once

#include "save/main_progress_data.h"

#include <vector>

namespace game {

class SaveManager;

// What a run has opened for good: a victory, a difficulty, somebody's rescue. A full disk may refuse it, but
// can't take it back: it is owed from then on, and written with the run's crystals or its next checkpoint.
class EarnedProgress {
public:
    // False when it is owed.
    static bool Save(SaveManager& saves, MainProgressData& earned, std::vector<MainProgressField> fields);
    static void SaveOwed(SaveManager& saves);
};

}  // namespace game
