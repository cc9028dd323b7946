#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

namespace engine {

// Work that goes on beside the caller. Copies mean the same work; an empty handle is done.
class JobHandle {
public:
    JobHandle() = default;
    bool IsDone() const;
    // Returns when the work is done, helping meanwhile; throws its failure, each time. Whoever lends data to
    // a job waits for it before the data goes.
    void Wait() const;

private:
    friend JobHandle StartJob(std::function<void()>, std::vector<JobHandle>);
    struct State;
    std::shared_ptr<State> state_;
};

// Begins once all of `after` are done. When one of those failed the work isn't run, and fails the same way.
JobHandle StartJob(std::function<void()> work, std::vector<JobHandle> after = {});
// A parallel loop as a job: see ParallelFor.
JobHandle StartParallelFor(std::int64_t count, std::int32_t batch,
                           std::function<void(std::int32_t begin, std::int32_t end)> range,
                           std::vector<JobHandle> after = {});
// Waits for all, then throws the first failure in the order given.
void WaitForAll(const std::vector<JobHandle>& jobs);

}  // namespace engine
