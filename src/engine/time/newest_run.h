#pragma once

#include <cstdint>

namespace engine {

// For work that spreads over many frames and may be asked for anew meanwhile. The work keeps its number and
// asks after every wait whether it still counts:
//
//     Routine Panel::Refresh(int run) {
//         for (const Row& row : Rows()) { Show(row); co_await NextFrame(); if (!runs_.IsNewest(run))
//         co_return; }
//     }
//     StartRoutine(Refresh(runs_.Begin()));
class NewestRun {
public:
    // Every run before this one is out of date.
    std::int32_t Begin() { return ++newest_; }
    void Cancel() { ++newest_; }
    bool IsNewest(std::int32_t run) const { return run == newest_; }

private:
    std::int32_t newest_ = 0;
};

}  // namespace engine
