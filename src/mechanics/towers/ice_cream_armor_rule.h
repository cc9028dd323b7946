#pragma once

#include <algorithm>

#include "core/prelude.h"
#include "engine/base/numbers.h"

namespace game {

// How much more armor ice cream grants. The fridge raises it.
class IceCreamArmorRule {
public:
    float Multiplier() const { return multiplier_; }
    void SetMultiplier(float value) { multiplier_ = std::max(0.0f, value); }
    void Reset() { multiplier_ = 1; }

private:
    float multiplier_ = 1;
};

struct IceCreamGameplayRules {
    // Halves go to the even neighbour.
    static std::int32_t ResolveCombatStartArmor(std::int32_t baseArmor, float multiplier) {
        return RoundToInt(static_cast<float>(baseArmor) * multiplier);
    }
};

}  // namespace game
