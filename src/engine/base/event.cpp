#include "engine/base/event.h"

#include <atomic>
#include <cstdio>

namespace engine {
namespace detail {
std::uint64_t NextListenerNumber() {
    static std::atomic<std::uint64_t> last{0};
    return ++last;
}
}  // namespace detail

void LogListenerFailure(const std::exception_ptr& failure) noexcept {
    try {
        std::fprintf(stderr, "%s\n", DescribeFailure(failure).c_str());
    } catch (...) {
        // Nothing left to tell it to.
    }
}

}  // namespace engine
