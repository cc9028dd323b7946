#pragma once

#include <cstdint>
#include <exception>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

enum class LogType { Error = 0, Assert = 1, Warning = 2, Log = 3, Exception = 4 };
std::string_view LogTypeName(LogType type);

// Writes to the console and the log file. Callable from any thread; never throws. `context` is the name of
// the object that the message is about. Errors, assertions and exceptions carry a stack trace.
void Log(LogType type, std::string_view message, std::string_view context = {}) noexcept;
void LogInfo(std::string_view message, std::string_view context = {}) noexcept;
void LogWarning(std::string_view message, std::string_view context = {}) noexcept;
void LogError(std::string_view message, std::string_view context = {}) noexcept;
// Prints kind, message and all inner failures.
void LogException(const std::exception_ptr& failure, std::string_view context = {}) noexcept;

// Errors, assertions and exceptions since the process began; those that a LogCapture took don't count.
std::int64_t LoggedErrorCount() noexcept;

struct LogEntry {
    LogType type = LogType::Log;
    std::string message;
    std::string context;
    std::string stackTrace;
};

// Calls `listener` on the main thread for each message from now on: at once for those logged there, else in
// the next PumpLogNotices(). What a listener logs itself isn't sent to listeners again. Ends with the
// returned object.
class LogListener {
public:
    explicit LogListener(std::function<void(const LogEntry&)> listener);
    ~LogListener();
    LogListener(const LogListener&) = delete;
    LogListener& operator=(const LogListener&) = delete;

private:
    struct Slot;
    friend class LogHub;
    std::shared_ptr<Slot> slot_;
};
// Called by the frame loop, once per frame.
void PumpLogNotices();

// Starts the file "game.log" in `folder`; the previous run's file is kept once, as "game.previous.log".
// Messages logged before go into it too. False when it can't be written; the console goes on.
bool OpenLogFile(const std::filesystem::path& folder);
void CloseLogFile();

// For tests: collects every message, from any thread, and keeps them off the console and the file; listeners
// still get them. The innermost one takes all.
class LogCapture {
public:
    LogCapture();
    ~LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    std::vector<LogEntry> Entries() const;
    // How many messages of this type there are, and whether one of them is exactly `message`.
    int Count(LogType type) const;
    bool Has(LogType type, std::string_view message) const;
    void Clear();

private:
    friend class LogHub;
    std::vector<LogEntry> entries_;
    LogCapture* outer_ = nullptr;
};

}  // namespace engine
