#pragma once

#include "core/prelude.h"
#include "engine/base/format.h"
#include "engine/base/log.h"

#include <atomic>

namespace engine {
class Component;
class SceneObject;
}  // namespace engine

namespace game {

// The object that a message is about. Its name is written with the message.
class LogContext {
public:
    LogContext() = default;
    LogContext(const SceneObject* object);
    LogContext(const Component* component);
    std::string_view Name() const { return name_; }

private:
    std::string_view name_;
};

// Where all of the game writes its messages: switches for each level, and messages that are written only
// once, for what may fail in every frame. Callable from any thread.
class GameLog {
public:
    static inline std::atomic<bool> LoggingEnabled = true;
    static inline std::atomic<bool> EnableInfoLogs = true;
    static inline std::atomic<bool> EnableWarningLogs = true;
    static inline std::atomic<bool> EnableErrorLogs = true;
    static inline std::atomic<bool> EnableExceptionLogs = true;
    // Traces of each shot and hit. Test it before a message for Log is put together.
    static inline std::atomic<bool> EnableCombatHotPathLogs = false;

    static bool IsLogEnabled(LogType type);

    static void LogInfo(std::string_view message, LogContext context = {}) {
        Write(LogType::Log, message, context);
    }
    static void LogWarning(std::string_view message, LogContext context = {}) {
        Write(LogType::Warning, message, context);
    }
    static void LogError(std::string_view message, LogContext context = {}) {
        Write(LogType::Error, message, context);
    }
    static void LogException(const std::exception_ptr& failure, LogContext context = {});

    // Patterns as Format takes them. The text is made only when the level is on.
    template <class... Args>
    static void LogFormat(LogType type, LogContext context, std::string_view pattern,
                          const Args&... arguments) {
        if (IsLogEnabled(type)) engine::Log(type, Format(pattern, arguments...), context.Name());
    }
    template <class... Args>
    static void LogFormat(std::string_view pattern, const Args&... arguments) {
        LogFormat(LogType::Log, LogContext(), pattern, arguments...);
    }
    template <class... Args>
    static void LogFormat(LogContext context, std::string_view pattern, const Args&... arguments) {
        LogFormat(LogType::Log, context, pattern, arguments...);
    }
    template <class... Args>
    static void LogWarningFormat(std::string_view pattern, const Args&... arguments) {
        LogFormat(LogType::Warning, LogContext(), pattern, arguments...);
    }
    template <class... Args>
    static void LogWarningFormat(LogContext context, std::string_view pattern, const Args&... arguments) {
        LogFormat(LogType::Warning, context, pattern, arguments...);
    }
    template <class... Args>
    static void LogErrorFormat(std::string_view pattern, const Args&... arguments) {
        LogFormat(LogType::Error, LogContext(), pattern, arguments...);
    }
    template <class... Args>
    static void LogErrorFormat(LogContext context, std::string_view pattern, const Args&... arguments) {
        LogFormat(LogType::Error, context, pattern, arguments...);
    }

    // Write nothing: they mark what is taken for granted, for the reader.
    static void Assert(bool /*condition*/, std::string_view /*message*/ = {}, LogContext /*context*/ = {}) {}
    static void LogAssertion(std::string_view /*message*/, LogContext /*context*/ = {}) {}

    // A trace of a hot path; nothing unless those are switched on.
    static void Log(std::string_view message);
    // Once for each text, or every time while traces of hot paths are on. WTF tells of what should be
    // impossible.
    static void Warn(std::string_view message);
    static void WTF(std::string_view message);
    // Once for each text, whatever the switch says.
    static void WarnOnce(std::string_view message);
    static void WTFOnce(std::string_view message);
    static void ErrorOnce(std::string_view message);

    // True for a key that wasn't marked yet.
    static bool TryMarkLoggedOnce(std::string_view key);
    static void ClearLogOnceCache();

private:
    static void Write(LogType type, std::string_view message, LogContext context);
    static void WriteOnce(LogType type, std::string_view prefix, std::string_view message);
};

}  // namespace game
