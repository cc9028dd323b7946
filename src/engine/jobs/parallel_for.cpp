#include "engine/jobs/parallel_for.h"

#include "engine/base/error.h"

#include <tbb/global_control.h>
#include <tbb/info.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <limits>
#include <map>
#include <memory>
#include <mutex>

namespace engine {
namespace {

// Tests compare 1 and 8 workers on any machine.
constexpr int kLeastThreads = 8;

thread_local bool isInsideJob = false;
thread_local int workerLimit = 0;  // 0: all

// Marks this thread as working inside a job, where parallel loops run serially.
class JobScope {
public:
    JobScope() = default;
    JobScope(const JobScope&) = delete;
    ~JobScope() { isInsideJob = wasInside_; }

private:
    bool wasInside_ = std::exchange(isInsideJob, true);
};

// Arenas are kept: making one costs more than a small loop.
tbb::task_arena& ArenaFor(int workers) {
    static std::mutex mutex;
    static const tbb::global_control threads(
        tbb::global_control::max_allowed_parallelism,
        static_cast<std::size_t>(std::max(tbb::info::default_concurrency(), kLeastThreads)));
    static std::map<int, std::unique_ptr<tbb::task_arena>> arenas;
    const std::lock_guard lock(mutex);
    auto& arena = arenas[workers];
    if (!arena) arena = std::make_unique<tbb::task_arena>(workers);
    return *arena;
}

// Cuts the loop into pieces, and keeps the failure of the lowest.
class Pieces {
public:
    Pieces(std::int64_t count, std::int32_t batch, const FunctionRef<void(std::int32_t, std::int32_t)>& range)
        : count_(count), batch_(std::max(batch, 1)), range_(range) {}

    std::int64_t Count() const { return (count_ + batch_ - 1) / batch_; }

    void Run(std::int64_t piece) {
        const JobScope inside;
        const std::int64_t begin = piece * batch_;
        try {
            range_(static_cast<std::int32_t>(begin),
                   static_cast<std::int32_t>(std::min(begin + batch_, count_)));
        } catch (...) {
            const std::lock_guard lock(mutex_);
            if (piece >= failedPiece_) return;
            failedPiece_ = piece;
            failure_ = std::current_exception();
        }
    }
    void ThrowIfFailed() const {
        if (failure_) std::rethrow_exception(failure_);
    }

private:
    std::int64_t count_;
    std::int64_t batch_;
    const FunctionRef<void(std::int32_t, std::int32_t)>& range_;
    std::mutex mutex_;
    std::int64_t failedPiece_ = std::numeric_limits<std::int64_t>::max();
    std::exception_ptr failure_;
};

// One task a worker, and each takes the next piece until none is left: nobody waits for a worker that got a
// large share and then lost its processor.
void RunInParallel(Pieces& pieces, int workers) {
    std::atomic<std::int64_t> next = 0;
    const auto help = [&](int) {
        for (std::int64_t piece; (piece = next.fetch_add(1, std::memory_order_relaxed)) < pieces.Count();)
            pieces.Run(piece);
    };
    const int helpers = static_cast<int>(std::min<std::int64_t>(workers, pieces.Count()));
    // Isolated: a waiting caller would otherwise pick up somebody's long job and come back late.
    tbb::this_task_arena::isolate([&] { tbb::parallel_for(0, helpers, help, tbb::simple_partitioner()); });
}

}  // namespace

void ParallelFor(std::int64_t count, std::int32_t batch,
                 FunctionRef<void(std::int32_t begin, std::int32_t end)> range) {
    if (count > std::numeric_limits<std::int32_t>::max()) ThrowOutOfRange("count");
    Pieces pieces(count, batch, range);
    const int workers = WorkerCount();
    if (isInsideJob || workers == 1 || pieces.Count() <= 1)
        for (std::int64_t piece = 0; piece < pieces.Count(); ++piece) pieces.Run(piece);
    else
        ArenaFor(workers).execute([&] { RunInParallel(pieces, workers); });
    pieces.ThrowIfFailed();
}

int WorkerCount() {
    return workerLimit > 0 ? workerLimit : std::max(tbb::info::default_concurrency(), 1);
}

WorkerLimit::WorkerLimit(int workers) : previous_(std::exchange(workerLimit, std::max(workers, 1))) {}
WorkerLimit::~WorkerLimit() {
    workerLimit = previous_;
}

}  // namespace engine
