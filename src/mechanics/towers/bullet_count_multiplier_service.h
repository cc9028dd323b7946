#pragma once

#include "core/prelude.h"

namespace game {

// Multiplies the number of bullets in a tower's shot.
class BulletCountMultiplierService {
public:
    // UNBUILT: must drop everything and do nothing from then on.
    void Dispose() {}
};

}  // namespace game
