#pragma once

#include "core/prelude.h"
#include "core/tables/table_data.h"
#include "engine/registry/asset.h"

#include <cstdint>
#include <string>
#include <string_view>

// What designers write about difficulty: one file for each modifier, each line of a tier, and each modifier
// that players may pick themselves.
namespace game {

struct DifficultyModifierData : TableDataBase {
    std::string ParamTypes;
};
// In "SO/Difficulty/Modifiers".
class DifficultyModifierDataSO : public DataAsset {
public:
    std::string ID;
    std::string ParamTypes;  // "string;float": a type for each parameter.

    DifficultyModifierData ToTableData() const;
};

struct DifficultyTierData : TableDataBase {
    std::int32_t Difficulty = 0;
    std::string ModifierId, ParamValues;
};
// In "SO/Difficulty/Tiers". A tier has all modifiers of the tiers below it too.
class DifficultyTierDataSO : public DataAsset {
public:
    std::int32_t Difficulty = 0;  // The tier, from 0.
    std::string ModifierId;
    std::string ParamValues;  // "Common,Archer,20,/": a value for each parameter, "|" within one.

    DifficultyTierData ToTableData() const;
};

// A modifier that players may pick, with levels.
struct CustomDifficultyModifierDefinition {
    std::string SelectionKey;  // Its asset's name.
    std::string ModifierId;
    std::string Name;  // Shown where there is no translated text; "{0}" is the level's value.
    std::int32_t MaxLevel = 1;
    std::string LocalizationParams;  // "10;20;30": one entry a level.
    std::string ParamValues;         // "a1,b1;a2,b2": one list of values a level.
    std::string ParamTypes;          // Of the modifier.

    // The entry of a level, from 1; beyond the ends the first or last. Empty ones don't count.
    static std::string GetLevelValue(std::string_view rawValues, std::int32_t level);
    std::string GetParamValues(std::int32_t level) const { return GetLevelValue(ParamValues, level); }
    std::string GetLocalizationParam(std::int32_t level) const {
        return GetLevelValue(LocalizationParams, level);
    }
};

struct CostumDifficultyData : TableDataBase {
    std::string CustomDifficultyModifierName, ModifierId;
    std::int32_t MaxLevel = 0;
    std::string LocalizationParams, ParamValues;
};
// In "SO/Difficulty/Custom".
class CostumDifficultyDataSO : public DataAsset {
public:
    std::string CustomDifficultyModifierName, ModifierId;
    std::int32_t MaxLevel = 0;
    std::string LocalizationParams, ParamValues;

    CostumDifficultyData ToTableData() const;
    CustomDifficultyModifierDefinition ToDefinition(std::string_view paramTypes) const;
};

}  // namespace game
