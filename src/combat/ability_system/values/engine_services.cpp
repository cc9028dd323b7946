/*
 * Connects the ability system's clock and log interfaces to the engine's current time service, its
 * delay and its exception log.
 */
#include "combat/ability_system/values/engine_services.h"

#include "engine/base/log.h"
#include "engine/time/waits.h"

namespace game {

double EngineGameplayClock::Time() const {
    return engine::TimeService::Current().Clock().Time();
}

engine::Task<void> EngineGameplayClock::DelayAsync(double seconds, engine::CancellationToken token) {
    // Failure or cancellation of the engine's delay reaches the caller through the returned task.
    co_await engine::Delay(seconds, token);
}

void EngineGameplaySystemLog::ReportAbilityException(EntityHandle, AbilityHandle,
                                                     std::exception_ptr failure) {
    // Only the exception is logged; the owner and ability handles are dropped.
    engine::LogException(failure);
}

void EngineGameplaySystemLog::ReportCueException(EntityHandle, const GameplayCueRequest&,
                                                 std::exception_ptr failure) {
    engine::LogException(failure);
}

}  // namespace game
