#pragma once

#include "engine/bodies/body_contact.h"
#include "engine/tween/streams.h"

#include <functional>

namespace engine {

// Calls for each contact of the owner's object, until the owner is destroyed or the handle is dropped or
// disposed.
using ContactCall = std::function<void(const BodyContact&)>;
[[nodiscard]] Repeating WhenTriggerEntered(Component& owner, ContactCall call);
[[nodiscard]] Repeating WhenTriggerLeft(Component& owner, ContactCall call);
[[nodiscard]] Repeating WhenCollisionEntered(Component& owner, ContactCall call);

}  // namespace engine
