#pragma once

#include "core/prelude.h"

namespace game {

// How much more armor ice cream grants.
class IceCreamArmorRule {
public:
    // UNBUILT: must answer the multiplier that skills have set.
    float Multiplier() const { return 1; }
    // UNBUILT: put the multiplier back to 1.
    void Reset() {}
};

}  // namespace game
