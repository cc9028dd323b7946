#pragma once

#include "core/prelude.h"
#include "engine/base/profiler_counter.h"

#include <algorithm>
#include <vector>

namespace game {

// Figures that are gathered over a frame and then published as the profiler's counters.
class FrameFigures {
public:
    class Figure {
    public:
        // A level keeps its value from frame to frame; all others begin each frame at 0.
        enum class Kind { Sum, Level, Nanoseconds };

        Figure(FrameFigures& owner, std::string_view name, Kind kind = Kind::Sum,
               std::string_view category = ProfilerCounter::kScripts);

        // Negative amounts count as 0.
        void Add(std::int64_t amount = 1) { value_ += std::max<std::int64_t>(0, amount); }
        void RaiseTo(std::int64_t value) { value_ = std::max(value_, value); }
        void Set(std::int64_t value) { value_ = std::max<std::int64_t>(0, value); }

    private:
        friend class FrameFigures;
        ProfilerCounter counter_;
        Kind kind_;
        std::int64_t value_ = 0;
    };

    // The first call of a frame discards the figures of the one before, published or not.
    void EnsureFrame();
    void Publish();
    void Reset();

private:
    std::vector<Figure*> figures_;
    std::int32_t frame_ = -1;
};

}  // namespace game
