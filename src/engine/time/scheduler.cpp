/*
 * Keeps waiting objects in one circular, doubly linked list per phase and calls those that are
 * due. The lists own nothing: each wait carries its own links, and an anchor stands for both ends.
 * Add stamps a wait with the counter of its phase and appends it, and Run looks at it once that
 * counter has moved on. A wait that isn't due keeps its place.
 */
#include "engine/time/scheduler.h"

#include "engine/base/event.h"

#include <utility>

namespace engine {

void ScheduledWait::Unlink() {
    // Null links mean that it is in no list, so unlinking twice is harmless.
    if (!previous_) return;
    previous_->next_ = next_;
    next_->previous_ = previous_;
    previous_ = next_ = nullptr;
}

Scheduler::Scheduler(const FrameClock& clock) : clock_(clock) {
    for (Anchor& anchor : anchors_) anchor.previous_ = anchor.next_ = &anchor;
}

Scheduler::~Scheduler() {
    AbandonAll();
    for (Anchor& anchor : anchors_) anchor.previous_ = anchor.next_ = nullptr;
}

std::int64_t Scheduler::Stamp(WaitPhase phase) const {
    if (phase == WaitPhase::Fixed) return clock_.FixedSteps();
    // Run raises this counter before it compares: a wait stamped 4 is looked at when it becomes 5,
    // while one added during that run gets 5 and stays for the next.
    if (phase == WaitPhase::EndOfFrame) return endedFrames_;
    return clock_.Frame();
}

void Scheduler::Add(WaitPhase phase, ScheduledWait& wait) {
    wait.Unlink();
    ScheduledWait& anchor = ListOf(phase);
    wait.begun_ = Stamp(phase);
    wait.previous_ = anchor.previous_;
    wait.next_ = &anchor;
    anchor.previous_->next_ = &wait;
    anchor.previous_ = &wait;
}

void Scheduler::Run(WaitPhase phase) {
    if (phase == WaitPhase::EndOfFrame) ++endedFrames_;
    const std::int64_t now = Stamp(phase);
    ScheduledWait& anchor = ListOf(phase);
    // Whatever OnDue does to the list, the marker keeps our place in it.
    Anchor marker;
    ScheduledWait* next = anchor.next_;
    // Waits are appended, so stamps don't fall along the list and the first one from now ends the
    // run.
    while (next != &anchor && next->begun_ < now) {
        ScheduledWait& wait = *next;
        marker.previous_ = &wait;
        marker.next_ = wait.next_;
        marker.begun_ = wait.begun_;
        wait.next_->previous_ = &marker;
        wait.next_ = &marker;
        try {
            if (wait.IsDue(clock_)) {
                // Off the list before OnDue, which may add it again or destroy it; it isn't
                // touched afterwards.
                wait.Unlink();
                wait.OnDue();
            }
        } catch (...) {
            LogListenerFailure(std::current_exception());
        }
        next = marker.next_;
        marker.Unlink();
    }
}

void Scheduler::Visit(const std::function<void(const ScheduledWait&)>& visit) const {
    for (const ScheduledWait& anchor : anchors_)
        for (const ScheduledWait* wait = anchor.next_; wait != &anchor; wait = wait->next_)
            // A run under way leaves its marker in the list.
            if (!dynamic_cast<const Anchor*>(wait)) visit(*wait);
}

void Scheduler::AbandonAll() {
    for (Anchor& anchor : anchors_)
        while (anchor.next_ != &anchor) {
            // Takes the first one afresh each time, since OnAbandoned may remove others.
            ScheduledWait& wait = *anchor.next_;
            wait.Unlink();
            wait.OnAbandoned();
        }
}

}  // namespace engine
