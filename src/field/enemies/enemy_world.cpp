/*
 * Keeps the registered enemies in one main list and in a list for each side, runs their fixed
 * ticks, and answers range queries from sorted cells. Each list has a map from instance id to
 * index, so joining and leaving need no search. While FixedTick walks the main list, an enemy that
 * leaves empties its slot, and FinishTick closes the gaps. Joining, leaving and changing sides
 * mark the cells stale, and the next query assigns them again. An enemy must be unregistered while
 * its StandPoint still names the side that lists it.
 */
#include "field/enemies/enemy_world.h"

#include "engine/base/numbers.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/world.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_tick_prefetch.h"

#include <algorithm>
#include <limits>
#include <tuple>

namespace game {
namespace {

std::int32_t fixedTickIndex = 0;
REGISTER_HOOK(ProcessStage::Reset, "EnemyWorld", [] { fixedTickIndex = 0; });

// Rounds down and not towards zero: with cells of 2, a coordinate of -0.5 falls into cell -1 and
// 0.5 into cell 0. Truncation would put both into cell 0 and make it twice as wide.
std::int32_t CellOf(float coordinate) {
    return FloorToInt(coordinate / EnemyWorld::EnemySpatialCellSize);
}

bool IsOnField(const Ref<EnemyBase>& enemy) {
    return enemy && enemy->Object().IsActive();
}

}  // namespace

void EnemyWorld::Roster::Append(EnemyBase& enemy) {
    // The map refuses an id that it has, so registering twice leaves a single entry.
    if (indexById.emplace(enemy.InstanceId(), enemies.size()).second) enemies.emplace_back(enemy);
}

void EnemyWorld::Roster::SwapRemove(const EnemyBase& enemy) {
    const auto found = indexById.find(enemy.InstanceId());
    if (found == indexById.end()) return;
    const std::size_t index = found->second;
    indexById.erase(found);
    // The last enemy fills the hole: taking B from [A, B, C, D] gives [A, D, C], and D's index
    // becomes 1. The last one itself is just popped, since moving it onto itself would write its
    // erased id back into the map.
    if (index + 1 < enemies.size()) {
        enemies[index] = std::move(enemies.back());
        indexById[enemies[index].Id()] = index;
    }
    enemies.pop_back();
}

bool EnemyWorld::Roster::Vacate(const EnemyBase& enemy) {
    const auto found = indexById.find(enemy.InstanceId());
    if (found == indexById.end()) return false;
    enemies[found->second] = nullptr;
    indexById.erase(found);
    return true;
}

// Vacate has already erased the ids of those who left, so rewriting the indexes of the rest is
// enough. [A, empty, C] becomes [A, C], and C's index goes from 2 to 1.
void EnemyWorld::Roster::Compact() {
    std::erase_if(enemies, [](const Ref<EnemyBase>& enemy) { return enemy.Id() == 0; });
    for (std::size_t i = 0; i < enemies.size(); ++i) indexById[enemies[i].Id()] = i;
}

std::int32_t EnemyWorld::FixedTickIndex() {
    return fixedTickIndex;
}

void EnemyWorld::Register(EnemyBase* enemy) {
    if (!enemy) return;
    active_.Append(*enemy);
    SideOf(enemy->StandPoint()).roster.Append(*enemy);
    InvalidateEnemySpatialGrid();
}

void EnemyWorld::Unregister(EnemyBase* enemy) {
    if (!enemy) return;
    // The tick loop goes by index, so a swap would put another enemy into a slot that it has
    // passed or has yet to reach. The side's list isn't walked by the loop and can shrink at once.
    if (isTicking_)
        hasPendingRemovals_ |= active_.Vacate(*enemy);
    else
        active_.SwapRemove(*enemy);
    SideOf(enemy->StandPoint()).roster.SwapRemove(*enemy);
    InvalidateEnemySpatialGrid();
}

void EnemyWorld::MoveEnemyStandPoint(EnemyBase* enemy, UnitStandPoint from, UnitStandPoint to) {
    // Without the check for the id, an enemy that has left would come back in the list of its new
    // side.
    if (!enemy || from == to || !active_.indexById.contains(enemy->InstanceId())) return;
    SideOf(from).roster.SwapRemove(*enemy);
    SideOf(to).roster.Append(*enemy);
    InvalidateEnemySpatialGrid();
}

void EnemyWorld::Clear() {
    active_ = {};
    sides_ = {};
    isTicking_ = hasPendingRemovals_ = false;
    InvalidateEnemySpatialGrid();
}

void EnemyWorld::RebuildEnemySpatialGridIfNeeded() {
    const FrameClock& clock = World::Current().Clock();
    // Both are compared, because a frame can hold several fixed steps or none.
    if (gridFrame_ == clock.Frame() && gridFixedStep_ == clock.FixedSteps()) return;
    for (Side& side : sides_) side.cells.clear();
    std::int32_t order = 0;
    for (const Ref<EnemyBase>& enemy : active_.enemies) {
        if (!IsOnField(enemy)) continue;
        const Vector3 position = enemy->Transform().Position();
        SideOf(enemy->StandPoint()).cells.push_back({CellOf(position.x), CellOf(position.y), order++, enemy});
    }
    for (Side& side : sides_)
        std::sort(side.cells.begin(), side.cells.end(), [](const CellEntry& a, const CellEntry& b) {
            // The order makes each key unique. std::sort may shuffle equal keys, and the results
            // would then differ from run to run.
            return std::tie(a.column, a.row, a.order) < std::tie(b.column, b.row, b.order);
        });
    gridFrame_ = clock.Frame();
    gridFixedStep_ = clock.FixedSteps();
}

// The visitor must not start another query: that could assign the cells anew while this loop still
// points into them. Both callers therefore just collect.
void EnemyWorld::VisitInRange(UnitStandPoint side, Vector3 center, float range,
                              FunctionRef<void(EnemyBase&)> visit) {
    if (!(range > 0)) return;
    RebuildEnemySpatialGridIfNeeded();
    const std::vector<CellEntry>& cells = SideOf(side).cells;
    // A binary search for the first entry at or after this column and row. The column is 64 bits
    // wide so that the one after the largest 32-bit column doesn't overflow.
    const auto firstFrom = [&](auto from, std::int64_t column, std::int32_t row) {
        return std::partition_point(from, cells.end(), [&](const CellEntry& entry) {
            return entry.column < column || (entry.column == column && entry.row < row);
        });
    };
    const std::int32_t lastColumn = CellOf(center.x + range);
    const std::int32_t firstRow = CellOf(center.y - range), lastRow = CellOf(center.y + range);
    // Empty columns are jumped over, so a huge range costs no more than the enemies in it.
    auto entry = firstFrom(cells.begin(), CellOf(center.x - range), firstRow);
    while (entry != cells.end() && entry->column <= lastColumn) {
        if (entry->row < firstRow) {
            entry = firstFrom(entry, entry->column, firstRow);
        } else if (entry->row > lastRow) {
            entry = firstFrom(entry, std::int64_t{entry->column} + 1, firstRow);
        } else {
            const Ref<EnemyBase>& enemy = (entry++)->enemy;
            // The cells only narrow the choice. An enemy may have been switched off since they
            // were assigned, and the corners of the square lie outside the circle.
            if (IsOnField(enemy) && (enemy->Transform().Position() - center).SquaredLength() <= range * range)
                visit(*enemy);
        }
    }
}

void EnemyWorld::GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range, List& results) {
    results.clear();
    VisitInRange(side, center, range, [&](EnemyBase& enemy) { results.emplace_back(enemy); });
}

void EnemyWorld::GetEnemiesInRange(UnitStandPoint side, Vector3 center, float range,
                                   std::vector<EnemyBase*>& results) {
    results.clear();
    VisitInRange(side, center, range, [&](EnemyBase& enemy) { results.push_back(&enemy); });
}

void EnemyWorld::FixedTick() {
    fixedTickIndex = fixedTickIndex == std::numeric_limits<std::int32_t>::max() ? 0 : fixedTickIndex + 1;
    isTicking_ = true;
    try {
        std::size_t prefetchedFrom = active_.enemies.size();
        for (std::size_t i = active_.enemies.size(); i-- > 0;) {
            // An enemy's tick may call Clear, which shortens the list under the loop.
            if (i >= active_.enemies.size()) continue;
            if (i < prefetchedFrom) {
                // Batches run down the list with the loop. Of 100 enemies, index 99 fetches 68 to
                // 99, index 67 fetches 36 to 67, index 35 fetches 4 to 35, and index 3 the last
                // four.
                prefetchedFrom = i + 1 - std::min(i + 1, kEnemiesPerPrefetch);
                PrefetchEnemyTicks(
                    std::span(active_.enemies).subspan(prefetchedFrom, i + 1 - prefetchedFrom));
            }
            if (!IsOnField(active_.enemies[i])) continue;
            // Refers to the enemy and not to its slot, since a Register during the tick can
            // reallocate the list.
            EnemyBase& enemy = *active_.enemies[i];
            if (!enemy.IsDead()) enemy.FixedTickByEnemyWorld();
        }
    } catch (...) {
        // Without this, an exception would leave isTicking_ set, and later removals would leave
        // holes that nobody closes.
        FinishTick();
        throw;
    }
    FinishTick();
}

void EnemyWorld::FinishTick() {
    isTicking_ = false;
    if (std::exchange(hasPendingRemovals_, false)) active_.Compact();
}

}  // namespace game
