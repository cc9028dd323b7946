/*
 * Takes messages from any thread and passes them to a LogCapture if there is one, otherwise to the
 * console and the log file, and then to the listeners. Log and LogException build a LogEntry and
 * hand it to the one LogHub, whose Take writes it at once. Listeners run on the main thread:
 * directly for messages logged there, through a queue that PumpLogNotices empties for the others.
 * One mutex guards the shared state, and it is released before listeners are called, since they
 * may log themselves. Text logged before OpenLogFile is kept in memory and goes into the file
 * first.
 */
#include "engine/base/log.h"

#include "engine/base/date_time.h"
#include "engine/base/error.h"
#include "engine/base/log_console.h"
#include "engine/base/main_thread.h"
#include "engine/base/ordered_map.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <optional>

namespace engine {

// Shared by the LogListener, the hub's list and the copy of that list that Notify walks, so it
// stays alive when a listener is destroyed in the middle of a round.
struct LogListener::Slot {
    std::function<void(const LogEntry&)> call;
    std::atomic<bool> isActive = true;
};

namespace {

constexpr const char* kFileName = "game.log";
constexpr const char* kPreviousFileName = "game.previous.log";
// Of what is logged before the file opens.
constexpr std::size_t kMaxEarlyBytes = 256 * 1024;

// In the order of LogType's values, since LogTypeName uses the value as the index.
constexpr std::string_view kTypeNames[] = {"Error", "Assert", "Warning", "Log", "Exception"};

bool IsFailure(LogType type) {
    return type == LogType::Error || type == LogType::Assert || type == LogType::Exception;
}

// A warning "low" with context "Tower" becomes "[Warning] Tower: low"; plain messages get no tag.
// Each line of the stack trace follows, indented by four spaces.
std::string Compose(const LogEntry& entry) {
    std::string line;
    if (entry.type != LogType::Log) line += "[" + std::string(LogTypeName(entry.type)) + "] ";
    if (!entry.context.empty()) line += entry.context + ": ";
    line += entry.message + "\n";
    for (std::size_t at = 0; at < entry.stackTrace.size();) {
        // The last line may lack a newline; find then gives npos, which min cuts to the size, and
        // the loop ends.
        const std::size_t end = std::min(entry.stackTrace.find('\n', at), entry.stackTrace.size());
        line += "    " + entry.stackTrace.substr(at, end - at) + "\n";
        at = end + 1;
    }
    return line;
}

}  // namespace

// All that the process logs passes here. Lives until the end of the process, since destructors log too.
class LogHub {
public:
    static LogHub& Get() {
        static LogHub& hub = *new LogHub;
        return hub;
    }

    // Writing comes first, so a message is recorded even if a listener fails. What a listener logs
    // on the main thread is written but not passed on, or it could call itself without end.
    // isNotifying_ needs no lock because it is read only after the thread check.
    void Take(LogEntry entry) {
        Write(entry);
        if (!IsMainThread()) {
            const std::lock_guard lock(mutex_);
            if (!listeners_.empty()) waiting_.push_back(std::move(entry));
        } else if (!isNotifying_) {
            Notify(entry);
        }
    }

    void Pump() {
        std::vector<LogEntry> entries;
        {
            const std::lock_guard lock(mutex_);
            // Swapped out so that the lock is free while listeners run. Messages that other
            // threads add meanwhile wait for the next call.
            entries.swap(waiting_);
        }
        for (const LogEntry& entry : entries) Notify(entry);
    }

    void Add(std::shared_ptr<LogListener::Slot> slot) {
        const std::lock_guard lock(mutex_);
        listeners_.push_back(std::move(slot));
    }
    void Remove(const std::shared_ptr<LogListener::Slot>& slot) {
        // A round in progress works on its own copy of the list, so erasing alone would not keep
        // it from calling this listener.
        slot->isActive = false;
        const std::lock_guard lock(mutex_);
        std::erase(listeners_, slot);
    }

    bool Open(const std::filesystem::path& folder) {
        std::error_code ignored;
        std::filesystem::create_directories(folder, ignored);
        // Must come before fopen, whose "w" would empty the previous run's file. A failure here is
        // ignored, as in a first run with nothing to rename; only fopen decides the result.
        std::filesystem::rename(folder / kFileName, folder / kPreviousFileName, ignored);
        std::FILE* file = std::fopen((folder / kFileName).c_str(), "w");
        const std::lock_guard lock(mutex_);
        if (file_) std::fclose(file_);
        file_ = file;
        if (file_) WriteToFile(early_);
        early_.clear();
        // Set even when the file could not be opened, so that messages no longer pile up in
        // memory.
        isEarly_ = false;
        return file_ != nullptr;
    }
    void Close() {
        const std::lock_guard lock(mutex_);
        if (file_) std::fclose(file_);
        file_ = nullptr;
    }

    std::int64_t ErrorCount() const { return errorCount_; }
    void ShowAll(bool isShown) { showsAll_ = isShown; }
    void HoldWarnings() {
        const std::lock_guard lock(mutex_);
        // Replaces a map that is already there, which drops the warnings waiting in it.
        held_.emplace();
    }
    void ShowHeldWarnings() {
        const std::lock_guard lock(mutex_);
        WriteHeld();
    }

    // Runs `work` under the lock with a reference to the current capture, so it can read or
    // replace it while other threads log. `work` must not log: the mutex isn't recursive and would
    // block.
    template <class Work>
    auto WithCapture(Work work) {
        const std::lock_guard lock(mutex_);
        return work(capture_);
    }

private:
    void Write(const LogEntry& entry) {
        const std::lock_guard lock(mutex_);
        // Returns before the count, the console and the file, so captured failures don't change
        // errorCount_.
        if (capture_) {
            capture_->entries_.push_back(entry);
            return;
        }
        if (IsFailure(entry.type)) ++errorCount_;
        const std::string line = Compose(entry);
        WriteToConsole(entry.type, line);
        if (!file_ && !isEarly_) return;
        const std::string stamped = LocalTimeText() + " " + line;
        if (file_)
            WriteToFile(stamped);
        else if (early_.size() + stamped.size() <= kMaxEarlyBytes)
            early_ += stamped;
    }

    void WriteToConsole(LogType type, const std::string& line) {
        // Warnings wait only while showsAll_ is off; with it on they are printed at once, even
        // after HoldWarnings().
        if (type == LogType::Warning && held_ && !showsAll_) {
            held_->TryAdd(line, 0);
            ++held_->At(line);
            return;
        }
        // The waiting warnings go out before the failure, so they can be read as what led up to
        // it.
        if (IsFailure(type)) WriteHeld();
        if (showsAll_ || type != LogType::Log) std::fwrite(line.data(), 1, line.size(), stderr);
    }
    // Needs mutex_ held by the caller. The map is emptied but not removed, so later warnings go on
    // waiting.
    void WriteHeld() {
        if (!held_) return;
        for (const auto& [line, count] : *held_) {
            const std::string times = count > 1 ? "(" + std::to_string(count) + " times) " : "";
            std::fputs((times + line).c_str(), stderr);
        }
        held_->clear();
    }

    // Flushed each time: the last lines before a crash are those that matter.
    void WriteToFile(const std::string& text) {
        // Needs mutex_ held and file_ open.
        std::fwrite(text.data(), 1, text.size(), file_);
        std::fflush(file_);
    }

    // Calls a copy of the list without holding the lock, so a listener may log and may add or end
    // listeners. Main thread only, because of isNotifying_.
    void Notify(const LogEntry& entry) {
        std::vector<std::shared_ptr<LogListener::Slot>> listeners;
        {
            const std::lock_guard lock(mutex_);
            listeners = listeners_;
        }
        isNotifying_ = true;
        for (const auto& listener : listeners) {
            try {
                if (listener->isActive) listener->call(entry);
            } catch (...) {
                // A listener that throws doesn't keep the others from their turn. isNotifying_ is
                // still true here, so this entry is written but doesn't reach the failing listener
                // again.
                LogException(std::current_exception(), "LogListener");
            }
        }
        isNotifying_ = false;
    }

    // Guards the fields from here to held_; the two after that are atomic.
    std::mutex mutex_;
    std::vector<std::shared_ptr<LogListener::Slot>> listeners_;
    std::vector<LogEntry> waiting_;
    LogCapture* capture_ = nullptr;
    std::FILE* file_ = nullptr;
    std::string early_;
    // True until the first Open. While it is, Write collects text in early_; afterwards a missing
    // file means that nothing is kept.
    bool isEarly_ = true;
    // The warnings that wait, with how often each came; nothing where they don't wait.
    std::optional<OrderedMap<std::string, int>> held_;
    std::atomic<bool> showsAll_ = true;
    std::atomic<std::int64_t> errorCount_ = 0;
    // Touched by the main thread only.
    bool isNotifying_ = false;
};

std::string_view LogTypeName(LogType type) {
    return kTypeNames[static_cast<std::size_t>(type)];
}

void Log(LogType type, std::string_view message, std::string_view context) noexcept {
    try {
        LogHub::Get().Take({type, std::string(message), std::string(context),
                            IsFailure(type) ? CurrentStackTrace() : std::string()});
    } catch (...) {
        // Copying the strings can throw, and an exception leaving a noexcept function would end
        // the program. A fixed text needs no further allocation.
        std::fputs("A message was lost: out of memory.\n", stderr);
    }
}
void LogInfo(std::string_view message, std::string_view context) noexcept {
    Log(LogType::Log, message, context);
}
void LogWarning(std::string_view message, std::string_view context) noexcept {
    Log(LogType::Warning, message, context);
}
void LogError(std::string_view message, std::string_view context) noexcept {
    Log(LogType::Error, message, context);
}

void LogException(const std::exception_ptr& failure, std::string_view context) noexcept {
    try {
        // A fault in a content file is found by its place there, which the message names, not by who read it.
        const Error error = ToError(failure);
        // The stack trace is the error's own, not one taken here as in Log.
        LogHub::Get().Take({LogType::Exception, DescribeFailure(failure), std::string(context),
                            error.Kind() == ErrorKind::BadContent ? std::string() : error.StackTrace()});
    } catch (...) {
        std::fputs("A failure could not be logged: out of memory.\n", stderr);
    }
}

std::int64_t LoggedErrorCount() noexcept {
    return LogHub::Get().ErrorCount();
}

LogListener::LogListener(std::function<void(const LogEntry&)> listener) : slot_(std::make_shared<Slot>()) {
    // Set before Add, since from then on a round may call it.
    slot_->call = std::move(listener);
    LogHub::Get().Add(slot_);
}
LogListener::~LogListener() {
    LogHub::Get().Remove(slot_);
}

void PumpLogNotices() {
    LogHub::Get().Pump();
}
bool OpenLogFile(const std::filesystem::path& folder) {
    return LogHub::Get().Open(folder);
}
void CloseLogFile() {
    LogHub::Get().Close();
}
void ShowAllOnConsole(bool isShown) {
    LogHub::Get().ShowAll(isShown);
}
void HoldWarnings() {
    LogHub::Get().HoldWarnings();
}
void ShowHeldWarnings() {
    LogHub::Get().ShowHeldWarnings();
}

LogCapture::LogCapture() {
    // Captures form a chain through outer_, and the destructor puts the outer one back. They must
    // therefore end in the reverse order of their creation.
    LogHub::Get().WithCapture([&](LogCapture*& current) { outer_ = std::exchange(current, this); });
}
LogCapture::~LogCapture() {
    LogHub::Get().WithCapture([&](LogCapture*& current) { current = outer_; });
}
std::vector<LogEntry> LogCapture::Entries() const {
    // Copied under the lock, as another thread may be adding an entry. Count and Has search such a
    // copy.
    return LogHub::Get().WithCapture([&](LogCapture*) { return entries_; });
}
int LogCapture::Count(LogType type) const {
    return static_cast<int>(std::ranges::count(Entries(), type, &LogEntry::type));
}
bool LogCapture::Has(LogType type, std::string_view message) const {
    return std::ranges::any_of(Entries(),
                               [&](const LogEntry& e) { return e.type == type && e.message == message; });
}
void LogCapture::Clear() {
    LogHub::Get().WithCapture([&](LogCapture*) { entries_.clear(); });
}

}  // namespace engine
