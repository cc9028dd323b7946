#pragma once

#include "core/prelude.h"

namespace game {

// Genes that act on the tower they point at.
class DirectionalGeneService {
public:
    // UNBUILT: must keep the services and hooks that the session hands in.
    template <class... Dependencies>
    explicit DirectionalGeneService(Dependencies&&...) {}

    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
