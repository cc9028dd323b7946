#pragma once

// The inside of tweens. Others use tween.h.

#include "engine/time/time_service.h"
#include "engine/tween/tween.h"

#include <optional>

namespace engine::detail {

class TweenRun : public ScheduledWait, public std::enable_shared_from_this<TweenRun> {
public:
    explicit TweenRun(double seconds) : length(std::max(seconds, 0.0)) {}

    // ---- options
    double length;
    double delay = 0;
    Ease ease = Ease::OutQuad;
    float overshoot = kDefaultOvershoot;
    std::optional<Curve> curve;
    TweenClock clock = TweenClock::Scaled;
    int loops = 1;
    LoopKind loopKind = LoopKind::Restart;
    bool isRelative = false;
    bool isReusable = false;
    std::string id;
    // Whose death ends it.
    Life target, link;
    std::function<void()> onStart, onUpdate, onStep, onComplete, onKill;

    // ---- state
    bool isPaused = false;
    bool isOver = false;
    bool isComplete = false;
    bool isPart = false;
    bool hasBegun = false;
    // With the delay; never more than needed to end.
    double elapsed = 0;
    // Counts up when it is wound back: whoever is moving it then stops.
    int turn = 0;

    void Launch();
    double TotalLength() const { return length * std::max(loops, 1); }
    double Position() const { return std::max(elapsed - delay, 0.0); }
    // Moves on to this time and runs what lies between; true when it has ended.
    bool MoveTo(double time);
    void EnsureBegun();
    void Kill();
    void Complete();
    void Rewind();
    void Restart(bool withDelay);
    void Seek(double seconds);
    void Step(double seconds);
    void SetClock(TweenClock value);
    // From now on a sequence holds and moves it.
    void BecomePart();

    // Reads the start value.
    virtual void Begin() {}
    // The value for this part of one loop, 0 to 1, before easing.
    virtual void Apply(float part) = 0;
    // Goes to this time of one loop, forwards or back. Tweens of one value jump there.
    virtual void Show(double time) { Apply(length > 0 ? static_cast<float>(time / length) : 1.0f); }
    virtual void ShowStart() { Apply(0); }
    // Another round from the start is about to begin.
    virtual void BeginRound() {}
    // Shows the place that it has after this time, all loops counted. Runs nothing.
    void ShowAt(double time);
    float Eased(float part) const;
    bool HasDeadTarget() const { return IsDead(target) || IsDead(link); }
    // Ends it, also as a part of a sequence.
    void End(bool completed);
    // A failure is logged, and the tween goes on.
    void Call(const std::function<void()>& callback);
    void LogFailure(const std::exception_ptr& failure) const;

    WaitKind Kind() const override { return WaitKind::Tween; }
    std::string Owner() const override;

protected:
    bool IsDue(const FrameClock& clock) override;
    void OnDue() override {}
    void OnAbandoned() override;
    // The end of a sequence is that of its parts.
    virtual void EndParts(bool /*completed*/) {}

private:
    static bool IsDead(const Life& life) { return life.HasOwner() && !life.IsAlive(); }
    double Now(const FrameClock& clock) const;
    std::int64_t LoopAt(double time) const;
    void MoveToAndEnd(double time);
    void Schedule();

    double lastClock_ = 0;
    std::int64_t round_ = 0;
    // Held while it moves, so that dropping the handle does not end it.
    std::shared_ptr<TweenRun> self_;
};

class SequenceRun final : public TweenRun {
public:
    SequenceRun() : TweenRun(0) { ease = Ease::Linear; }
    struct Part {
        double start;
        std::shared_ptr<TweenRun> tween;
        std::function<void()> call;
        bool isDone = false;
        double Begin() const { return start + (tween ? tween->delay : 0); }
        double End() const { return Begin() + (tween ? tween->TotalLength() : 0); }
    };
    std::vector<Part> parts;
    double lastAppended = 0;

    void Add(double start, const Tween& tween);
    void Add(double start, std::function<void()> call);
    void Apply(float part) override { Show(static_cast<double>(part) * length); }
    void Show(double time) override;
    void ShowStart() override { GoBack(0); }
    void BeginRound() override { GoBack(0); }

private:
    void GoOn(double time);
    void GoBack(double time);
    // False when the part is over, by failure or by the death of its target.
    bool MovePart(std::size_t index, double time);
    void EndParts(bool completed) override;
    double at_ = 0;
};

// All that move, in order of beginning.
std::vector<TweenRun*>& ActiveTweens();

}  // namespace engine::detail
