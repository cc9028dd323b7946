#pragma once

#include "combat/ability_system/values/service_set.h"

namespace game {

// Scaled game time: stands still while the game is paused.
class EngineGameplayClock final : public IGameplayClock {
public:
    double Time() const override;
    engine::Task<void> DelayAsync(double seconds, engine::CancellationToken token) override;
};

// Writes failures to the game's log.
class EngineGameplaySystemLog final : public IGameplaySystemLog {
public:
    void ReportAbilityException(EntityHandle owner, AbilityHandle ability,
                                std::exception_ptr failure) override;
    void ReportCueException(EntityHandle owner, const GameplayCueRequest& request,
                            std::exception_ptr failure) override;
};

}  // namespace game
