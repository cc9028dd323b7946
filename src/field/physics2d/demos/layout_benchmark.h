#pragma once

#include "field/physics2d/demos/demo_tools.h"

#include <array>
#include <vector>

namespace game {

// Shows what memory layout costs: how many of some thousand boxes overlap each of some hundred others, once
// read from whole records, once from packed bounds, four boxes at a time. Both give the same counts.
class LightPhysicsDataLayoutBenchmark final : public Component {
public:
    enum class BenchmarkLayout { CompareBoth = 0, AoSOnly = 1, SoAOnly = 2 };

    BenchmarkLayout layout = BenchmarkLayout::CompareBoth;
    bool runContinuously = true;
    int bodyCount = 4096;
    int queryCount = 256;
    int iterationsPerFrame = 1;
    int batchSize = 32;
    int randomSeed = 12345;
    Vector2 worldSize{80, 80};
    Vector2 minBoxSize{0.4f, 0.4f};
    Vector2 maxBoxSize{1.2f, 1.2f};
    Vector2 querySize{2, 2};
    float maxSpeed = 5;
    bool showOverlay = true;
    Rect overlayRect{12, 280, 440, 230};

    // Milliseconds and hits of one layout.
    struct Figures {
        double latestMs = 0, smoothedMs = 0;
        int latestHits = 0;
    };
    const Figures& Records() const { return records_; }
    const Figures& Packed() const { return packed_; }

    void RunOnce();
    void RebuildData();

    void OnCreate() override { ClampSettings(); }
    void OnEnable() override { RebuildData(); }
    void OnDisable() override;
    void OnUpdate() override;

private:
    // As large as a real body's, though only the bounds are read.
    struct Body {
        Vector2 position, velocity, boundsMin, boundsMax;
        std::int32_t collisionLayer, collisionMask;
        float padding0, padding1;
    };
    struct Group {
        std::array<float, 4> minX, minY, maxX, maxY;
    };
    struct Query {
        Vector2 min, max;
    };

    void ClampSettings();
    void PackGroups();
    void RunSelected();
    template <class Count>
    void Measure(Figures& figures, Count count);
    void ShowFigures();

    std::vector<Body> bodies_;
    std::vector<Group> groups_;
    std::vector<Query> queries_;
    std::vector<std::int32_t> results_;
    Figures records_, packed_;
    int frameCounter_ = 0;
    DemoOverlay overlay_;
};

}  // namespace game
