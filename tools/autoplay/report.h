#pragma once

#include "engine/base/json.h"
#include "options.h"

namespace game::autoplay {

struct Finished {
    Options options;
    engine::JsonValue result;
};

// One line about one trial.
std::string Describe(const Finished& trial);
// How the runs went: by player, and by whatever else differed among them.
std::string Tabulate(const std::vector<Finished>& trials);

}  // namespace game::autoplay
