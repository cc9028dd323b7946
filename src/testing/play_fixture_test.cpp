#include "testing/play_fixture.h"

#include "combat/unit_state/values/unit_id.h"
#include "engine/ui/widgets/button.h"

#include <gtest/gtest-spi.h>

namespace game {
namespace {

class PlayedGame : public PlayFixture {};

TEST_F(PlayedGame, ClickAndTapReachAButtonThroughThePointer) {
    Start({.scene = "Gallery"});
    Run(0.5);
    Button& button = *World().FindFirst<Button>();
    int clicks = 0;
    button.clicked.listeners.Add(&button, [&] { ++clicks; });
    Click(button);
    EXPECT_EQ(clicks, 1);
    Tap(button);
    EXPECT_EQ(clicks, 2);
}

TEST_F(PlayedGame, PictureHasTheAskedSizeAndShowsSomething) {
    Start({.scene = "Gallery", .width = 1024, .height = 768});
    const Bitmap picture = Picture();
    ASSERT_EQ(picture.width, 1024);
    ASSERT_EQ(picture.height, 768);
    int changes = 0;
    for (int x = 1; x < picture.width; ++x) changes += picture.At(x, 384) != picture.At(x - 1, 384);
    EXPECT_GT(changes, 10);
}

TEST(GameDriver, UnitIdsFollowTheSeed) {
    const auto firstId = [](std::uint32_t seed) {
        GameDriver driver;
        driver.Start({.scene = "Gallery", .seed = seed});
        return UnitId::Create();
    };
    EXPECT_EQ(firstId(7), firstId(7));
    EXPECT_NE(firstId(7), firstId(8));
}

TEST(GameDriver, FixtureFindsAListenerThatOutlivesTheGame) {
    struct Leaking : PlayFixture {
        void TestBody() override {}
    };
    static Event<> outlives;
    EXPECT_NONFATAL_FAILURE(
        {
            const Leaking fixture;
            outlives.Add(+[] {});
        },
        "Still alive");
    outlives.Clear();
}

}  // namespace
}  // namespace game
