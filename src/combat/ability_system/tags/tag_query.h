#pragma once

#include "combat/ability_system/values/handles.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace game {

class GameplayTagCatalog;
class GameplayTagContainer;

// A demand on somebody's tags: all of these, at least one of those, none of the others. A tag counts as there
// when one below it is. The default query is empty and matches everybody.
class GameplayTagQuery {
public:
    GameplayTagQuery() = default;
    GameplayTagQuery(std::span<const GameplayTagId> all, std::span<const GameplayTagId> any,
                     std::span<const GameplayTagId> none);
    GameplayTagQuery(std::initializer_list<GameplayTagId> all, std::initializer_list<GameplayTagId> any = {},
                     std::initializer_list<GameplayTagId> none = {});
    static const GameplayTagQuery& Empty();

    // Ascending, each id once.
    static std::vector<GameplayTagId> CopyAndNormalize(std::span<const GameplayTagId> tags);

    bool IsEmpty() const { return all_.empty() && any_.empty() && none_.empty(); }
    bool Matches(const GameplayTagContainer& container) const;
    // Every tag must be of this catalog.
    void Validate(const GameplayTagCatalog& catalog) const;
    void CopyDebugDescription(std::string_view label, const GameplayTagCatalog& catalog,
                              std::vector<std::string>& lines) const;

    std::span<const GameplayTagId> All() const { return all_; }
    std::span<const GameplayTagId> Any() const { return any_; }
    std::span<const GameplayTagId> None() const { return none_; }

private:
    std::vector<GameplayTagId> all_;
    std::vector<GameplayTagId> any_;
    std::vector<GameplayTagId> none_;
};

}  // namespace game
