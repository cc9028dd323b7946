#pragma once

#include "combat/ability_system/attributes/integer_modifier.h"
#include "combat/ability_system/values/integer_rounding.h"
#include "engine/base/ordered_map.h"

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace game {

// The whole-number stats. A plain one (health) is what was last set; a derived one (maximum health) is
// computed from a base and its modifiers.
class GameplayIntegerAttributeCatalog {
public:
    // A plain attribute's range must hold 0.
    IntegerAttributeId Register(std::string_view name, std::int64_t minimum, std::int64_t maximum,
                                bool isDerived);
    void Seal() { sealed_ = true; }
    bool IsSealed() const { return sealed_; }
    std::int32_t Count() const { return static_cast<std::int32_t>(entries_.size()); }

    IntegerAttributeId Resolve(std::string_view name) const;
    // The invalid id when there is none.
    IntegerAttributeId TryResolve(std::string_view name) const;
    const std::string& GetName(IntegerAttributeId id) const { return Get(id).name; }
    std::int64_t GetMinimum(IntegerAttributeId id) const { return Get(id).minimum; }
    std::int64_t GetMaximum(IntegerAttributeId id) const { return Get(id).maximum; }
    bool IsDerived(IntegerAttributeId id) const { return Get(id).isDerived; }

    // What a set with these inputs would hold. The keys must ascend.
    std::int64_t EvaluateDerived(IntegerAttributeId id, std::int64_t baseValue,
                                 std::span<const GameplayIntegerModifier> modifiers,
                                 GameplayIntegerRounding rounding) const;

private:
    struct Entry {
        std::string name;
        std::int64_t minimum;
        std::int64_t maximum;
        bool isDerived;
    };
    const Entry& Get(IntegerAttributeId id) const;

    engine::OrderedMap<std::string, IntegerAttributeId> ids_;
    std::vector<Entry> entries_;
    bool sealed_ = false;
};

}  // namespace game
