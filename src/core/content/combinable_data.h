#pragma once

#include "core/prelude.h"
#include "engine/registry/asset.h"

#include <vector>

namespace game {

// A recipe: items that together make another.
struct CombinableData {
    std::vector<std::string> sourceIDs;
    std::string targetID;
    bool operator==(const CombinableData&) const = default;
};

class CombinableDataBase : public DataAsset {
public:
    std::vector<CombinableData> data;

    void Add(CombinableData recipe) { data.push_back(std::move(recipe)); }
};

}  // namespace game
