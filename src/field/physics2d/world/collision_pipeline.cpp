/*
 * Turns the registry's snapshots into lists of touching pairs for raw queries, the body solver and
 * collision events. Run empties the last results, lets one of two searches fill the moving and
 * static halves of hits_, and WriteOutputs then sorts each hit into the lists the flags ask for.
 * Both searches go through FindHits, which shares the sources out in pieces among the workers and
 * joins their hits in piece order. That joining, with SortHits where it is needed, keeps the
 * results independent of how the threads ran.
 */
#include "field/physics2d/world/collision_pipeline.h"

#include "engine/base/error.h"
#include "engine/jobs/parallel_for.h"
#include "field/physics2d/world/collider_registry.h"
#include "field/physics2d/world/grid_utility.h"
#include "field/physics2d/world/growth.h"
#include "field/physics2d/world/sharing.h"
#include "field/physics2d/world/spatial_grid.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <numeric>

namespace game {
namespace {

using PairTraits = ColliderRegistry::PairTraits;

// These shape only the figures CountChecks reports; the search itself is divided by
// kCollidersPerPiece.
constexpr std::int64_t kMinPairChecksPerWorkItem = 512;
constexpr std::int64_t kMaxPairChecksPerWorkItem = 4096;
constexpr std::int64_t kTargetWorkItemsPerWorker = 12;

// Everything but shape. A pair that could push bodies needs two of them, or one and a static collider.
bool CanBePair(const PairTraits& a, const PairTraits& b, std::uint32_t presentLayers) {
    // A bodyPlusOne of zero means no body, so two colliders without one are not taken for parts of
    // the same body. Both masks must accept the other's layer: layer 3 needs bit 3, as in 0b1000
    // >> 3 & 1 = 1.
    return a.instanceId != b.instanceId && (b.mask & presentLayers) != 0 && !(a.isStatic && b.isStatic) &&
           !(a.bodyPlusOne != 0 && a.bodyPlusOne == b.bodyPlusOne) && (a.mask >> b.layer & 1) != 0 &&
           (b.mask >> a.layer & 1) != 0;
}
bool CanPushBodies(const PairTraits& a, const PairTraits& b) {
    if (a.isTrigger || b.isTrigger) return false;
    // A collider that has no body and is not static pushes nothing, even against a body.
    const bool hasFirst = a.bodyPlusOne != 0, hasSecond = b.bodyPlusOne != 0;
    return (hasFirst && hasSecond) || (hasFirst && b.isStatic) || (hasSecond && a.isStatic);
}

// Both lists one behind the other; they only take up `room` when there are two.
std::span<const std::int32_t> Join(std::span<const std::int32_t> first, std::span<const std::int32_t> second,
                                   std::vector<std::int32_t>& room) {
    // The result points into the first list or into the room, so it holds only while that one
    // stays unchanged. Two joined lists in use at once need a room each.
    if (second.empty()) return first;
    room.assign(first.begin(), first.end());
    room.insert(room.end(), second.begin(), second.end());
    return room;
}

// For values from zero up and a positive divisor: 512 by 512 gives 1, 513 by 512 gives 2.
std::int64_t DivideUp(std::int64_t value, std::int64_t by) {
    return (value + by - 1) / by;
}

}  // namespace

void CollisionPipeline::Run(const ColliderRegistry& registry, const SpatialGridManager& grid,
                            std::uint32_t flags, Pairs pairs) {
    // Comes before the early return, so that a run with nothing to search leaves empty lists and
    // not those of the run before.
    Reset(pairs);
    const bool hasDynamics = registry.DynamicSnapshotCount() > 0;
    if (!hasDynamics || (registry.ActiveLayerMask() & registry.ActiveCollisionMaskUnion()) == 0) return;

    const auto start = std::chrono::steady_clock::now();
    // When only body results are wanted, pairs that cannot push are dropped before the exact shape
    // test. Raw results and events need triggers too, so either flag turns that filter off.
    if (pairs == Pairs::All)
        FindAllPairs(registry, grid, (flags & (RawResults | BodyResults | CollisionEvents)) == BodyResults);
    else
        FindInjectedPairs(registry, grid);
    // Covers searching and sorting, but not the writing of the outputs.
    const std::chrono::duration<float, std::milli> taken = std::chrono::steady_clock::now() - start;
    counters_.CandidateCompleteMilliseconds = taken.count();
    counters_.NarrowPhaseHitCount = static_cast<std::int32_t>(hits_[kMoving].size() + hits_[kStatic].size());
    WriteOutputs(registry, flags);
}

void CollisionPipeline::Reset(Pairs pairs) {
    for (Hits& hits : hits_) hits.clear();
    manifolds_.clear();
    rawResults_.clear();
    bodyContacts_.Clear();
    // How crowded the cells are is only counted when all pairs are searched.
    if (pairs == Pairs::All) counters_ = {.CandidateBufferCapacity = counters_.CandidateBufferCapacity};
    // These belong to a single run in both modes, whereas the crowding figures outlive a search of
    // injected pairs.
    counters_.BroadPhaseCandidateCount = counters_.NarrowPhaseHitCount = 0;
    counters_.CandidateBufferGrowthCount = 0;
    counters_.CandidateCompleteMilliseconds = 0;
}

void CollisionPipeline::FindAllPairs(const ColliderRegistry& registry, const SpatialGridManager& grid,
                                     bool forBodies) {
    const GridLayer &dynamics = grid.Dynamic(), &statics = grid.Static();
    if (dynamics.IsEmpty()) return;
    CountChecks(dynamics, statics.IsEmpty() ? nullptr : &statics);
    // The moving half is not sorted later, so these indices must ascend. Injected ones stand
    // behind the colliders and can simply be appended.
    const auto moving =
        Join(registry.DynamicSnapshotIndices(), registry.InjectedDynamicSnapshotIndices(), moving_);
    const auto standing =
        Join(registry.StaticSnapshotIndices(), registry.InjectedStaticSnapshotIndices(), static_);
    const std::int32_t injected = registry.HasInjectedSnapshots() ? registry.InjectedRevision() : -1;
    const float cellSize = dynamics.CellSize();
    grids_[kMoving].Assign(registry, moving, {registry.DynamicRevision(), injected, cellSize});
    grids_[kStatic].Assign(registry, standing, {registry.StaticRevision(), injected, cellSize});
    // Static colliders are targets but not sources here, so a mixed pair is found from its moving
    // side alone.
    FindHits({registry, moving, {&grids_[kMoving], &grids_[kStatic]}, true, forBodies});
    // Mixed hits come in the order of their moving source, which may hold the larger index: 2
    // meeting static 7, then 5 meeting static 1, gives (2, 7) before (1, 5).
    SortHits(hits_[kStatic], registry.ActiveColliderCount());
}

void CollisionPipeline::FindInjectedPairs(const ColliderRegistry& registry, const SpatialGridManager& grid) {
    const float cellSize = grid.ComponentDynamic().CellSize();
    GridsByLayer &moving = grids_[kMoving], &standing = grids_[kStatic];
    // Only colliders are filed, hence -1 in place of the injected revision, the same value
    // FindAllPairs uses when nothing is injected.
    moving.Assign(registry, registry.DynamicSnapshotIndices(), {registry.DynamicRevision(), -1, cellSize});
    standing.Assign(registry, registry.StaticSnapshotIndices(), {registry.StaticRevision(), -1, cellSize});
    FindHits({registry, registry.InjectedDynamicSnapshotIndices(), {&moving, &standing}});
    // A pair with a static snapshot belongs to the static half, though its partner moves.
    FindHits({registry, registry.InjectedStaticSnapshotIndices(), {nullptr, &moving}});
    // The sources are the injected snapshots with the larger indices, so even the moving half
    // arrives out of order: (3, 10) may come before (1, 11).
    for (Hits& hits : hits_) SortHits(hits, registry.ActiveColliderCount());
}

void CollisionPipeline::FindHits(const Search& search) {
    if (search.sources.empty()) return;
    // Done before the workers start, because all pieces share these grids.
    for (GridsByLayer* grids : search.targets)
        if (grids) grids->PrepareFor(search.registry, search.sources);
    const std::size_t pieceCount = (search.sources.size() + kCollidersPerPiece - 1) / kCollidersPerPiece;
    // The list must not grow inside the parallel part, where it would move pieces that workers are
    // writing to. It keeps its length for later runs.
    while (pieces_.size() < pieceCount)
        for (Hits& hits : pieces_.emplace_back().hits) hits.reserve(kCollidersPerPiece);
    // Each piece covers a fixed range of sources and is written by one worker, so no locking is
    // needed.
    engine::ParallelFor(static_cast<std::int64_t>(pieceCount), 1, [&](std::int32_t begin, std::int32_t end) {
        for (auto piece = static_cast<std::size_t>(begin); piece < static_cast<std::size_t>(end); ++piece)
            SearchPiece(search, piece * kCollidersPerPiece,
                        std::min(search.sources.size(), (piece + 1) * kCollidersPerPiece), pieces_[piece]);
    });
    // Pieces beyond pieceCount may still hold hits of a larger search and must be left out.
    for (const Piece& piece : std::span(pieces_).first(pieceCount))
        counters_.BroadPhaseCandidateCount += piece.candidates;
    for (const Half half : {kMoving, kStatic}) {
        ReserveByDoubling(hits_[half], search.sources.size());
        for (const Piece& piece : std::span(pieces_).first(pieceCount))
            hits_[half].insert(hits_[half].end(), piece.hits[half].begin(), piece.hits[half].end());
    }
    // The room that is told grows by powers of two of the hits, and never shrinks.
    const auto hits = static_cast<std::int32_t>(hits_[kMoving].size() + hits_[kStatic].size());
    // With 300 hits the figure becomes 512 and stays there until a 513th makes it 1024.
    // FindInjectedPairs comes here twice with hits_ adding up, so one run can count two growths.
    if (hits <= counters_.CandidateBufferCapacity) return;
    counters_.CandidateBufferCapacity =
        static_cast<std::int32_t>(std::bit_ceil(static_cast<std::uint32_t>(hits)));
    ++counters_.CandidateBufferGrowthCount;
}

void CollisionPipeline::SearchPiece(const Search& search, std::size_t begin, std::size_t stop, Piece& piece) {
    // Pieces are reused from search to search, so old hits would otherwise be joined in again.
    for (Hits& hits : piece.hits) hits.clear();
    piece.candidates = 0;
    const auto snapshots = search.registry.ActiveSnapshots();
    const auto traits = search.registry.ActiveTraits();
    for (const std::int32_t source : search.sources.subspan(begin, stop - begin)) {
        const auto at = static_cast<std::size_t>(source);
        // The grid has refused it when it lies in no cell.
        const bool isFiled = snapshots[at].MaxCellX >= snapshots[at].MinCellX;
        // A mask that accepts none of the layers present cannot pass CanBePair, so the grid need
        // not be asked.
        if (!isFiled || (traits[at].mask & search.registry.ActiveLayerMask()) == 0) continue;
        for (const Half half : {kMoving, kStatic})
            if (search.targets[half]) SearchAround(search, source, half, piece);
    }
}

void CollisionPipeline::SearchAround(const Search& search, std::int32_t source, Half half, Piece& piece) {
    const auto snapshots = search.registry.ActiveSnapshots();
    const auto traits = search.registry.ActiveTraits();
    const LightColliderSnapshot& shape = snapshots[static_cast<std::size_t>(source)];
    const PairTraits& own = traits[static_cast<std::size_t>(source)];
    const std::uint32_t presentLayers = search.registry.ActiveLayerMask();
    piece.near.Clear();
    const bool isAmongThemselves = search.areTargetsToo && half == kMoving;
    // Starting behind the source leaves out the source itself and finds each pair once: 3 and 7
    // meet when 3 is the source, not when 7 is.
    const std::int32_t first = isAmongThemselves ? source + 1 : 0;
    search.targets[half]->ForEachMet(own, [&](const GridLayer& grid) {
        grid.CollectTouching(shape.BoundsMin, shape.BoundsMax, piece.near, first);
    });
    const std::span<std::int32_t> near = piece.near.Items();
    // Moves the wanted targets to the front; what lies from end onward is leftover and must not be
    // read. The layer and body rules are cheaper than the shape test, so they go first.
    const auto end = std::remove_if(near.begin(), near.end(), [&](std::int32_t target) {
        const PairTraits& other = traits[static_cast<std::size_t>(target)];
        return !CanBePair(own, other, presentLayers) || (search.forBodies && !CanPushBodies(own, other));
    });
    // The others are put in order together, by SortHits.
    if (isAmongThemselves) std::sort(near.begin(), end);
    piece.candidates += static_cast<std::int32_t>(end - near.begin());
    LightCollisionJobResult hit;
    for (auto target = near.begin(); target != end; ++target) {
        // The smaller index is always passed first, whichever of the two was the source. The
        // normal runs from first to second, so its direction does not depend on who found whom.
        const std::int32_t low = std::min(source, *target), high = std::max(source, *target);
        if (LightPhysicsMath::TryGetCollision(snapshots[static_cast<std::size_t>(low)],
                                              snapshots[static_cast<std::size_t>(high)], low, high, hit))
            piece.hits[half].push_back(hit);
    }
}

// By the smaller, then the larger index. Thousands of bullet hits are sorted by counting, first by the one,
// then by the other index: comparing them took a quarter of the pass.
void CollisionPipeline::SortHits(Hits& hits, std::int32_t indexCount) {
    // Counting walks the whole index table twice however few hits there are, so it has to pay off:
    // with 8000 indices, fewer than 1000 hits are sorted by comparing.
    if (hits.size() < static_cast<std::size_t>(indexCount) / 8) {
        std::sort(hits.begin(), hits.end(), [](const auto& a, const auto& b) {
            return a.FirstIndex != b.FirstIndex ? a.FirstIndex < b.FirstIndex : a.SecondIndex < b.SecondIndex;
        });
        return;
    }
    ReserveByDoubling(sortedHits_, hits.size());
    sortedHits_.resize(hits.size());
    const auto sortBy = [&](std::int32_t LightCollisionJobResult::*index, auto from, auto to) {
        // Counts are stored one slot further on, so that the running sum leaves in each slot the
        // first place for that index. Indices 2, 0, 2 out of three count as 0, 1, 0, 2 and sum to
        // 0, 1, 1, 3: index 0 starts at place 0, index 2 at place 1. Every index must be below
        // indexCount.
        places_.assign(static_cast<std::size_t>(indexCount) + 1, 0);
        for (const LightCollisionJobResult& hit : from) ++places_[static_cast<std::size_t>(hit.*index) + 1];
        std::partial_sum(places_.begin(), places_.end(), places_.begin());
        for (const LightCollisionJobResult& hit : from)
            to[static_cast<std::size_t>(places_[static_cast<std::size_t>(hit.*index)]++)] = hit;
    };
    // The less important index goes first: each pass keeps equal entries in their order, so the
    // second pass preserves this one within every first index. Two passes also bring the result
    // back into hits.
    sortBy(&LightCollisionJobResult::SecondIndex, std::span(hits), std::span(sortedHits_));
    sortBy(&LightCollisionJobResult::FirstIndex, std::span(sortedHits_), std::span(hits));
}

// The figures say how crowded the cells are: they tell a designer whether the cell size fits.
void CollisionPipeline::CountChecks(const GridLayer& dynamics, const GridLayer* statics) {
    // Runs once for the moving cells and once for the static ones; totals are separate, but the
    // maxima and the work items span both.
    const auto count = [&](std::int64_t& total, std::span<const GridLayer::Cell> cells, auto&& checksOf) {
        std::int32_t occupied = 0;
        for (const GridLayer::Cell& cell : cells) {
            const std::int64_t checks = checksOf(cell);
            if (checks == 0) continue;
            ++occupied;
            total += checks;
            counters_.MaxCellPairCheckCount = std::max(counters_.MaxCellPairCheckCount, checks);
            counters_.MaxPairCellEntryCount = std::max(counters_.MaxPairCellEntryCount, cell.count);
        }
        if (total <= 0) return;
        // With 8 workers the aim is 96 items: 60000 checks give a budget of 625, while 10000 would
        // give 105 and are raised to 512.
        const std::int64_t budget =
            std::clamp(DivideUp(total, std::max(1, engine::WorkerCount()) * kTargetWorkItemsPerWorker),
                       kMinPairChecksPerWorkItem, kMaxPairChecksPerWorkItem);
        // One item for each occupied cell, then more for those above the budget: 1500 checks at
        // 625 make three items, so two are added.
        counters_.PairWorkItemCount += occupied;
        // Mostly no cell is crowded enough to make more than one.
        if (counters_.MaxCellPairCheckCount > budget)
            for (const GridLayer::Cell& cell : cells)
                if (const std::int64_t checks = checksOf(cell); checks > budget)
                    counters_.PairWorkItemCount += static_cast<std::int32_t>(DivideUp(checks, budget)) - 1;
        counters_.PairCheckBudget = std::max(counters_.PairCheckBudget, static_cast<std::int32_t>(budget));
    };
    // Five in a cell make 10 checks. Widening before the multiplication keeps a crowded cell from
    // overflowing, and a pair that shares several cells is counted in each, hence an upper bound.
    count(counters_.DynamicPairCheckUpperBound, dynamics.Cells(),
          [](const GridLayer::Cell& cell) { return std::int64_t{cell.count} * (cell.count - 1) / 2; });
    if (statics)
        count(counters_.DynamicStaticPairCheckUpperBound, statics->Cells(), [&](const GridLayer::Cell& cell) {
            // Cells are matched by their coordinates, which only works while both grids use the
            // same cell size.
            const std::int32_t others = dynamics.CountAt(cell.x, cell.y);
            counters_.MaxPairCellEntryCount = std::max(counters_.MaxPairCellEntryCount, others);
            return std::int64_t{cell.count} * others;
        });
    counters_.CandidateCapacityEstimate =
        counters_.DynamicPairCheckUpperBound + counters_.DynamicStaticPairCheckUpperBound;
    // The bound decides here, not the number of pairs that really touch, and it does so before any
    // search has begun.
    if (counters_.CandidateCapacityEstimate > INT32_MAX)
        engine::ThrowInvalidOperation("LightPhysics 候选碰撞对的理论上限超过了可增长原生列表的容量。");
}

void CollisionPipeline::WriteOutputs(const ColliderRegistry& registry, std::uint32_t flags) {
    const auto snapshots = registry.ActiveSnapshots();
    const auto traits = registry.ActiveTraits();
    // The moving half is written before the static one, which gives all three lists the order
    // their readers rely on.
    for (const Hits& hits : hits_)
        for (const LightCollisionJobResult& hit : hits) {
            const auto firstAt = static_cast<std::size_t>(hit.FirstIndex),
                       secondAt = static_cast<std::size_t>(hit.SecondIndex);
            const PairTraits &first = traits[firstAt], &second = traits[secondAt];
            if (flags & RawResults)
                rawResults_.push_back({hit.FirstIndex, hit.SecondIndex, first.instanceId, second.instanceId,
                                       hit.Normal, hit.ContactPoint, hit.Penetration});
            // Asked again because the search filters by this only when body results alone are
            // wanted, and never for injected pairs. MakeBodyContact may still yield no contact.
            if ((flags & BodyResults) && CanPushBodies(first, second))
                if (const auto contact = MakeBodyContact(snapshots[firstAt], snapshots[secondAt], hit))
                    bodyContacts_.Add(*contact);
            // Injected snapshots stand behind the colliders, and hear nothing.
            if ((flags & CollisionEvents) &&
                std::max(hit.FirstIndex, hit.SecondIndex) < registry.ComponentCount())
                AddManifold(first, second, hit);
        }
}

void CollisionPipeline::AddManifold(const PairTraits& first, const PairTraits& second,
                                    const LightCollisionJobResult& hit) {
    // The key is built from instance ids, so EventDispatcher can match the contact with the step
    // before even when places in the registry have changed.
    manifolds_.push_back({LightPhysicsGridUtility::BuildStablePairKey(first.instanceId, second.instanceId),
                          hit.FirstIndex, hit.SecondIndex, hit.Normal, hit.ContactPoint, hit.Penetration,
                          first.isStatic || second.isStatic, first.hearsStay || second.hearsStay});
}

// Goes further than Reset: the filed grids, the working buffers and the capacity figure are
// dropped as well, so the next run builds them anew.
void CollisionPipeline::Clear() {
    *this = {};
}

}  // namespace game
