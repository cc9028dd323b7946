// Puts the statics of the core services back to how the process began.

#include "core/events/events_manager.h"
#include "core/logging/game_log.h"
#include "core/variants/content_variant.h"
#include "engine/language/language.h"
#include "engine/scene/process_hooks.h"

namespace game {
namespace {

void ResetLog() {
    GameLog::LoggingEnabled = true;
    GameLog::EnableInfoLogs = true;
    GameLog::EnableWarningLogs = true;
    GameLog::EnableErrorLogs = true;
    GameLog::EnableExceptionLogs = true;
    GameLog::EnableCombatHotPathLogs = false;
    GameLog::ClearLogOnceCache();
}

REGISTER_HOOK(ProcessStage::Reset, "Core", [] {
    ResetLog();
    EventsManager::ClearAllEvents();
    ContentVariantRuntime::Reset();
    Language::ResetShared();
});

}  // namespace
}  // namespace game
