#pragma once

#include "engine/base/random.h"
#include "testing/game_driver.h"

namespace game {

class GridUnit;

// Plays rounds by pointer and keys alone, and without a plan: it buys what it can afford, guns first, sets
// it down as near the dragon as it fits, and casts its skills when they are ready. It throws when a phase
// can't be left.
class MachinePlayer {
public:
    MachinePlayer(GameDriver& game, std::uint64_t seed) : game_(game), random_(seed) {}

    // From a shop to the next one. False when the run has ended instead.
    bool PlayRound();

    void Shop();
    void Fight();
    // Chests, chunks, the enemies' card and whoever asks for help.
    void PlayToShopOrEnd();

private:
    bool TryBuy(bool gunsOnly);
    // Where the unit's middle must go.
    static std::optional<Vector2> FindRoomFor(const GridUnit& unit);

    GameDriver& game_;
    Random random_;
};

}  // namespace game
