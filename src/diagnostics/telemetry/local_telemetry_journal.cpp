/*
 * Takes lines from the game into a bounded queue and writes them to files on a background thread.
 * TryEnqueue adds under the lock, WaitForLine hands lines out in the same order, and SegmentWriter
 * frames and appends them. Both sides meet only in Shared, which each keeps alive. An exception on
 * the thread ends in Fail, after which new lines are refused and counted. Dispose lets the queue
 * run empty but waits only a short while for it.
 */
#include "diagnostics/telemetry/local_telemetry_journal.h"

#include "engine/base/hash.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace game {
namespace {

// SHA-256 gives 32 bytes, written as two hexadecimal digits each.
constexpr std::size_t kDigestLength = 64;
constexpr std::chrono::milliseconds kLongestDispose{250};

// With the digest, the tab and the line's end.
std::int64_t FramedSize(std::string_view json) {
    // A text of 10 bytes takes 10 + 64 + 2 = 76. Queue, segment and disk limits all count in this
    // size.
    return static_cast<std::int64_t>(json.size() + kDigestLength + 2);
}

// The files of one session.
class SegmentWriter {
public:
    SegmentWriter(FilePath directory, std::string prefix, const LocalTelemetryJournal::Limits& limits)
        : directory_(std::move(directory)), prefix_(std::move(prefix)), limits_(limits) {
        // Runs on the writer's thread, so a slow or failing folder does not hold up the game.
        CreateFolder(directory_);
        for (const FileInfo& file : ListFiles(directory_, "*.jsonl")) diskTotal_ += file.length;
    }

    void Write(std::string_view json) {
        const std::int64_t size = FramedSize(json);
        diskTotal_ += size;
        // Thrown before anything is written, and it ends the writer for good, so the total already
        // raised needs no correction. A line that lands exactly on the limit is still written.
        if (diskTotal_ > limits_.disk) throw Error(ErrorKind::IO, "Local telemetry quota reached.");
        // With a limit of 1000 and 950 used, a line of 60 starts a new file. Lines are never
        // split: one larger than the limit gets a file to itself.
        if (segment_.empty() || segmentSize_ + size > limits_.segment) {
            segment_ = directory_ / (prefix_ + "-" + std::to_string(segmentCount_++) + ".jsonl");
            segmentSize_ = 0;
            WriteNewFile(segment_, {});
        }
        AppendToFile(segment_, LocalTelemetryJournal::Frame(json) + "\n");
        segmentSize_ += size;
    }

private:
    FilePath directory_, segment_;
    std::string prefix_;
    LocalTelemetryJournal::Limits limits_;
    std::int64_t diskTotal_ = 0, segmentSize_ = 0, segmentCount_ = 0;
};

}  // namespace

struct LocalTelemetryJournal::Shared {
    explicit Shared(const Limits& chosen) : limits(chosen) {}

    // None when the journal is disposed and all is written.
    std::optional<std::string> WaitForLine() {
        std::unique_lock lock(gate);
        // The condition is tested under the lock, so a line queued before the wait began is not
        // overlooked and a spurious wake does no harm.
        changed.wait(lock, [&] { return stopping || !queue.empty(); });
        // Can only be empty here when stopping; while lines remain, stopping is passed over and
        // they are still handed out.
        if (queue.empty()) return std::nullopt;
        std::string json = std::move(queue.front());
        queue.pop_front();
        queuedBytes -= FramedSize(json);
        return json;
    }

    // Sets the failure and clears the queue under one lock, so no line can slip in between and lie
    // there unwritten. With 3 lines queued and one in hand, 4 are counted as lost.
    void Fail(ErrorKind kind) {
        const std::lock_guard lock(gate);
        failure = ErrorKindName(kind);
        // The line in hand is lost too.
        dropped += std::ssize(queue) + 1;
        queue.clear();
        queuedBytes = 0;
    }

    const Limits limits;
    // Atomic, so that the counts can be read without taking the lock.
    std::atomic<std::int64_t> written = 0, dropped = 0;

    // Guards all below, and is never held during work on files.
    std::mutex gate;
    std::condition_variable changed;
    std::deque<std::string> queue;
    std::int64_t queuedBytes = 0;
    bool stopping = false;
    std::string failure;
};

LocalTelemetryJournal::LocalTelemetryJournal(FilePath directory, std::string sessionId, const Limits& limits)
    : shared_(std::make_shared<Shared>(limits)),
      worker_(StartWriter(shared_, std::move(directory), std::move(sessionId))) {}

BackgroundThread LocalTelemetryJournal::StartWriter(std::shared_ptr<Shared> shared, FilePath directory,
                                                    std::string prefix) {
    // Checked on the caller's thread, where the constructor can still throw; inside the writer it
    // would end up as a mere failure text. Allowing only hexadecimal digits also keeps path
    // separators out of the file names.
    if (prefix.size() != 32 || prefix.find_first_not_of("0123456789abcdefABCDEF") != std::string::npos)
        ThrowArgument("Invalid session ID.");
    return BackgroundThread("QORU Local Telemetry", [shared, directory, prefix] {
        try {
            SegmentWriter files(directory, prefix, shared->limits);
            while (const std::optional<std::string> json = shared->WaitForLine()) {
                files.Write(*json);
                // Counted after the write has returned, so a line that failed is not among them.
                ++shared->written;
            }
        } catch (...) {
            shared->Fail(ToError(std::current_exception()).Kind());
        }
    });
}

bool LocalTelemetryJournal::TryEnqueue(std::string json) {
    // An empty text is refused without being counted as lost.
    if (json.empty()) return false;
    const std::int64_t size = FramedSize(json);
    const std::lock_guard lock(shared_->gate);
    // With 100 bytes of room left, a framed size of 100 still fits and 101 is refused.
    if (shared_->stopping || !shared_->failure.empty() ||
        shared_->limits.memory - shared_->queuedBytes < size) {
        ++shared_->dropped;
        return false;
    }
    shared_->queue.push_back(std::move(json));
    shared_->queuedBytes += size;
    shared_->changed.notify_one();
    return true;
}

void LocalTelemetryJournal::Dispose() {
    {
        const std::lock_guard lock(shared_->gate);
        // Makes a second call harmless, such as the destructor's after an explicit Dispose.
        if (std::exchange(shared_->stopping, true)) return;
    }
    // The lock is already released, so the woken writer can take it at once.
    shared_->changed.notify_all();
    worker_.Join(kLongestDispose);
}

std::int64_t LocalTelemetryJournal::Written() const {
    return shared_->written;
}

std::int64_t LocalTelemetryJournal::Dropped() const {
    return shared_->dropped;
}

std::int64_t LocalTelemetryJournal::QueuedBytes() const {
    const std::lock_guard lock(shared_->gate);
    return shared_->queuedBytes;
}

std::string LocalTelemetryJournal::Failure() const {
    const std::lock_guard lock(shared_->gate);
    return shared_->failure;
}

std::string LocalTelemetryJournal::Frame(std::string_view json) {
    return Sha256Hex(json, HexCase::Upper) + '\t' + std::string(json);
}

// Frames the text again and compares the whole line, so a changed byte, a lower-case digest or a
// line end left on makes it fail. The output is cleared first, so line must not be a view into
// json.
bool LocalTelemetryJournal::TryReadFrame(std::string_view line, std::string& json) {
    json.clear();
    if (line.size() <= kDigestLength + 1 || Frame(line.substr(kDigestLength + 1)) != line) return false;
    json = line.substr(kDigestLength + 1);
    return true;
}

}  // namespace game
