#pragma once

#include "engine/content/content_files.h"

#include <string>
#include <vector>

namespace engine {

// Fields of components that refer to an object or asset, and that no template and no scene sets: what they
// are for never happens. One line for each, at the first place where the component is written; those that may
// stay empty say so with MAY_STAY_EMPTY.
std::vector<std::string> CheckReferences(const ContentFiles& files);

}  // namespace engine
