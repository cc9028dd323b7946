/*
 * Repeats a callback frame by frame or at set intervals. Both factories turn their condition into
 * a predicate on the frame clock and register a wait in the Tweens phase. The callback runs inside
 * the due check, which returns false to stay registered and true once the component is dead. The
 * returned handle holds the owning reference.
 */
#include "engine/tween/streams.h"

#include "engine/base/event.h"
#include "engine/time/time_service.h"

namespace engine {
namespace {

class RepeatedCall final : public ScheduledWait {
public:
    RepeatedCall(Component& owner, std::function<void()> call, std::function<bool(const FrameClock&)> isTime,
                 bool firstOnly)
        : life_(owner.GetLife()), call_(std::move(call)), isTime_(std::move(isTime)), firstOnly_(firstOnly) {}

    static Repeating Start(std::shared_ptr<RepeatedCall> call) {
        // This must stay weak: an owning reference to itself would keep the wait alive after the
        // handle was dropped.
        call->self_ = call;
        TimeService::Current().Waits().Add(WaitPhase::Tweens, *call);
        return Repeating(call);
    }

private:
    bool IsDue(const FrameClock& clock) override {
        // The call may drop the handle.
        const std::shared_ptr<RepeatedCall> alive = self_.lock();
        if (!life_.IsAlive()) return true;
        // The predicate may run outside code that destroys the component, so its life is checked
        // again.
        if (!isTime_(clock) || !life_.IsAlive()) return false;
        if (firstOnly_) Unlink();
        try {
            call_();
        } catch (...) {
            LogListenerFailure(std::current_exception(),
                               life_.Owner() ? life_.Owner()->Description() : "A stream");
        }
        return false;
    }
    void OnDue() override {}

    Life life_;
    std::function<void()> call_;
    std::function<bool(const FrameClock&)> isTime_;
    bool firstOnly_;
    std::weak_ptr<RepeatedCall> self_;
};

}  // namespace

Repeating EveryFrame(Component& owner, std::function<void()> call, std::function<bool()> filter,
                     bool firstOnly) {
    return RepeatedCall::Start(std::make_shared<RepeatedCall>(
        owner, std::move(call),
        [filter = std::move(filter)](const FrameClock&) { return !filter || filter(); }, firstOnly));
}

Repeating Timer(Component& owner, double seconds, std::function<void()> call, bool repeats) {
    const double start = TimeService::Current().Clock().Time();
    return RepeatedCall::Start(std::make_shared<RepeatedCall>(
        owner, std::move(call),
        [next = start + seconds, seconds](const FrameClock& clock) mutable {
            if (clock.Time() + FrameClock::kDrift < next) return false;
            // Counting from the due time keeps delays from adding up. Due at 10.5 with a 0.5
            // interval but reached at 11.2, it next wants 11.0 and fires in the following frame.
            next += seconds;
            return true;
        },
        !repeats));
}

}  // namespace engine
