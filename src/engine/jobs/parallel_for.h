#pragma once

#include "engine/base/function_ref.h"

#include <cstdint>

namespace engine {

// Calls `range(begin, end)` for pieces of 0 … count − 1 of at most `batch` items, on all processors, and
// returns when all are done. The caller helps; inside a job it runs serially. Every piece is run even when
// one fails; then the failure of the lowest piece is thrown. Write results by index, or sort them by a total
// order: nothing may depend on which piece runs first, or on the number of workers.
//   ParallelFor(count, 64, [&](std::int32_t begin, std::int32_t end) {
//       for (std::int32_t i = begin; i < end; ++i) speeds[i] = SpeedOf(units[i]);
//   });
void ParallelFor(std::int64_t count, std::int32_t batch,
                 FunctionRef<void(std::int32_t begin, std::int32_t end)> range);

// Threads that share the work, the caller's included; at least 1.
int WorkerCount();

// While it lives, parallel work started by this thread uses exactly so many workers (1 = serial), and
// WorkerCount() says so. For tests and benchmarks that compare.
class WorkerLimit {
public:
    explicit WorkerLimit(int workers);
    ~WorkerLimit();
    WorkerLimit(const WorkerLimit&) = delete;
    WorkerLimit& operator=(const WorkerLimit&) = delete;

private:
    int previous_;
};

}  // namespace engine
