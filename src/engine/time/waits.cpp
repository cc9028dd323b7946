#include "engine/time/waits.h"

namespace engine {

void Never::await_suspend(std::coroutine_handle<> waiter) {
    waiter_ = waiter;
    // Parked, so that the coroutine is destroyed with the world when nobody cancels.
    if (TimeService* time = TimeService::TryCurrent()) time->Waits().Add(WaitPhase::Parked, *this);
    registration_ = token_.Register([this] {
        Unlink();
        waiter_.resume();
    });
}

}  // namespace engine
