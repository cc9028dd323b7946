#pragma once

#include "engine/time/scheduler.h"

namespace engine {

// The clock and the waits of one world. Waits begun by tasks go to the current one, the last that was made.
class TimeService {
public:
    TimeService();
    TimeService(const TimeService&) = delete;
    ~TimeService();

    FrameClock& Clock() { return clock_; }
    const FrameClock& Clock() const { return clock_; }
    Scheduler& Waits() { return scheduler_; }
    const Scheduler& Waits() const { return scheduler_; }

    // One frame without a world: tasks, routines, tweens. For tests of pure logic.
    void Step(double seconds);

    // Throws when there is none.
    static TimeService& Current();
    static TimeService* TryCurrent();

private:
    FrameClock clock_;
    Scheduler scheduler_{clock_};
};

}  // namespace engine
