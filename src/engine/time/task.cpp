#include "engine/time/task.h"

#include "engine/base/event.h"

namespace engine::detail {

void LogDetachedFailure(const std::exception_ptr& failure) noexcept {
    LogListenerFailure(failure);
}

}  // namespace engine::detail
