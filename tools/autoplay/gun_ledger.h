#pragma once

#include "engine/base/json.h"
#include "testing/machine_player.h"

#include <map>

namespace game::autoplay {

// Tells which guns pull their weight. A wave has only so much health, so a gun is measured against those that
// stand beside it: its share of their damage against its share of their worth.
class GunLedger {
public:
    GunLedger(GameDriver& game, MachinePlayer& player);

    void CloseFight();
    // By the gun's id: its "fights", and the sums over them of its "share" and of what was "due".
    JsonValue ToJson() const;

private:
    struct Entry {
        int fights = 0;
        double share = 0, due = 0;
    };
    using Amounts = std::map<std::string, double>;

    void OpenFight();
    Amounts DamageSoFar() const;

    GameDriver& game_;
    Amounts worth_, damageBefore_;
    std::map<std::string, Entry> entries_;
    Subscription pausing_;
};

}  // namespace game::autoplay
