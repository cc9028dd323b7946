#pragma once

#include "core/prelude.h"
#include "core/vocabulary/unit_stand_point.h"
#include "engine/base/function_ref.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"

#include <array>
#include <unordered_map>
#include <vector>

namespace game {

class EnemyBase;

// The enemies that are on the field: all of them, by side, and by place. It also ticks them.
class EnemyWorld {
public:
    using List = std::vector<Ref<EnemyBase>>;
    static constexpr float EnemySpatialCellSize = 2;

    // Counts the fixed ticks, for what must act once a tick or on every fourth.
    static std::int32_t FixedTickIndex();

    void Register(EnemyBase* enemy);
    void Unregister(EnemyBase* enemy);
    void MoveEnemyStandPoint(EnemyBase* enemy, UnitStandPoint from, UnitStandPoint to);
    void Clear();

    // It has empty slots while a tick runs.
    const List& EnemyList() const { return active_.enemies; }
    std::int32_t ActiveEnemyCount() const { return static_cast<std::int32_t>(active_.indexById.size()); }
    const List& GetEnemiesByStandPoint(UnitStandPoint side) const { return SideOf(side).roster.enemies; }

    // Ordered by the column of their cell, then its row, then as registered. Cells are assigned once a frame
    // and fixed step; distances are measured anew each time.
    void GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range, List& results);
    void GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range,
                           std::vector<EnemyBase*>& results);
    void InvalidateEnemySpatialGrid() { gridFrame_ = -1; }

    // From the last enemy to the first. Who joins meanwhile waits for the next tick.
    void FixedTick();

private:
    // A list from which any member can be taken in constant time.
    struct Roster {
        List enemies;
        std::unordered_map<std::int32_t, std::size_t> indexById;

        void Append(EnemyBase& enemy);
        void SwapRemove(const EnemyBase& enemy);
        // Leaves an empty slot; false when the enemy is not listed.
        bool Vacate(const EnemyBase& enemy);
        void Compact();
    };
    struct CellEntry {
        std::int32_t column = 0, row = 0, order = 0;
        Ref<EnemyBase> enemy;
    };
    struct Side {
        Roster roster;
        // Sorted by column, row and order.
        std::vector<CellEntry> cells;
    };

    Side& SideOf(UnitStandPoint side) { return sides_.at(static_cast<std::size_t>(side)); }
    const Side& SideOf(UnitStandPoint side) const { return sides_.at(static_cast<std::size_t>(side)); }
    void RebuildEnemySpatialGridIfNeeded();
    void VisitInRange(UnitStandPoint side, Vector3 center, float range, FunctionRef<void(EnemyBase&)> visit);
    void FinishTick();

    Roster active_;
    std::array<Side, static_cast<std::size_t>(UnitStandPoint::Obstacle) + 1> sides_;
    bool isTicking_ = false;
    bool hasPendingRemovals_ = false;
    // When the cells were assigned; frame −1 means that they are stale.
    std::int32_t gridFrame_ = -1;
    std::int64_t gridFixedStep_ = 0;
};

}  // namespace game
