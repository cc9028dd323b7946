#include "engine/time/time_service.h"

#include "engine/base/error.h"

#include <vector>

namespace engine {
namespace {
// The last is the current one. They need not end in the order in which they were made.
std::vector<TimeService*> services;
}  // namespace

TimeService::TimeService() {
    services.push_back(this);
}

TimeService::~TimeService() {
    scheduler_.AbandonAll();
    std::erase(services, this);
}

void TimeService::Step(double seconds) {
    clock_.BeginFrame(seconds);
    while (clock_.BeginFixedStep()) scheduler_.Run(WaitPhase::Fixed);
    for (const WaitPhase phase :
         {WaitPhase::Tasks, WaitPhase::Routines, WaitPhase::Tweens, WaitPhase::EndOfFrame})
        scheduler_.Run(phase);
}

TimeService& TimeService::Current() {
    if (services.empty())
        throw Error(ErrorKind::InvalidOperation, "Nothing keeps the time: there is no world.");
    return *services.back();
}

TimeService* TimeService::TryCurrent() {
    return services.empty() ? nullptr : services.back();
}

}  // namespace engine
