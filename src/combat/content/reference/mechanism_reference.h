#pragma once

#include "core/prelude.h"

#include <string>
#include <vector>

namespace engine {
class ContentFiles;
}

namespace game {

// For those who write content: what each value of a mechanism text means, for every tower, gene, obstacle and
// enemy trait.
std::string DescribeMechanisms();

// Mechanism texts of the records that don't fit their content: one line for each fault, with file and place,
// id and position. A game that loads such a record fails.
std::vector<std::string> CheckMechanisms(const ContentFiles& files);

}  // namespace game
