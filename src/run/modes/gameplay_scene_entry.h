#pragma once

#include <functional>

#include "core/prelude.h"
#include "engine/base/event.h"

namespace engine {
class World;
}

namespace game {

// Calls `entered` when the gameplay scene has been loaded, and again when a transition has faded in on it.
void ListenForGameplayScene(World& world, SubscriptionBag& subscriptions,
                            const std::function<void()>& entered);

}  // namespace game
