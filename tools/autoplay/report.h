#pragma once

#include "engine/base/json.h"
#include "options.h"

#include <map>
#include <set>

namespace game::autoplay {

struct Finished {
    Options options;
    engine::JsonValue result;
};

// One line about one trial.
std::string Describe(const Finished& trial);
// How the runs went: by player, and by whatever else differed among them.
std::string Tabulate(const std::vector<Finished>& trials);

// Each warning of the game, with the trials that logged it. A warning fails nothing, but often tells of an
// effect that didn't happen.
class WarningTally {
public:
    void Add(std::uint32_t seed, const std::string& log);
    std::string Describe() const;

private:
    std::map<std::string, std::set<std::uint32_t>> seedsByText_;
};

}  // namespace game::autoplay
