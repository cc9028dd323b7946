#pragma once

#include <string>

// What towers and genes are called in the player's language, by their content id.
namespace game::UnitTexts {

std::string Name(const std::string& id);
// Its placeholders are filled with the values of the record's mechanism text, by position.
std::string Description(const std::string& id);

}  // namespace game::UnitTexts
