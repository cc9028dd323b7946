/*
 * Filters the game's messages by level and passes the rest on to the engine's log. The Once
 * methods meet in WriteOnce, which remembers written texts in a set guarded by a mutex. Warn and
 * WTF choose between writing every time and only once by the switch for hot-path traces.
 */
#include "core/logging/game_log.h"

#include "engine/scene/object.h"

#include <mutex>
#include <unordered_set>

namespace game {
namespace {

std::mutex onceLock;
// Built at first use, so it is ready even for messages written while other globals are still being
// constructed.
std::unordered_set<std::string>& LoggedOnceMessages() {
    static std::unordered_set<std::string> messages;
    return messages;
}

}  // namespace

// A null object leaves the name empty. Only a view is stored, so the name must outlive the
// context.
LogContext::LogContext(const SceneObject* object) {
    if (object) name_ = object->Name();
}
LogContext::LogContext(const Component* component) {
    if (component) name_ = component->Name();
}

// The general switch overrules the others. Assert shares the switch of Error, and a value outside
// the listed types counts as off.
bool GameLog::IsLogEnabled(LogType type) {
    if (!LoggingEnabled) return false;
    switch (type) {
        case LogType::Error:
        case LogType::Assert: return EnableErrorLogs;
        case LogType::Warning: return EnableWarningLogs;
        case LogType::Log: return EnableInfoLogs;
        case LogType::Exception: return EnableExceptionLogs;
    }
    return false;
}

void GameLog::Write(LogType type, std::string_view message, LogContext context) {
    if (IsLogEnabled(type)) engine::Log(type, message, context.Name());
}

void GameLog::LogException(const std::exception_ptr& failure, LogContext context) {
    if (IsLogEnabled(LogType::Exception)) engine::LogException(failure, context.Name());
}

void GameLog::Log(std::string_view message) {
    // Written at the info level, so both the trace switch and the info switch must be on.
    if (EnableCombatHotPathLogs) LogInfo("日志内容: --->   " + std::string(message) + "   <--- ");
}

void GameLog::Warn(std::string_view message) {
    if (EnableCombatHotPathLogs)
        LogWarning(message);
    else
        WarnOnce(message);
}

void GameLog::WTF(std::string_view message) {
    if (EnableCombatHotPathLogs)
        LogError(message);
    else
        WTFOnce(message);
}

void GameLog::WarnOnce(std::string_view message) {
    WriteOnce(LogType::Warning, "Warn:", message);
}
void GameLog::WTFOnce(std::string_view message) {
    WriteOnce(LogType::Error, "WTF:", message);
}
void GameLog::ErrorOnce(std::string_view message) {
    WriteOnce(LogType::Error, "Error:", message);
}

// The level is tested first: what was switched off isn't marked, and is written once the level is on again.
void GameLog::WriteOnce(LogType type, std::string_view prefix, std::string_view message) {
    // The prefix is part of the key but not of the message: the same text through WTFOnce and
    // ErrorOnce is written once by each.
    if (IsLogEnabled(type) && TryMarkLoggedOnce(std::string(prefix).append(message)))
        Write(type, message, {});
}

bool GameLog::TryMarkLoggedOnce(std::string_view key) {
    const std::scoped_lock lock(onceLock);
    // Testing and marking are one step under the lock, so of two threads with the same key only
    // one gets true.
    return LoggedOnceMessages().emplace(key).second;
}

// Afterwards each text can be written once more.
void GameLog::ClearLogOnceCache() {
    const std::scoped_lock lock(onceLock);
    LoggedOnceMessages().clear();
}

}  // namespace game
