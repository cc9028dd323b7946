#pragma once

#include "combat/content/reader/mechanism_table.h"

namespace game {

// How strong the effect of a tower's tags is, from the record's text of tag parameters.
struct TowerTagConfiguration {
    std::string contentId = {};
    float primaryMagnitude = 0;
    float secondaryMagnitude = 0;

    // False, and an empty record, for a tower without tag parameters; its text isn't looked at.
    static bool TryParse(std::string_view contentId, std::string_view tagText,
                         TowerTagConfiguration& configuration);
    static bool TryParse(std::string_view contentId, MechanismValues values,
                         TowerTagConfiguration& configuration);
    // None for an unlisted tower.
    static std::optional<std::int32_t> RequiredValueCount(std::string_view contentId);

    static const MechanismTable<TowerTagConfiguration>& Table();
};

}  // namespace game
