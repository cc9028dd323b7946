#pragma once

#include "engine/bodies/body_contact.h"
#include "engine/tween/streams.h"

#include <functional>

namespace engine {

// Calls for each contact of the owner's object, until the owner is destroyed or the handle is dropped or
// disposed. `filter`, when given, says which contacts count; with `firstOnly` the first call is the last.
using ContactCall = std::function<void(const BodyContact&)>;
using ContactFilter = std::function<bool(const BodyContact&)>;
[[nodiscard]] Repeating WhenTriggerEntered(Component& owner, ContactCall call, ContactFilter filter = {},
                                           bool firstOnly = false);
[[nodiscard]] Repeating WhenTriggerLeft(Component& owner, ContactCall call, ContactFilter filter = {},
                                        bool firstOnly = false);
[[nodiscard]] Repeating WhenCollisionEntered(Component& owner, ContactCall call, ContactFilter filter = {},
                                             bool firstOnly = false);

}  // namespace engine
