/*
 * Registers the difficulty assets' fields under fixed names and copies the assets into plain rows
 * and definitions, which the profile is then built from. It also picks one level's entry out of
 * the lists separated by ";" that custom modifiers carry.
 */
#include "run/difficulty/difficulty_data.h"

#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/registry/register.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(DifficultyModifierDataSO)
    .Field("ID", &DifficultyModifierDataSO::ID)
    .Field("ParamTypes", &DifficultyModifierDataSO::ParamTypes);
REGISTER_TYPE(DifficultyTierDataSO)
    .Field("Difficulty", &DifficultyTierDataSO::Difficulty)
    .Field("ModifierId", &DifficultyTierDataSO::ModifierId)
    .Field("ParamValues", &DifficultyTierDataSO::ParamValues);
REGISTER_TYPE(CostumDifficultyDataSO)
    .Field("CustomDifficultyModifierName", &CostumDifficultyDataSO::CustomDifficultyModifierName)
    .Field("ModifierId", &CostumDifficultyDataSO::ModifierId)
    .Field("MaxLevel", &CostumDifficultyDataSO::MaxLevel)
    .Field("LocalizationParams", &CostumDifficultyDataSO::LocalizationParams)
    .Field("ParamValues", &CostumDifficultyDataSO::ParamValues);

// The inner braces fill the base row. Only modifiers put their ID there; tier and custom rows
// leave it empty.
DifficultyModifierData DifficultyModifierDataSO::ToTableData() const {
    return {{ID}, ParamTypes};
}

DifficultyTierData DifficultyTierDataSO::ToTableData() const {
    return {{}, Difficulty, ModifierId, ParamValues};
}

std::string CustomDifficultyModifierDefinition::GetLevelValue(std::string_view rawValues,
                                                              std::int32_t level) {
    if (IsBlank(rawValues)) return {};
    const std::vector<std::string> levels = Split(rawValues, ";", EmptyParts::Drop);
    // A text such as ";" isn't blank but has no entries, and without this the index below would
    // have nothing to point at.
    if (levels.empty()) return {};
    const auto last = static_cast<std::int32_t>(levels.size());
    // With "10;20;30", level 2 takes index 1, "20"; level 5 is held to 3 and gives "30", level 0
    // is held to 1 and gives "10".
    return std::string(Trim(levels[static_cast<std::size_t>(Clamp(level, 1, last) - 1)]));
}

CostumDifficultyData CostumDifficultyDataSO::ToTableData() const {
    return {{}, CustomDifficultyModifierName, ModifierId, MaxLevel, LocalizationParams, ParamValues};
}

// The asset's name becomes the selection key, so renaming the asset changes the key. A MaxLevel
// below 1 counts as 1.
CustomDifficultyModifierDefinition CostumDifficultyDataSO::ToDefinition(std::string_view paramTypes) const {
    return {AssetName(),        ModifierId,  CustomDifficultyModifierName, std::max(MaxLevel, 1),
            LocalizationParams, ParamValues, std::string(paramTypes)};
}

}  // namespace game
