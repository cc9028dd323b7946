#pragma once

#include "engine/base/random.h"
#include "testing/game_driver.h"

namespace game {

// Clicks, drags, touches and presses anything at any moment. Most of it is aimed at something that listens,
// so that it gets further than blind chance would.
class Monkey {
public:
    Monkey(GameDriver& game, std::uint64_t seed) : game_(game), random_(seed) {}

    // One deed, which takes from a frame to a few seconds. It may leave buttons and keys held.
    void Meddle();
    // Lets go of everything.
    void Rest();

private:
    Vector2 AnyPixel();
    Vector2 PixelOfSomething();
    void Toggle(std::int32_t code);
    void Touch();

    GameDriver& game_;
    Random random_;
    std::vector<std::int32_t> heldKeys_, fingers_;
};

}  // namespace game
