#include "engine/time/time_service.h"

#include "engine/base/error.h"

#include <utility>

namespace engine {
namespace {
TimeService* current = nullptr;
}

TimeService::TimeService() : before_(std::exchange(current, this)) {}

TimeService::~TimeService() {
    scheduler_.AbandonAll();
    if (current == this) current = before_;
}

void TimeService::Step(double seconds) {
    clock_.BeginFrame(seconds);
    while (clock_.BeginFixedStep()) scheduler_.Run(WaitPhase::Fixed);
    for (const WaitPhase phase :
         {WaitPhase::Tasks, WaitPhase::Routines, WaitPhase::Tweens, WaitPhase::EndOfFrame})
        scheduler_.Run(phase);
}

TimeService& TimeService::Current() {
    if (!current) throw Error(ErrorKind::InvalidOperation, "Nothing keeps the time: there is no world.");
    return *current;
}

TimeService* TimeService::TryCurrent() {
    return current;
}

}  // namespace engine
