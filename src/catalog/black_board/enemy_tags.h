#pragma once

#include "core/tables/table_value.h"
#include "core/vocabulary/item_tag.h"

#include <string>
#include <vector>

namespace game {

// A value that the description of an enemy's trait shows, plain and while traits are strengthened.
struct EnemyTagLocalizationArg {
    std::string BaseValue, BuffValue;
    bool operator==(const EnemyTagLocalizationArg&) const = default;
};

// What runs read of a trait, parsed once.
struct EnemyTagRuntimeData {
    std::vector<TableValue> BaseParams, BuffParams;
    std::vector<EnemyTagLocalizationArg> LocalizationParams;
    std::vector<EItemTag> RequiredTokenTags;
};

// "20,30;fast": arguments between ";", each a plain value and, if wanted, a strengthened one.
std::vector<EnemyTagLocalizationArg> ParseEnemyTagLocalizationParams(std::string_view text);
// As players read it: a value that is a key of the table "EnemyTag" gives its text.
std::string ResolveEnemyTagArgument(const EnemyTagLocalizationArg& argument, bool useBuffedValues);

}  // namespace game
