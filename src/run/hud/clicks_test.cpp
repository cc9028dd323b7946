// A click is a click at any frame rate, and no hang makes a long press of it.

#include "economy/coin_manager.h"
#include "economy/shop_controller.h"
#include "economy/shop_controls.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/input/input.h"
#include "engine/render/sprite_pixels.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/ui/widgets/button.h"
#include "field/enemies/enemy_base.h"
#include "field/grid/grid_unit.h"
#include "player/weapon_base.h"
#include "run/hud/endless_victory_long_press.h"
#include "run/hud/sprite_alpha_progress_outline.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_units.h"
#include "ui/handbook/canvas_grid_mouse_handlers.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/hand_book_panel.h"
#include "ui/handbook/handbook_info_page.h"
#include "ui/handbook/handbook_script.h"
#include "ui/settlement/ranking_panel.h"

namespace game {
namespace {

// Frame lengths in seconds, from 60 frames a second down to 3.
constexpr double kFrames[] = {1.0 / 60, 1.0 / 30, 1.0 / 15, 0.1, 1.0 / 7, 0.2, 0.25, 1.0 / 3};
// Both are shorter than the 0.25 s that normalClickMaxDuration allows by default, so the
// long-press button has to take them as clicks.
constexpr double kPresses[] = {0.08, 0.2};
// As long as the default holdDuration: were a hang counted as holding, one click could fill the
// stroke and end the run.
constexpr double kHang = 4;

// Lets a press and its release fall at moments inside frames rather than on their borders. A test
// says where to click and how to tell that the click was heard.
class Clicks : public PlayFixture {
protected:
    // The shop from which an endless run may be ended.
    void StartInEndlessShop() {
        StartOnOpenBoard(*this);
        Find<EndlessLevelManager>().EnableEndlessMode();
        LevelManager::Instance()->SetRound(LevelManager::EndlessVictoryMinimumCompletedWaves);
        Step(2);
        ASSERT_TRUE(Find<EndlessVictoryLongPress>().CanFinishEndlessRun());
    }

    // Presses at a random moment of the first frame. The game hears of it, and of the release, at the end of
    // the frame in which it happened.
    void PressFor(double seconds, FunctionRef<double()> nextFrame) {
        double frame = nextFrame();
        // Counts the time to the release from the start of the first frame. With frames of 0.25 s
        // and a press of 0.2 s, a draw of 0.5 gives 0.325: one frame passes, and the release comes
        // 0.075 s into the second. A draw of 0.1 gives 0.225, so press and release reach the game
        // in the same step.
        double left = random_.Range(0.0, 1.0) * frame + seconds;
        Input::Shared().Push(KeyInput{key::kMouse0, true});
        for (; left > frame; frame = nextFrame()) {
            StepFor(frame);
            left -= frame;
        }
        Input::Shared().Push(KeyInput{key::kMouse0, false});
        StepFor(frame);
    }

    // Clicks at each frame rate, and counts those that `wasHeard` doesn't know of.
    void ExpectEveryClickToCount(FunctionRef<Aim()> aim, FunctionRef<bool()> wasHeard) {
        for (const double press : kPresses) {
            for (const double frame : kFrames)
                for (int trial = 0; trial < kTrials; ++trial) {
                    // Asked anew for each click, because an aim may also set the scene up again,
                    // as those on the enemies and the handbook do.
                    MoveTo(aim());
                    PressFor(press, [&] { return frame * random_.Range(0.8f, 1.2f); });
                    Step(3);
                    // wasHeard may also put back what the click changed, so it has to run once
                    // after each click.
                    EXPECT_TRUE(wasHeard()) << press << " s at " << 1 / frame << " frames a second";
                }
            // It hangs at the press, and in another trial between press and release.
            for (const int hangingFrame : {0, 1}) {
                MoveTo(aim());
                // The counter lives in the lambda and picks the frame that lasts four seconds.
                // With 0 the release mostly falls into that same frame; with 1 the press is heard
                // first, and the release at the end of the hang.
                PressFor(press, [frame = 0, hangingFrame]() mutable {
                    return frame++ == hangingFrame ? kHang : kFrameSeconds;
                });
                Step(3);
                EXPECT_TRUE(wasHeard()) << press << " s in a hang";
            }
        }
    }

    static constexpr int kTrials = 4;
    Random random_{7};
};

TEST_F(Clicks, OnTheSignStartAFightAndEndNoRun) {
    StartInEndlessShop();
    const auto& sign = Find<EndlessVictoryLongPress>();
    ExpectEveryClickToCount([&] { return Aim(sign); },
                            [&] {
                                // A click that was heard has started a fight. The answer is read
                                // before the clean-up, which returns to the shop so that the next
                                // click meets the same state.
                                LevelManager& level = *LevelManager::Instance();
                                // A click taken for a long press would have won the run and
                                // brought up the settlement.
                                EXPECT_FALSE(level.IsInSettlementPhase());
                                const bool hasBegun = level.State() == LevelState::Combat;
                                level.WaveManager()->StopWave();
                                for (EnemyBase* enemy : EnemiesOnField()) enemy->Dead();
                                if (hasBegun) level.SwitchState(LevelState::Shop);
                                Run(2);
                                return hasBegun;
                            });
}

// With the window in between, the button is down for six seconds without ending the run, although
// four would do, and its release is no click that starts a fight. The second press counts from
// zero and crosses the four seconds between 3.9 and 4.1.
TEST_F(Clicks, ALongPressOnTheSignEndsTheRunUnlessAWindowOpensOverIt) {
    StartInEndlessShop();
    const LevelManager& level = *LevelManager::Instance();
    MoveTo(Find<EndlessVictoryLongPress>());
    HoldKey(key::kMouse0);
    Run(2);
    PressKey(key::kEscape);
    Run(3);
    PressKey(key::kEscape);
    Run(1);
    ReleaseKey(key::kMouse0);
    Run(1);
    EXPECT_EQ(level.State(), LevelState::Shop);
    EXPECT_FALSE(level.IsInSettlementPhase());

    HoldKey(key::kMouse0);
    Run(3.9);
    EXPECT_FALSE(level.IsInSettlementPhase());
    Run(0.2);
    EXPECT_TRUE(level.IsInSettlementPhase());
    ReleaseKey(key::kMouse0);
}

// The stroke must know the way without its picture, whose page would have to be unpacked for it.
TEST_F(Clicks, TheStrokeRoundTheSignFollowsItsPicture) {
    StartAtFirstShop(*this);
    const auto& sign = Find<EndlessVictoryLongPress>();
    const Ref<Sprite> picture = sign.Get<Image>().Sprite();
    const Bitmap pixels = ReadPixels(*picture);
    const auto& stroke = *sign.Object().TryGetBelow<SpriteAlphaProgressOutline>(true);
    ASSERT_GT(stroke.knownPath.size(), 5u);
    EXPECT_EQ(stroke.knownPath.front(), stroke.knownPath.back());
    for (const Vector2 traced :
         SpriteAlphaProgressOutline::TraceNormalizedPath(pixels.pixels, pixels.width, pixels.height)) {
        float nearest = 1;
        for (std::size_t i = 1; i < stroke.knownPath.size(); ++i) {
            const Vector2 from = stroke.knownPath[i - 1], way = stroke.knownPath[i] - from;
            // Where on the stretch the traced point comes nearest: 0 at its start, 1 at its end,
            // clamped so that it can't lie beyond either. The floor keeps two equal neighbours
            // from dividing by zero.
            const float share = Clamp01(Dot(traced - from, way) / std::max(way.SquaredLength(), 1e-6f));
            nearest = std::min(nearest, Distance(traced, from + way * share));
        }
        // The path is in shares of the picture, so the width turns the gap into pixels: in a
        // picture 200 wide, 0.005 is 1 pixel and passes, 0.01 is 2 and fails.
        EXPECT_LT(nearest * static_cast<float>(pixels.width), 1.5f) << traced.x << ", " << traced.y;
    }
}

TEST_F(Clicks, OnAGunPickItUp) {
    StartOnOpenBoard(*this);
    const GridUnit& gun = PutUnit(*this, "T_Pistol", {1, 1});
    ExpectEveryClickToCount(
        [] {
            return AimAtCell({1, 1});
        },
        [&] {
            // Kept before the second click, which puts the gun down again for the next trial. A
            // gun that wasn't picked up gets no second click, as that one could pick it up.
            const bool isPicked = gun.isPicked;
            if (isPicked) Click(AimAtCell({1, 1}));
            Run(0.5);
            return isPicked;
        });
}

TEST_F(Clicks, OnAnEnemyMakeThePrincessAimAtIt) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    // Out of her range: one of twenty shots kills.
    EnemyBase* enemies[] = {&PutDummy(*this, {5.5f, -1}), &PutDummy(*this, {5.5f, 3})};
    const auto aim = [&] {
        // Each click goes to the other enemy, so a lock left from the click before can't pass for
        // a new one.
        std::swap(enemies[0], enemies[1]);
        return Aim(*enemies[0]);
    };
    ExpectEveryClickToCount(aim,
                            [&] { return PrincessWeapon().ManualLockedTarget() == &enemies[0]->Object(); });
}

TEST_F(Clicks, OnAnIngredientLeadToItInTheHandbook) {
    StartAtFirstShop(*this);
    Find<HandBookPanel>().Open();
    Run(2);
    auto& book = Find<HandbookScript>();
    const auto aim = [&] {
        // A click that was heard has led away from the pistol's page, so the aim returns to it
        // first.
        book.UpdateFocus("T_Pistol", false, true);
        Run(0.5);
        return Aim(*Find<HandbookInfoPage>().Object().GetAllBelow<CanvasCombUnitMouseHandler>().at(2));
    };
    // The comma runs aim for its effect alone: the page must be open before its third entry can be
    // read.
    const std::string wanted =
        (aim(), Find<HandbookInfoPage>().Object().GetAllBelow<CanvasCombUnitMouseHandler>().at(2)->ID);
    ExpectEveryClickToCount(aim, [&] { return book.HighlightObj()->UnitData().ID == wanted; });
}

// What lies beneath is in sight at once. But a double click that closes the window hits nothing there.
TEST_F(Clicks, ReachWhatAClosingWindowCoversUnlessADoubleClickClosesIt) {
    StartOnOpenBoard(*this);
    const Ref<ShopRefreshBtn> reroll = ShopController::Instance()->RefreshBtn();
    const auto topAt = [&](const Aim& aim) {
        std::vector<PointerHit> hits;
        World().Module<PointerEvents>().CollectHits(aim.Pixel(World()), hits);
        return hits.empty() ? "" : hits.front().object->Name();
    };
    const struct {
        const char* name;
        std::function<void()> open;
        std::function<Aim()> closeButton;
    } windows[] = {
        {"settings", [&] { PressKey(key::kEscape); }, [&] { return Aim(Find("Settings/Content/Close")); }},
        {"handbook", [&] { PressKey(key::kTab); }, [&] { return Aim(*Find<HandBookPanel>().closeButton); }},
        {"ranking", [&] { Find<RankingPanel>().ShowRanking(true); },
         [&] { return Aim(*Find<RankingPanel>().CloseButton); }},
    };
    for (const auto& window : windows) {
        SCOPED_TRACE(window.name);
        for (const bool isClosedByKey : {true, false}) {
            window.open();
            Run(1);
            // Held as a point on the screen, because it is asked about again after the window has
            // closed.
            const Aim closing = Aim::OnScreen(window.closeButton().Pixel(World()));
            ASSERT_NE(topAt(*reroll), reroll->Name());
            if (isClosedByKey)
                PressKey(key::kEscape);
            else
                Click(closing);
            ASSERT_FALSE(TimeManager::Instance()->IsPaused());
            // Closing by mouse leaves an object named SecondClick on top at that point, where the
            // second half of a double click would land; closing by key leaves none.
            EXPECT_EQ(topAt(closing) == "SecondClick", !isClosedByKey);
            const std::int32_t coins = CoinManager::Instance()->Coin();
            Click(*reroll);
            Run(0.5);
            EXPECT_LT(CoinManager::Instance()->Coin(), coins);
            EXPECT_NE(topAt(closing), "SecondClick");
        }
    }
}

}  // namespace
}  // namespace game
