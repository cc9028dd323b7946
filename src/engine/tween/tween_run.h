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
    Life target;
    std::function<void()> onStart, onUpdate, onStep, onComplete, onKill;

    // ---- state
    bool isPaused = false;
    bool isOver = false;
    bool isComplete = false;
    bool isPart = false;
    bool hasBegun = false;
    // With the delay; never more than needed to end.
    double elapsed = 0;

    void Launch();
    double TotalLength() const { return length * std::max(loops, 1); }
    double Position() const { return std::max(elapsed - delay, 0.0); }
    // Moves on to this time and runs what lies between; true when it has ended.
    bool MoveTo(double time);
    void Kill();
    void Complete();
    void Rewind();
    void Restart(bool withDelay);
    void Step(double seconds);
    void SetClock(TweenClock value);
    // From now on a sequence holds and moves it.
    void BecomePart();

    // Reads the start value.
    virtual void Begin() {}
    // The value for this part of one loop, 0 to 1, before easing.
    virtual void Apply(float part) = 0;
    // Moves within one loop, from one time to the other, either may be larger. Tweens of one value jump.
    virtual void Travel(double /*from*/, double to) { Apply(length > 0 ? static_cast<float>(to / length) : 1.0f); }
    float Eased(float part) const;

protected:
    bool IsDue(const FrameClock& clock) override;
    void OnDue() override {}
    void OnAbandoned() override;

private:
    bool HasDeadTarget() const { return target.HasOwner() && !target.IsAlive(); }
    double Now(const FrameClock& clock) const;
    void End(bool completed);
    void Schedule();

    double lastClock_ = 0;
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
        double End() const { return start + (tween ? tween->delay + tween->TotalLength() : 0); }
    };
    std::vector<Part> parts;
    double lastAppended = 0;

    void Add(double start, const Tween& tween);
    void Add(double start, std::function<void()> call);
    void Apply(float part) override { Travel(at_, static_cast<double>(part) * length); }
    void Travel(double from, double to) override;

private:
    double at_ = 0;
};

// All that move, in order of beginning.
std::vector<TweenRun*>& ActiveTweens();

}  // namespace engine::detail
