#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"

#include <cstdint>
#include <string_view>

namespace game {

// What difficulty asks of an enemy. Enemies implement it.
class IDifficultyEnemy {
public:
    virtual ~IDifficultyEnemy() = default;
    // Stays the same in a saved run; 0 when the enemy has none.
    virtual std::int32_t PersistenceEntityId() const = 0;
    virtual void ApplySpawnDifficultyStats(std::string_view ruleId, float healthMultiplier,
                                           float attackMultiplier) = 0;
};

// Where enemies of the run are announced, each as soon as it is loaded.
class IDifficultyEnemySource {
public:
    virtual ~IDifficultyEnemySource() = default;
    virtual Event<IDifficultyEnemy&>& OnEnemyLoaded() = 0;
};

}  // namespace game
