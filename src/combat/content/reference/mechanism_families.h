#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

// One mechanism text of one class of records, and how it is read.
struct MechanismSource {
    std::string_view className, field;
    std::vector<const MechanismFamily*> (*families)();
    // Reads it as the game does; throws what the game would.
    void (*parse)(std::string_view id, MechanismValues values);
};

const std::vector<MechanismSource>& MechanismSources();

}  // namespace game
