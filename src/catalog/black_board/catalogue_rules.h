#pragma once

#include "core/prelude.h"
#include "engine/content/content_files.h"

#include <span>
#include <string>
#include <vector>

namespace game {

// Looks at towers and genes as a whole, and tells of: a known id without a record, a unit that no run can
// obtain, two recipes of the same parts, and a placeholder in a text for which the record has no value.
std::vector<std::string> CheckCatalogue(const ContentFiles& files, std::span<const std::string> knownIds);

}  // namespace game
