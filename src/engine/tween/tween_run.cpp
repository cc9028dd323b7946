/*
 * Moves tweens through time. Each due check turns the clock into passed seconds and hands them to
 * Step, MoveToAndEnd and MoveTo, which handles delay, loops and callbacks and lets Show write the
 * value; End then settles completion or kill. A launched run owns itself through self_ and is
 * listed by raw pointer, so both are given up together. Callbacks can end or rewind a run in
 * mid-move, which is why isOver and turn are checked after them. A sequence is a run whose Show
 * drives its parts forwards or backwards.
 */
#include "engine/tween/tween_run.h"

#include "engine/base/event.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace engine::detail {

std::vector<TweenRun*>& ActiveTweens() {
    static std::vector<TweenRun*> tweens;
    return tweens;
}

double TweenRun::Now(const FrameClock& frame) const {
    switch (clock) {
        case TweenClock::Scaled: return frame.Time();
        case TweenClock::Unscaled: return frame.UnscaledTime();
        case TweenClock::Fixed: return frame.FixedTime();
        // A manual tween has no time of its own; its seconds come in through Tween::Advance.
        case TweenClock::Manual: return 0;
    }
    return 0;
}

std::string TweenRun::Owner() const {
    std::string name = "'" + id + "'";
    if (const Tracked* owner = target.Owner()) name += " of " + owner->Description();
    return name;
}

void TweenRun::LogFailure(const std::exception_ptr& failure) const {
    LogListenerFailure(failure, "Tween " + Owner());
}

// A callback that throws is logged and the tween goes on, whereas a failure to move the value ends
// it in MoveToAndEnd.
void TweenRun::Call(const std::function<void()>& callback) {
    if (!callback) return;
    // By copy: it may set another one.
    const std::function<void()> call = callback;
    try {
        call();
    } catch (...) {
        LogFailure(std::current_exception());
    }
}

void TweenRun::Launch() {
    // This reference keeps a tween running when the caller drops every handle.
    self_ = shared_from_this();
    Schedule();
    ActiveTweens().push_back(this);
}

void TweenRun::Schedule() {
    TimeService& time = TimeService::Current();
    // Starts counting from now on the current clock. Without this, changing from a clock at 100 to
    // one at 130 would make the next step 30 seconds long.
    lastClock_ = Now(time.Clock());
    time.Waits().Add(clock == TweenClock::Fixed    ? WaitPhase::Fixed
                     : clock == TweenClock::Manual ? WaitPhase::Parked
                                                   : WaitPhase::Tweens,
                     *this);
}

void TweenRun::SetClock(TweenClock value) {
    if (clock == value) return;
    clock = value;
    if (self_) Schedule();
}

bool TweenRun::IsDue(const FrameClock& frame) {
    // Kill may release the last reference to this run, so one is held until the method returns.
    const std::shared_ptr<TweenRun> alive = self_;
    const double now = Now(frame);
    const double passed = now - lastClock_;
    // Updated while paused as well, so that the paused time isn't made up on resuming.
    lastClock_ = now;
    if (HasDeadTarget())
        Kill();
    else if (!isPaused && !isComplete)
        Step(passed);
    return false;
}

void TweenRun::Step(double seconds) {
    // A scaled clock that stands still moves nothing, and also begins nothing.
    if (seconds <= 0 && clock != TweenClock::Manual && length + delay > 0) return;
    MoveToAndEnd(elapsed + seconds);
}

void TweenRun::MoveToAndEnd(double time) {
    const std::shared_ptr<TweenRun> alive = shared_from_this();
    bool hasEnded = false;
    try {
        hasEnded = MoveTo(time);
    } catch (...) {
        // A value that can't be written would fail in every frame.
        LogFailure(std::current_exception());
        return Kill();
    }
    // Its target may have gone while it moved.
    if (HasDeadTarget())
        Kill();
    else if (hasEnded && !isOver)
        End(true);
}

float TweenRun::Eased(float part) const {
    return curve ? curve->Evaluate(part) : Evaluate(ease, part, overshoot);
}

void TweenRun::EnsureBegun() {
    if (hasBegun) return;
    // Set before Begin and the callback, so that a callback which moves the tween again doesn't
    // begin it twice.
    hasBegun = true;
    Begin();
    Call(onStart);
}

std::int64_t TweenRun::LoopAt(double time) const {
    // The drift lifts a time just short of a boundary over it. With length 2, time 4 gives loop 2;
    // if there are two loops in all, that index means the end of the last one, which callers treat
    // specially.
    const auto loop = static_cast<std::int64_t>(std::floor(time / length + FrameClock::kDrift));
    return loops < 0 ? loop : std::min<std::int64_t>(loop, loops);
}

bool TweenRun::MoveTo(double time) {
    const double before = Position();
    elapsed = loops < 0 ? time : std::min(time, delay + TotalLength());
    if (elapsed + FrameClock::kDrift < delay) return false;
    // Every callback may end this tween, wind it back, or destroy its target: then there is nothing left to
    // move.
    const int mine = turn;
    const auto isDisturbed = [&] { return isOver || turn != mine || HasDeadTarget(); };
    EnsureBegun();
    if (isDisturbed()) return false;
    const double position = Position();
    // Without a length there are no loops to divide the time into: the value is shown once and
    // counts as one step.
    if (length <= 0) {
        Show(0);
        if (isDisturbed()) return false;
        Call(onStep);
    } else {
        const std::int64_t last = LoopAt(position);
        // Visits every loop passed since the last move, so a long frame skips no step. With length
        // 1 and three loops, going from 0.8 to 2.3 shows the ends of loops 0 and 1, each with its
        // onStep, then loop 2 at 0.3.
        for (std::int64_t loop = LoopAt(before); loop <= last; ++loop) {
            // The end of the last loop is no beginning of another.
            if (loops >= 0 && loop == loops) break;
            const bool isPassed = loop < last;
            const double within =
                isPassed ? length : std::max(position - static_cast<double>(loop) * length, 0.0);
            // Exactly between two loops the end of the earlier one stays.
            if (within > FrameClock::kDrift || loop == 0) {
                // The exchange comes first so that the loop number is stored for either kind,
                // while BeginRound runs once for each newly entered loop of the Restart kind.
                if (std::exchange(round_, loop) != loop && loopKind == LoopKind::Restart) BeginRound();
                // Odd loops run backwards: with length 1, 0.3 into loop 1 shows 0.7.
                Show(loopKind == LoopKind::BackAndForth && loop % 2 == 1 ? length - within : within);
                if (isDisturbed()) return false;
            }
            if (!isPassed) continue;
            Call(onStep);
            if (isDisturbed()) return false;
        }
    }
    Call(onUpdate);
    if (isDisturbed()) return false;
    return loops >= 0 && position + FrameClock::kDrift >= TotalLength();
}

void TweenRun::ShowAt(double time) {
    elapsed = delay + time;
    if (length <= 0) return;
    // At the very end LoopAt gives one loop too many. With two loops of length 1, time 2 is
    // clamped to loop 1 and shown at its end.
    round_ = std::clamp<std::int64_t>(LoopAt(time), 0, std::max(loops, 1) - 1);
    const double within = std::clamp(time - static_cast<double>(round_) * length, 0.0, length);
    Show(loopKind == LoopKind::BackAndForth && round_ % 2 == 1 ? length - within : within);
}

void TweenRun::End(bool completed) {
    const std::shared_ptr<TweenRun> alive = shared_from_this();
    isComplete = completed;
    // A completed reusable run stays listed and scheduled for a later restart. Otherwise
    // everything is taken down before the callback, which therefore finds the tween over and can't
    // end it again.
    if (!completed || !isReusable) {
        isOver = true;
        Unlink();
        std::erase(ActiveTweens(), this);
        self_.reset();
        EndParts(completed);
    }
    Call(completed ? onComplete : onKill);
}

void TweenRun::OnAbandoned() {
    // Takes over the self reference, so the run outlives the two lines below. Neither onKill nor
    // onComplete is called.
    const std::shared_ptr<TweenRun> alive = std::move(self_);
    isOver = true;
    std::erase(ActiveTweens(), this);
}

void TweenRun::BecomePart() {
    isPart = true;
    // Written directly because SetClock would schedule the run again; from here on the sequence
    // drives it.
    clock = TweenClock::Manual;
    Unlink();
    std::erase(ActiveTweens(), this);
    self_.reset();
}

void TweenRun::Kill() {
    if (!isOver && !isPart) End(false);
}

void TweenRun::Complete() {
    if (isOver || isPart || isComplete) return;
    if (HasDeadTarget()) return Kill();
    // An endless one ends with the loop that it is in.
    const int wanted = loops;
    // With length 2 at position 5 it is in loop 2, so the count becomes 3 and the end 6. The
    // endless count is put back afterwards, for a reusable tween that is restarted.
    if (loops < 0) loops = length > 0 ? static_cast<int>(LoopAt(Position())) + 1 : 1;
    const std::shared_ptr<TweenRun> alive = shared_from_this();
    MoveToAndEnd(delay + TotalLength());
    loops = wanted;
}

void TweenRun::Rewind() {
    if (isOver || isPart) return;
    if (HasDeadTarget()) return Kill();
    ++turn;
    elapsed = 0;
    round_ = 0;
    isComplete = false;
    isPaused = true;
    // Before it has begun, no start value has been read that could be shown.
    if (hasBegun) ShowStart();
}

void TweenRun::Restart(bool withDelay) {
    if (isOver || isPart) return;
    Rewind();
    if (isOver) return;
    // Elapsed time includes the delay, so beginning at the delay's value skips the wait.
    elapsed = withDelay ? 0 : delay;
    isPaused = false;
    // Not before the next frame.
    if (self_) Schedule();
}

void TweenRun::Seek(double seconds) {
    if (isOver || isPart) return;
    if (HasDeadTarget()) return Kill();
    const bool wasPaused = isPaused;
    // MoveTo only walks loops forwards, so an earlier time is reached from the start. Rewind also
    // pauses, hence the saved flag.
    if (seconds < Position() || isComplete) Rewind();
    isPaused = wasPaused;
    MoveToAndEnd(delay + std::max(seconds, 0.0));
}

// ---- sequences

void SequenceRun::Add(double start, const Tween& tween) {
    const std::shared_ptr<TweenRun> run = tween.Run();
    // All checks come before BecomePart, so a refused tween keeps running by itself and the
    // sequence is unchanged.
    if (!run || run->isOver) ThrowArgument("The tween is over.", "tween");
    if (run->isPart) ThrowArgument("The tween is part of a sequence already.", "tween");
    if (run->loops < 0) ThrowArgument("An endless tween can't be part of a sequence.", "tween");
    run->BecomePart();
    parts.push_back({start, run, {}});
    length = std::max(length, parts.back().End());
}

void SequenceRun::Add(double start, std::function<void()> call) {
    parts.push_back({start, {}, std::move(call)});
    length = std::max(length, start);
}

void SequenceRun::Show(double time) {
    // Easing a sequence bends its timeline: with length 4, halfway eased to 0.25 shows time 1. The
    // clamp keeps overshooting eases within the timeline.
    if ((curve || ease != Ease::Linear) && length > 0)
        time = std::clamp(static_cast<double>(Eased(static_cast<float>(time / length))), 0.0, 1.0) * length;
    if (time >= at_)
        GoOn(time);
    else
        GoBack(time);
}

// Whatever the timeline passes takes its turn at its time: beginnings, which read the values of that moment,
// calls and ends. What still moves comes last. At the same time the earlier start goes first, then the
// earlier added.
void SequenceRun::GoOn(double time) {
    struct Event {
        // The order of these members is the sort order: time, then start, part, and beginning
        // before end.
        double time, start;
        std::size_t part;
        bool isEnd;
        auto operator<=>(const Event&) const = default;
    };
    at_ = time;
    const double reached = time + FrameClock::kDrift;
    std::vector<Event> events;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const Part& part = parts[i];
        if (part.isDone || part.Begin() > reached) continue;
        if (part.tween && !part.tween->hasBegun) events.push_back({part.Begin(), part.start, i, false});
        // Take A from 0 to 2 and B from 2 to 3, with a jump to 2.5: A begins, A ends at 2, B
        // begins at 2, B moves to 2.5. So B reads its start value after A has written its last.
        events.push_back({std::min(part.End(), time), part.start, i, true});
    }
    std::sort(events.begin(), events.end());
    const int mine = turn;
    for (const Event& event : events) {
        if (isOver || turn != mine) return;
        if (!event.isEnd)
            MovePart(event.part, parts[event.part].Begin());
        else if (parts[event.part].tween)
            MovePart(event.part, time);
        else {
            // Marked first, so that a call which moves the sequence again isn't repeated.
            parts[event.part].isDone = true;
            Call(parts[event.part].call);
        }
    }
}

bool SequenceRun::MovePart(std::size_t index, double time) {
    // Callbacks may add parts, and so move them in memory.
    const std::shared_ptr<TweenRun> tween = parts[index].tween;
    if (parts[index].isDone) return false;
    bool hasEnded = false, isBroken = false;
    try {
        if (!tween->HasDeadTarget()) {
            if (tween->hasBegun)
                hasEnded = tween->MoveTo(time - parts[index].start);
            else
                tween->EnsureBegun();
        }
    } catch (...) {
        tween->LogFailure(std::current_exception());
        isBroken = true;
    }
    isBroken |= tween->HasDeadTarget();
    if (!hasEnded && !isBroken) return true;
    parts[index].isDone = true;
    if (isBroken) {
        // The others go on without it.
        if (!tween->isOver) tween->End(false);
    } else {
        // Complete but not over, so GoBack can take the part up again. EndParts closes it together
        // with the sequence.
        tween->isComplete = true;
        tween->Call(tween->onComplete);
    }
    return false;
}

// From the last to the first, so that of two that move the same thing the earlier one has the last word.
void SequenceRun::GoBack(double time) {
    at_ = time;
    std::vector<std::size_t> order(parts.size());
    std::iota(order.begin(), order.end(), std::size_t{0});
    std::stable_sort(order.begin(), order.end(),
                     [&](std::size_t a, std::size_t b) { return parts[a].start < parts[b].start; });
    for (auto index = order.rbegin(); index != order.rend(); ++index) {
        Part& part = parts[*index];
        // Parts that ended before this time stay done; later ones are reopened. Going back from 4
        // to 2, a call at 3 will run again when passed, but one at 1 won't.
        if (part.End() < time || (part.tween && part.tween->isOver)) continue;
        part.isDone = false;
        if (!part.tween || !part.tween->hasBegun || part.tween->HasDeadTarget()) continue;
        part.tween->isComplete = false;
        try {
            // Parts that start later than this time are put at their start value, which was read
            // when they first began and isn't read again.
            part.tween->ShowAt(std::max(time - part.Begin(), 0.0));
        } catch (...) {
            part.tween->LogFailure(std::current_exception());
        }
    }
}

void SequenceRun::EndParts(bool completed) {
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const std::shared_ptr<TweenRun> tween = parts[i].tween;
        if (!tween || tween->isOver) continue;
        // Parts that finished are closed silently. In a killed sequence the others end as killed
        // and run their onKill.
        if (completed || tween->isComplete)
            tween->isOver = true;
        else
            tween->End(false);
    }
}

}  // namespace engine::detail
