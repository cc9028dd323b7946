#pragma once

#include "testing/game_driver.h"

#include <gtest/gtest.h>

#include <map>

namespace game {

// A test in the real game, on an empty data folder:
//
//     class Shop : public PlayFixture {};
//     TEST_F(Shop, RerollCostsACoin) {
//         Start();
//         ASSERT_TRUE(RunUntil([&] { return TryFind("Reroll") != nullptr; }));
//         Click(Find("Reroll"));
//         …
//     }
//
// It fails when an error is logged, and when a task or a listener outlives the game.
class PlayFixture : public ::testing::Test, public GameDriver {
public:
    // The test library has a Run of its own, which is not the one meant.
    using GameDriver::Run;

protected:
    PlayFixture();
    ~PlayFixture() override;

private:
    std::map<std::string, int> aliveBefore_;
};

}  // namespace game
