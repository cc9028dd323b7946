#pragma once

#include <algorithm>

namespace game {

// The wait between two attacks. It is counted in attacks: it runs down by the attack speed, and 1 is one
// interval. What a frame runs past its end shortens the next wait, so that a fast screen doesn't shoot more.
struct AttackWait {
    float left = 0;

    // True when an attack is due.
    bool Advance(float attacks) {
        if (left > 0) left -= attacks;
        return left <= 0;
    }
    // After an attack. A long frame saves up one more at most.
    void Begin(float attacks) { left = attacks + std::clamp(left, -1.0f, 0.0f); }
    // There is nobody to attack, and that time isn't made up for.
    void StayReady() { left = 0; }
};

}  // namespace game
