#pragma once

#include "field/physics2d/world/body_contact.h"
#include "field/physics2d/world/grids_by_layer.h"
#include "field/physics2d/world/physics_math.h"

#include <array>
#include <span>
#include <vector>

namespace game {

class SpatialGridManager;

// A touching pair by index and id, for those who asked about snapshots without colliders.
struct LightRawCollisionResult {
    std::int32_t FirstIndex = 0;
    std::int32_t SecondIndex = 0;
    std::int32_t FirstInstanceId = 0;
    std::int32_t SecondInstanceId = 0;
    Vector2 Normal;
    Vector2 ContactPoint;
    float Penetration = 0;

    bool operator==(const LightRawCollisionResult&) const = default;
};

// A touching pair of colliders.
struct LightCollisionManifold {
    // Of their ids, which last.
    std::uint64_t PairKey = 0;
    // Their places in the registry, which change when others leave.
    std::int32_t First = 0;
    std::int32_t Second = 0;
    // From the first toward the second.
    Vector2 Normal;
    Vector2 ContactPoint;
    float Penetration = 0;
    bool HasStatic = false;
    // One of them wants to hear of it for as long as it lasts.
    bool IsStayHeard = false;
};

// Finds the pairs that touch: those whose bounds overlap, from the grid, then by their exact shapes.
class CollisionPipeline {
public:
    enum OutputFlags : std::uint32_t { None = 0, RawResults = 1, BodyResults = 2, CollisionEvents = 4 };
    // InjectedAgainstColliders leaves out the pairs of two colliders and of two injected snapshots. It suits
    // thousands of bullets: they are looked up among the colliders, and never filed themselves.
    enum class Pairs { All, InjectedAgainstColliders };

    struct Counters {
        std::int32_t BroadPhaseCandidateCount = 0;
        std::int32_t NarrowPhaseHitCount = 0;
        // How many checks it would take to try every pair within every cell.
        std::int64_t DynamicPairCheckUpperBound = 0;
        std::int64_t DynamicStaticPairCheckUpperBound = 0;
        std::int64_t CandidateCapacityEstimate = 0;
        std::int32_t CandidateBufferCapacity = 0;
        std::int32_t CandidateBufferGrowthCount = 0;
        float CandidateCompleteMilliseconds = 0;
        std::int32_t PairWorkItemCount = 0;
        std::int32_t PairCheckBudget = 0;
        std::int32_t MaxPairCellEntryCount = 0;
        std::int64_t MaxCellPairCheckCount = 0;
    };

    void Run(const ColliderRegistry& registry, const SpatialGridManager& grid, std::uint32_t outputFlags,
             Pairs pairs = Pairs::All);

    // Valid until the next run. Pairs of two moving colliders come first, then those with a static one; both
    // by the smaller, then the larger index. Events, hits and the solver's result depend on this order.
    std::vector<LightCollisionManifold>& CurrentManifolds() { return manifolds_; }
    const std::vector<LightRawCollisionResult>& CurrentRawResults() const { return rawResults_; }
    std::span<LightBodyCollisionResult> CurrentBodyResults() { return bodyContacts_.Contacts(); }
    const Counters& LastRun() const { return counters_; }
    void Clear();

private:
    using PairTraits = ColliderRegistry::PairTraits;
    using Hits = std::vector<LightCollisionJobResult>;
    // Pairs of two moving colliders, and pairs with a static one.
    enum Half { kMoving, kStatic, kHalfCount };
    // One piece of a search; put together in order, the pieces give the same lists whatever the number of
    // workers.
    struct Piece {
        std::array<Hits, kHalfCount> hits;
        IndexBuffer near;
        std::int32_t candidates = 0;
    };
    // Which colliders are looked up among which.
    struct Search {
        const ColliderRegistry& registry;
        std::span<const std::int32_t> sources;
        // By half; null = not asked for.
        std::array<GridsByLayer*, kHalfCount> targets;
        // The sources are the moving targets too: such a pair is found from its smaller index.
        bool areTargetsToo = false;
        // Only pairs that push bodies are wanted.
        bool forBodies = false;
    };

    void Reset(Pairs pairs);
    void FindAllPairs(const ColliderRegistry& registry, const SpatialGridManager& grid, bool forBodies);
    void FindInjectedPairs(const ColliderRegistry& registry, const SpatialGridManager& grid);
    void FindHits(const Search& search);
    static void SearchPiece(const Search& search, std::size_t begin, std::size_t stop, Piece& piece);
    static void SearchAround(const Search& search, std::int32_t source, Half half, Piece& piece);
    void SortHits(Hits& hits, std::int32_t indexCount);
    void CountChecks(const GridLayer& dynamics, const GridLayer* statics);
    void WriteOutputs(const ColliderRegistry& registry, std::uint32_t flags);
    void AddManifold(const PairTraits& first, const PairTraits& second, const LightCollisionJobResult& hit);

    std::vector<Piece> pieces_;
    std::vector<std::int32_t> moving_, static_;
    // Of the colliders in the last search.
    std::array<GridsByLayer, kHalfCount> grids_;
    std::array<Hits, kHalfCount> hits_;
    Hits sortedHits_;
    std::vector<std::int32_t> places_;
    std::vector<LightCollisionManifold> manifolds_;
    std::vector<LightRawCollisionResult> rawResults_;
    BodyContactList bodyContacts_;
    Counters counters_;
};

}  // namespace game
