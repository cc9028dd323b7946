/*
 * Turns elapsed seconds into a repeating run from 0 to 1: each update hands a new time to
 * SetTheTime, which stores it before it runs timerEvent.
 */
#include "core/scene/timer.h"

#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/scene/world.h"

namespace game {

REGISTER_TYPE(SelfDestroy).Operation("CallDestroy", &SelfDestroy::CallDestroy);
REGISTER_TYPE(Timer)
    .Field("timerMin", &Timer::timerMin)
    .Field("timerMax", &Timer::timerMax)
    .Field("timer", &Timer::timer)
    .Field("randomStart", &Timer::randomStart)
    .Field("timerEvent", &Timer::timerEvent);

void SelfDestroy::CallDestroy() {
    World().Destroy(Object());
}

void Timer::SetTheTime(float time) {
    // The excess is dropped: 1.03 gives 0, not 0.03, while exactly 1 stays.
    time_ = time > 1 ? 0 : time;
    timerEvent.Run(time_);
}

void Timer::OnStart() {
    timer = Random::Shared().Range(timerMin, timerMax);
    if (randomStart) SetTheTime(Random::Shared().Unit());
}

void Timer::OnUpdate() {
    // The period is in seconds: a step of 0.5 with a period of 5 adds 0.1.
    SetTheTime(time_ + Clock().Delta() / timer);
}

}  // namespace game
