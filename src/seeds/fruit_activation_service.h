#pragma once

#include "core/prelude.h"

namespace game {

// What a fruit does to an enemy that touches it.
class FruitActivationService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit FruitActivationService(Dependencies&&...) {}

    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
