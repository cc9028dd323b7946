#pragma once

#include "core/prelude.h"
#include "engine/content/content_files.h"

#include <string>
#include <vector>

namespace game {

// What the code has rules for.
struct KnownIds {
    std::vector<std::string> units, traits, skillClasses;
};

// Looks at the catalogue as a whole, and tells of: a known id without a record, a unit that the code doesn't
// know, an enemy or weapon without a template, a unit that no run can obtain, a recipe that loops or has a
// twin, a placeholder in a text for which the record has no value, and two records with one picture.
std::vector<std::string> CheckCatalogue(const ContentFiles& files, const KnownIds& known);

}  // namespace game
