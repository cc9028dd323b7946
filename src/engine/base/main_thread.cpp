#include "engine/base/main_thread.h"

#include <thread>

namespace engine {
namespace {

std::thread::id MainThread() {
    static const std::thread::id id = std::this_thread::get_id();
    return id;
}
// Asks before main() begins, when only one thread can be running.
[[maybe_unused]] const std::thread::id kAskedEarly = MainThread();

}  // namespace

bool IsMainThread() {
    return std::this_thread::get_id() == MainThread();
}

}  // namespace engine
