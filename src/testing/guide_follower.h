#pragma once

#include "testing/game_driver.h"

#include <string>
#include <vector>

namespace game {

class ShopItem;

// Does what the first run's tutorials ask, by pointer and keys.
class GuideFollower {
public:
    explicit GuideFollower(GameDriver& game) : game_(game) {}

    // Empty while none is shown.
    static std::string CurrentStep();
    // What the shown step speaks of.
    Aim Target() const;

    // Plays until the guide is over or the step `until` is shown, and answers the steps that were. `atStep`
    // is called the first time that a step is shown, and `goOn` whenever the guide has nothing to say.
    std::vector<std::string> Follow(FunctionRef<void()> atStep, FunctionRef<void()> goOn,
                                    const std::string& until = "");

private:
    void Obey(const std::string& step);
    static ShopItem* CheapestOffer();
    void Buy(ShopItem* offer, int width = 1);
    void TurnWhatWasBought();

    GameDriver& game_;
    Vector2 bought_;
};

}  // namespace game
