#pragma once

#include "combat/content/reader/configuration_reader.h"

#include <string>
#include <vector>

namespace game {

// The mechanism text of one content, parsed once when its record loads.
class CombatConfigurationSnapshot {
public:
    CombatConfigurationSnapshot() = default;
    CombatConfigurationSnapshot(std::string contentId, std::vector<TableValue> values)
        : contentId_(std::move(contentId)), values_(std::move(values)) {}

    // Blank text has no values. What the table parser refuses is thrown on.
    static CombatConfigurationSnapshot Parse(std::string contentId, std::string_view rawText);

    const std::string& ContentId() const { return contentId_; }
    std::size_t Count() const { return values_.size(); }
    MechanismValues Values() const { return values_; }

    // Puts values in the places of "{0}", "{1}" …; an argument error where the list has none.
    std::string FormatDescription(std::string_view pattern) const;

private:
    std::string contentId_;
    std::vector<TableValue> values_;
};

}  // namespace game
