/*
 * Times the same overlap count in two memory layouts and draws the figures on an overlay.
 * RebuildData fills random bodies and queries from the seed, and PackGroups copies the bodies'
 * bounds into groups of four. RunOnce rebuilds when the counts no longer fit, then RunSelected
 * hands one or both counting loops to Measure, which spreads the queries over jobs. Both loops
 * write to results_, so they run one after the other and each sums its hits before the next
 * begins. Whatever changes bodies_ has to repack groups_ as well.
 */
#include "field/physics2d/demos/layout_benchmark.h"

#include "engine/base/format.h"
#include "engine/jobs/parallel_for.h"
#include "engine/registry/register.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>
#include <limits>
#include <numeric>

namespace game {
namespace {

using Benchmark = LightPhysicsDataLayoutBenchmark;

Vector2 AtLeast(Vector2 v, Vector2 least) {
    return {std::max(v.x, least.x), std::max(v.y, least.y)};
}

// Zero stands for a layout that has not been measured since the last rebuild.
std::string TimeText(double ms) {
    return ms > 0 ? Format("{0:0.000}", ms) : "N/A";
}

}  // namespace

REGISTER_ENUM(LightPhysicsDataLayoutBenchmark::BenchmarkLayout).All();
REGISTER_TYPE(LightPhysicsDataLayoutBenchmark)
    .Field("layout", &Benchmark::layout)
    .Field("runContinuously", &Benchmark::runContinuously)
    .Field("bodyCount", &Benchmark::bodyCount)
    .Field("queryCount", &Benchmark::queryCount)
    .Field("iterationsPerFrame", &Benchmark::iterationsPerFrame)
    .Field("batchSize", &Benchmark::batchSize)
    .Field("randomSeed", &Benchmark::randomSeed)
    .Field("worldSize", &Benchmark::worldSize)
    .Field("minBoxSize", &Benchmark::minBoxSize)
    .Field("maxBoxSize", &Benchmark::maxBoxSize)
    .Field("querySize", &Benchmark::querySize)
    .Field("maxSpeed", &Benchmark::maxSpeed)
    .Field("showOverlay", &Benchmark::showOverlay)
    .Property(
        "overlayRect",
        [](const Benchmark& b) {
            // The rectangle travels as x, y, width, height; the setter below takes z as width and
            // w as height.
            return Vector4{b.overlayRect.x, b.overlayRect.y, b.overlayRect.width, b.overlayRect.height};
        },
        [](Benchmark& b, const Vector4& v) {
            b.overlayRect = {v.x, v.y, v.z, v.w};
        })
    .Operation("RunOnce", &Benchmark::RunOnce)
    .Operation("RebuildData", &Benchmark::RebuildData);

// The order matters: minBoxSize is raised first because maxBoxSize is then raised to it. A world
// of {-80, 0.5} becomes {80, 1}.
void Benchmark::ClampSettings() {
    worldSize = AtLeast({std::fabs(worldSize.x), std::fabs(worldSize.y)}, {1, 1});
    minBoxSize = AtLeast(minBoxSize, {0.01f, 0.01f});
    maxBoxSize = AtLeast(maxBoxSize, minBoxSize);
    querySize = AtLeast(querySize, {0.01f, 0.01f});
    // A count of 0 becomes 1. Measure divides by iterationsPerFrame, and a xorshift state of zero
    // would never leave zero.
    for (int* count : {&randomSeed, &bodyCount, &queryCount, &iterationsPerFrame, &batchSize})
        *count = std::max(*count, 1);
    maxSpeed = std::max(maxSpeed, 0.0f);
}

// The draws come in a fixed order, so the same seed and settings give the same boxes. Inserting a
// draw changes everything generated after it.
void Benchmark::RebuildData() {
    XorShift32 random(static_cast<std::uint32_t>(randomSeed));
    const auto draw = [&] {
        const float x = random.Unit();
        return Vector2{x, random.Unit()};
    };
    bodies_.clear();
    for (int i = 0; i < bodyCount; ++i) {
        // With draws from 0 to 1, a world 80 wide gives positions from -40 to 40, centred on the
        // origin.
        const Vector2 position = draw() * worldSize - worldSize / 2;
        // Half extents are blended between the two limits: sizes 0.4 to 1.2 give halves of 0.2 to
        // 0.6, separately for x and y.
        const Vector2 half = minBoxSize / 2 + draw() * (maxBoxSize / 2 - minBoxSize / 2);
        const Vector2 velocity = draw() * (2 * maxSpeed) - Vector2{maxSpeed, maxSpeed};
        bodies_.push_back(
            {position, velocity, position - half, position + half, 1, -1, position.x / 2, position.y / 2});
    }
    queries_.clear();
    for (int i = 0; i < queryCount; ++i) {
        const Vector2 center = draw() * worldSize - worldSize / 2;
        queries_.push_back({center - querySize / 2, center + querySize / 2});
    }
    // One slot per query, so that jobs can write by index without sharing a slot.
    results_.assign(queries_.size(), 0);
    // Old timings belong to the old data: with the counter and figures at zero, smoothing starts
    // afresh.
    frameCounter_ = 0;
    records_ = packed_ = {};
    PackGroups();
}

void Benchmark::PackGroups() {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Lanes past the last body overlap nothing.
    Group empty;
    empty.minX.fill(kInfinity);
    empty.minY.fill(kInfinity);
    empty.maxX.fill(-kInfinity);
    empty.maxY.fill(-kInfinity);
    // Rounded up: five bodies need (5 + 3) / 4 = 2 groups. The fifth, index 4, goes to group 1,
    // lane 0, and the other three lanes keep their infinite bounds.
    groups_.assign((bodies_.size() + 3) / 4, empty);
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        Group& group = groups_[i / 4];
        group.minX[i % 4] = bodies_[i].boundsMin.x;
        group.minY[i % 4] = bodies_[i].boundsMin.y;
        group.maxX[i % 4] = bodies_[i].boundsMax.x;
        group.maxY[i % 4] = bodies_[i].boundsMax.y;
    }
}

// The emptied lists no longer fit the counts, so a later RunOnce builds them again before it
// measures.
void Benchmark::OnDisable() {
    bodies_ = {};
    groups_ = {};
    queries_ = {};
    results_ = {};
}

void Benchmark::OnUpdate() {
    if (runContinuously) RunOnce();
    if (showOverlay) ShowFigures();
}

void Benchmark::RunOnce() {
    // Just the two counts are compared. A new seed, world size or box size takes effect with the
    // next RebuildData.
    const bool fits = std::ssize(bodies_) == bodyCount && std::ssize(queries_) == queryCount;
    if (!fits) RebuildData();
    RunSelected();
}

void Benchmark::RunSelected() {
    // Counted before measuring, so that Measure sees 1 in the first run after a rebuild.
    ++frameCounter_;
    if (layout != BenchmarkLayout::SoAOnly)
        Measure(records_, [this](const Query& query) {
            std::int32_t count = 0;
            // Each comparison gives 0 or 1, and & joins them without branching. Boxes that merely
            // share an edge count as overlapping.
            for (const Body& body : bodies_)
                count += (body.boundsMin.x <= query.max.x) & (body.boundsMin.y <= query.max.y) &
                         (body.boundsMax.x >= query.min.x) & (body.boundsMax.y >= query.min.y);
            return count;
        });
    if (layout != BenchmarkLayout::AoSOnly)
        Measure(packed_, [this](const Query& query) {
            using Lanes = float __attribute__((vector_size(16)));
            using Hits = std::int32_t __attribute__((vector_size(16)));
            const auto load = [](const std::array<float, 4>& lanes) { return std::bit_cast<Lanes>(lanes); };
            // A lane that overlaps is −1.
            Hits hits{};
            // One comparison covers four bodies, and the lanes add up separately. Lane sums of -2,
            // 0, -1 and 0 are negated to 3 hits.
            for (const Group& group : groups_)
                hits += (load(group.minX) <= query.max.x) & (load(group.minY) <= query.max.y) &
                        (load(group.maxX) >= query.min.x) & (load(group.maxY) >= query.min.y);
            return -(hits[0] + hits[1] + hits[2] + hits[3]);
        });
}

// Runs the counter over the queries iterationsPerFrame times and times the whole. It relies on
// ParallelFor coming back after its batches are done, since the clock and the sum are read right
// after it.
template <class Count>
void Benchmark::Measure(Figures& figures, Count count) {
    const auto start = std::chrono::steady_clock::now();
    for (int iteration = 0; iteration < iterationsPerFrame; ++iteration)
        ParallelFor(std::ssize(queries_), batchSize, [&](std::int32_t begin, std::int32_t end) {
            for (auto i = static_cast<std::size_t>(begin); i < static_cast<std::size_t>(end); ++i)
                results_[i] = count(queries_[i]);
        });
    const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
    figures.latestMs = taken.count() / iterationsPerFrame;
    // Iterations overwrite the same slots, so this is the hit count of one pass, not of all
    // iterations together.
    figures.latestHits = std::accumulate(results_.begin(), results_.end(), 0);
    // A layout that is switched on later still has a smoothed time of 0, so it too starts from its
    // own first measurement. Afterwards a tenth of the difference is added: 2.0 ms followed by 3.0
    // ms gives 2.1 ms.
    const bool isFirst = frameCounter_ < 2 || figures.smoothedMs <= 0;
    figures.smoothedMs =
        isFirst ? figures.latestMs : figures.smoothedMs + (figures.latestMs - figures.smoothedMs) * 0.1;
}

void Benchmark::ShowFigures() {
    // The first factor is widened, so the whole product is 64 bits wide. 4096 bodies and 256
    // queries make 1048576 checks for one layout.
    const std::int64_t checks = std::int64_t{bodyCount} * queryCount * iterationsPerFrame;
    // A layout that is switched off keeps its last smoothed time until the next rebuild, so a
    // ratio can still be shown. 2.0 ms against 0.5 ms reads "4.00x".
    const bool hasBoth = records_.smoothedMs > 0.000001 && packed_.smoothedMs > 0.000001;
    const std::string speedup =
        hasBoth ? Format("{0:0.00}x", records_.smoothedMs / packed_.smoothedMs) : "N/A";
    overlay_.Show(
        Object(), overlayRect,
        Format("Data Layout Benchmark: AoS vs SoA Broad Phase\nLayout: {0}\nBodies: {1}\nQueries: {2}\n"
               "Iterations / Frame: {3}\nAABB Checks / Frame: {4}\n",
               EnumName(layout), bodyCount, queryCount, iterationsPerFrame, checks) +
            Format("AoS ms: {0} | Hits: {1}\nSoA SIMD4 ms: {2} | Hits: {3}\nSoA Speedup: {4}\n"
                   "AoS job reads full body structs.\nSoA job compares 4 AABBs per loop with float4 lanes.",
                   TimeText(records_.smoothedMs), records_.latestHits, TimeText(packed_.smoothedMs),
                   packed_.latestHits, speedup));
}

}  // namespace game
