#include "engine/base/event.h"

#include "engine/base/log.h"

#include <atomic>

namespace engine {
namespace detail {
std::uint64_t NextListenerNumber() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}
}  // namespace detail

void LogListenerFailure(const std::exception_ptr& failure) noexcept { LogException(failure); }

}  // namespace engine
