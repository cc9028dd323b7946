#pragma once

#include "combat/ability_system/values/handles.h"
#include "engine/base/ordered_map.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// All tag names ("State.Debuff.Frozen") with their ids. A tag's parents are registered with it, before it.
class GameplayTagCatalog {
public:
    // The id it already has, for a known name.
    GameplayTagId Register(std::string_view name);
    static void ValidateName(std::string_view name);
    void Seal();
    bool IsSealed() const { return sealed_; }
    std::int32_t Count() const { return static_cast<std::int32_t>(names_.size()); }

    GameplayTagId Resolve(std::string_view name) const;
    // The invalid id when there is none.
    GameplayTagId TryResolve(std::string_view name) const;
    const std::string& GetName(GameplayTagId id) const;
    void ValidateId(GameplayTagId id) const;

    // The tag, its parent, and so on up to the root. These need a sealed catalog.
    std::span<const GameplayTagId> GetLineage(GameplayTagId id) const;
    bool IsSameOrChild(GameplayTagId parent, GameplayTagId candidate) const;

private:
    engine::OrderedMap<std::string, GameplayTagId> idsByName_;
    std::vector<std::string> names_;
    std::vector<std::vector<GameplayTagId>> lineages_;
    bool sealed_ = false;
};

}  // namespace game
