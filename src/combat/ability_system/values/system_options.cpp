/*
 * Numbers worlds with one atomic counter shared by all threads.
 */
#include "combat/ability_system/values/system_options.h"

#include "engine/base/error.h"

#include <atomic>

namespace game {

std::int32_t TakeGameplayWorldId() {
    static std::atomic<std::int32_t> last{0};
    const std::int32_t id = ++last;
    // Past 2,147,483,647 the atomic wraps to a negative number.
    if (id < 1) engine::ThrowInvalidOperation("Gameplay World 身份空间已耗尽。");
    return id;
}

}  // namespace game
