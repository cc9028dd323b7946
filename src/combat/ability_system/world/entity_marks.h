#pragma once

#include "combat/ability_system/values/handles.h"

#include <algorithm>
#include <vector>

namespace game {

// A set of live entities, by slot: adding and removing cost one array access and no memory.
class EntityMarks {
public:
    // False when it is marked already. A handle that names no slot is never held, so always new.
    bool Add(EntityHandle entity) {
        if (!entity.IsValid() || entity.index < 0) return true;
        const auto index = static_cast<std::size_t>(entity.index);
        if (index >= generations_.size()) generations_.resize(std::max(index + 1, generations_.size() * 2));
        return std::exchange(generations_[index], entity.generation) != entity.generation;
    }
    void Remove(EntityHandle entity) {
        const auto index = static_cast<std::size_t>(entity.index);
        if (entity.index >= 0 && index < generations_.size() && generations_[index] == entity.generation)
            generations_[index] = 0;
    }
    void Clear() { std::fill(generations_.begin(), generations_.end(), 0); }

private:
    std::vector<std::int32_t> generations_;
};

}  // namespace game
