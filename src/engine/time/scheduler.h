#pragma once

#include "engine/time/frame_clock.h"

#include <array>
#include <functional>
#include <string>

namespace engine {

// The places of a frame in which waiting things are looked at.
enum class WaitPhase { Fixed, Tasks, Routines, Tweens, EndOfFrame, Parked };

// What a wait belongs to, for counts of live things.
enum class WaitKind { Other, Task, Routine, Tween };

// Something that waits. Whoever begins to wait in frame n is first looked at in frame n + 1 (on the fixed
// phase: in the next step; at the end of the frame: in the same frame), in order of beginning. It leaves the
// list by itself when it ends.
class ScheduledWait {
public:
    ScheduledWait() = default;
    // Only before it begins to wait.
    ScheduledWait(ScheduledWait&&) noexcept {}
    ScheduledWait(const ScheduledWait&) = delete;
    ScheduledWait& operator=(const ScheduledWait&) = delete;
    virtual ~ScheduledWait() { Unlink(); }

    void Unlink();
    virtual WaitKind Kind() const { return WaitKind::Other; }
    // Whose it is, for reports.
    virtual std::string Owner() const { return {}; }

protected:
    friend class Scheduler;
    // True when the wait is over: it is taken off the list, then OnDue runs.
    virtual bool IsDue(const FrameClock& clock) = 0;
    virtual void OnDue() = 0;
    // The scheduler ends while this still waits; it is off the list already.
    virtual void OnAbandoned() {}

private:
    ScheduledWait* previous_ = nullptr;
    ScheduledWait* next_ = nullptr;
    std::int64_t begun_ = 0;
};

// Carries every wait, tween, timer and delayed call of a world.
class Scheduler {
public:
    explicit Scheduler(const FrameClock& clock);
    Scheduler(const Scheduler&) = delete;
    ~Scheduler();

    void Add(WaitPhase phase, ScheduledWait& wait);
    // Looks once at each wait that began before this frame. What leaves OnDue is logged.
    void Run(WaitPhase phase);
    // All that wait, in order of phase and beginning. `visit` must not change anything.
    void Visit(const std::function<void(const ScheduledWait&)>& visit) const;
    void AbandonAll();

private:
    friend class ScheduledWait;
    struct Anchor : ScheduledWait {
        bool IsDue(const FrameClock&) override { return false; }
        void OnDue() override {}
    };
    std::int64_t Stamp(WaitPhase phase) const;
    ScheduledWait& ListOf(WaitPhase phase) { return anchors_[static_cast<std::size_t>(phase)]; }

    const FrameClock& clock_;
    std::array<Anchor, 6> anchors_;
    std::int64_t endedFrames_ = 0;
};

}  // namespace engine
