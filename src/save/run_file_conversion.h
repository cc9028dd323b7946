#pragma once

#include "core/prelude.h"

#include <string>

namespace game {

// The text of a run's file, cleaned and checked as if the run were to be continued, for the tool that turns
// it into a shared build. Throws for a file that this build may not use. No file changes.
std::string PrepareRunFileForBuild(std::string_view text);

}  // namespace game
