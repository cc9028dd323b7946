#include "engine/tween/tween_run.h"

#include "engine/base/event.h"

#include <algorithm>
#include <cmath>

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
        case TweenClock::Manual: return 0;
    }
    return 0;
}

void TweenRun::Launch() {
    self_ = shared_from_this();
    ActiveTweens().push_back(this);
    Schedule();
}

void TweenRun::Schedule() {
    TimeService& time = TimeService::Current();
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
    const std::shared_ptr<TweenRun> alive = self_;
    const double now = Now(frame);
    const double passed = now - lastClock_;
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
    bool hasEnded = false;
    try {
        hasEnded = MoveTo(elapsed + seconds);
    } catch (...) {
        // A callback that fails must not repeat for ever.
        LogListenerFailure(std::current_exception());
        if (!isOver) Kill();
        return;
    }
    if (hasEnded && !isOver) End(true);
}

float TweenRun::Eased(float part) const {
    return curve ? curve->Evaluate(part) : Evaluate(ease, part, overshoot);
}

bool TweenRun::MoveTo(double time) {
    // Sums of frame lengths drift; a movement must not need a frame more for that.
    constexpr double kDrift = 1e-9;
    const double total = TotalLength();
    const double before = Position();
    elapsed = loops < 0 ? time : std::min(time, delay + total);
    if (elapsed + kDrift < delay) return false;
    if (!hasBegun) {
        hasBegun = true;
        Begin();
        if (onStart) onStart();
    }
    const double position = Position();
    if (length <= 0) {
        Travel(0, 0);
        if (onUpdate) onUpdate();
        if (onStep) onStep();
        return loops >= 0;
    }
    const auto loopAt = [&](double at) {
        const auto loop = static_cast<std::int64_t>(std::floor(at / length + kDrift));
        return loops < 0 ? loop : std::min<std::int64_t>(loop, loops);
    };
    const std::int64_t first = loopAt(before), last = loopAt(position);
    double from = before - static_cast<double>(first) * length;
    for (std::int64_t loop = first; loop <= last && !isOver; ++loop) {
        const bool isPassed = loop < last;
        const double to = isPassed ? length : std::max(position - static_cast<double>(loop) * length, 0.0);
        // The end of the last loop is no beginning of another.
        if (loops >= 0 && loop == loops) break;
        if (to > 0 || from > 0 || loop == 0) {
            const bool isBack = loopKind == LoopKind::BackAndForth && loop % 2 == 1;
            if (isBack)
                Travel(length - from, length - to);
            else
                Travel(from, to);
        }
        if (isPassed && onStep) onStep();
        from = 0;
    }
    if (onUpdate && !isOver) onUpdate();
    return loops >= 0 && position + kDrift >= total;
}

void TweenRun::End(bool completed) {
    const std::shared_ptr<TweenRun> alive = shared_from_this();
    isComplete = completed;
    if (!completed || !isReusable) {
        isOver = true;
        Unlink();
        std::erase(ActiveTweens(), this);
        self_.reset();
    }
    // By copy: the callback may set another one.
    const std::function<void()> call = completed ? onComplete : onKill;
    if (call) call();
}

void TweenRun::OnAbandoned() {
    const std::shared_ptr<TweenRun> alive = std::move(self_);
    isOver = true;
    std::erase(ActiveTweens(), this);
}

void TweenRun::BecomePart() {
    isPart = true;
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
    const std::shared_ptr<TweenRun> alive = shared_from_this();
    if (HasDeadTarget()) return Kill();
    if (loops < 0) loops = static_cast<int>(Position() / std::max(length, 1e-6)) + 1;
    MoveTo(delay + TotalLength());
    if (!isOver) End(true);
}

void TweenRun::Rewind() {
    if (isOver) return;
    if (hasBegun) Travel(std::min(Position(), length), 0);
    elapsed = 0;
    isComplete = false;
    isPaused = true;
}

void TweenRun::Restart(bool withDelay) {
    if (isOver) return;
    Rewind();
    elapsed = withDelay ? 0 : delay;
    isPaused = false;
    // Not before the next frame.
    if (self_) Schedule();
}

// ---- sequences

void SequenceRun::Add(double start, const Tween& tween) {
    const std::shared_ptr<TweenRun> run = tween.Run();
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

// Everything between the two times takes its turn, in the order of the timeline: the earlier start first, then
// the earlier added.
void SequenceRun::Travel(double from, double to) {
    at_ = to;
    const bool isForward = to >= from;
    std::vector<const Part*> order;
    for (const Part& part : parts) order.push_back(&part);
    std::stable_sort(order.begin(), order.end(), [](const Part* a, const Part* b) { return a->start < b->start; });
    if (!isForward) std::reverse(order.begin(), order.end());
    for (const Part* part : order) {
        if (isOver) return;
        if (part->call) {
            const bool isAtStart = isForward && from == 0 && part->start == 0;
            if (isForward && (isAtStart || (part->start > from && part->start <= to))) part->call();
            continue;
        }
        TweenRun& tween = *part->tween;
        if (tween.target.HasOwner() && !tween.target.IsAlive()) continue;
        if (isForward) {
            if (to < part->start || (from > part->End() && tween.isComplete)) continue;
            if (from <= part->start && tween.hasBegun) {
                // Another round: from its own beginning.
                tween.elapsed = 0;
                tween.isComplete = false;
            }
            if (tween.isComplete) continue;
            if (tween.MoveTo(to - part->start)) {
                tween.isComplete = true;
                if (tween.onComplete) tween.onComplete();
            }
        } else if (from >= part->start && tween.hasBegun) {
            const double inside = std::max(to - part->start - tween.delay, 0.0);
            tween.Travel(std::min(from - part->start, tween.length), std::min(inside, tween.length));
            tween.elapsed = std::max(to - part->start, 0.0);
            tween.isComplete = false;
        }
    }
}

}  // namespace engine::detail
