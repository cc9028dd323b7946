#pragma once

#include "core/prelude.h"

namespace game {

// Units that are pledged for virtual coins.
class MortgageRuntimeService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit MortgageRuntimeService(Dependencies&&...) {}

    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
