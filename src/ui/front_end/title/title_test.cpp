/*
 * Plays the title scene from its start and checks what the falling logo leaves behind: letters
 * landed, the seat broken, one onlooker dead and another in panic. Further tests cover the content
 * variants, a change of language and the zones that keep walkers off the letters. The scene tests
 * step the game for a while and then look at its state, while the zone tests build their circles
 * by hand and need no scene.
 */
#include "core/language/content_variant_localization.h"
#include "core/variants/content_variant.h"
#include "engine/base/date_time.h"
#include "engine/content/assets.h"
#include "engine/language/language.h"
#include "engine/render/particle_system.h"
#include "run/loop/transition_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_run.h"
#include "ui/front_end/title/letter.h"
#include "ui/front_end/title/main_menu_enemy.h"
#include "ui/front_end/title/title_scenery.h"

#include <algorithm>

namespace game {
namespace {

class Title : public PlayFixture {
protected:
    static std::ptrdiff_t LandedLetters() {
        return std::ranges::count_if(Letter::AllLetters(),
                                     [](const Letter* letter) { return letter->IsGrounded; });
    }
    MainMenuEnemyState StateOf(const std::string& name) {
        return Find("Onlookers/" + name).Get<MainMenuEnemy>().CurrentState();
    }
    // Shifts the present by whole hours: at 15 local time, AtHour(21) is six hours ahead, and the
    // minutes stay.
    static WallTime AtHour(int hour) { return WallNow() + std::chrono::hours(hour - LocalHour()); }
};

TEST_F(Title, TheLogoLandsOnWhatStandsBelowIt) {
    const FixedWallClock evening(AtHour(21));
    StartAtTitle(*this);
    Run(3);
    SavePicture("title_night");
    EXPECT_EQ(LandedLetters(), 10);
    EXPECT_TRUE(Find<WoodSeat>().IsBroken());
    EXPECT_EQ(StateOf("Knight"), MainMenuEnemyState::Dead);
    // This one has seen the death and keeps the state after its run.
    EXPECT_EQ(StateOf("Common"), MainMenuEnemyState::Panicked);
    EXPECT_NE(TryFind("Backdrop/Night"), nullptr);
}

// The letters strike the onlooker below them; the reviewed variant shows neither stain nor burst.
TEST_F(Title, TheReviewedVariantShowsADeathWithoutItsEffects) {
    // Agrees to the terms, which hold the letters back.
    StartAtTitle(*this);
    // A reference into the loaded profile, so the mode is changed for everybody. That is why the
    // runtime is reset after each change and the standard mode put back at the end.
    auto& mode = Load<ContentVariantProfile>(ContentVariantProfile::ResourcePath)->mode;
    for (const bool isReviewed : {false, true}) {
        mode = isReviewed ? ContentVariantMode::MainlandReviewed : ContentVariantMode::Standard;
        ContentVariantRuntime::Reset();
        Start({.scene = ""});
        WaitForScene(*this, TransitionManager::Instance()->menuIndex);
        const auto& burst = Find("Onlookers/Knight/Death").Get<ParticleSystem>();
        bool hasBurst = false;
        for (int i = 0; i < 240; ++i) {
            Step();
            // Gathered over all the steps, because a burst may be over by the last one.
            hasBurst |= burst.LiveCount() > 0;
        }
        EXPECT_EQ(StateOf("Knight"), MainMenuEnemyState::Dead);
        EXPECT_EQ(TryFind("Onlookers/Knight/BodyHolder"), nullptr);
        EXPECT_EQ(hasBurst, !isReviewed);
    }
    mode = ContentVariantMode::Standard;
    ContentVariantRuntime::Reset();
}

TEST_F(Title, AnotherLanguageDropsItsOwnLogo) {
    const FixedWallClock noon(AtHour(12));
    StartAtTitle(*this, {.width = 1024, .height = 768});
    ContentVariantLocalization::ApplyPlayerLanguage(Language::Shared().FindLocale("zh-Hans"));
    Step(2);
    // Just after the switch no letter of the new logo has landed; the count of five comes only
    // after the longer run.
    EXPECT_EQ(LandedLetters(), 0);
    Run(4);
    EXPECT_EQ(LandedLetters(), 5);
    SavePicture("title_day");

    ContentVariantLocalization::ApplyPlayerLanguage(Language::Shared().FindLocale("en"));
    Run(4);
    EXPECT_EQ(LandedLetters(), 10);
}

TEST(LetterZone, AWalkerGoesRoundItAndNeverEnters) {
    // The circles reach from -2 to 2 and from 1 to 5 along x, so they overlap and there is no way
    // between them. The walker starts slightly off the line to the goal.
    const LetterZones field{{{{0, 0}, 2}, {{3, 0}, 2}}, 2, {-5, 0.1f}};
    const Vector2 goal{8, 0};
    ASSERT_EQ(field.Blocking(field.position, goal), &field.zones[0]);
    const Vector2 detour = field.DetourPoint(field.position, goal, field.zones[0], 0.75f);
    Vector2 at = field.position;
    // The limit of 200 steps of 0.1 allows for 20 units, so a walker that gets stuck ends the loop
    // and fails the check after it.
    for (int step = 0; step < 200 && at != detour; ++step) {
        at = field.FindSafeStep(at, MoveTowards(at, detour, 0.1f)).value();
        ASSERT_EQ(field.Containing(at), nullptr);
    }
    EXPECT_EQ(at, detour);
}

TEST(LetterZone, FromInsideOnlyTheWayOutIsSafe) {
    const LetterZones field{{{{0, 0}, 2}, {{3, 0}, 2}}, 2};
    // From 1 to 1.1 away from the centre leads outwards, though both ends lie inside; the next
    // step, to 0.9, leads deeper.
    EXPECT_TRUE(field.IsStepSafe({-1, 0}, {-1.1f, 0}));
    EXPECT_FALSE(field.IsStepSafe({-1, 0}, {-0.9f, 0}));
    // Between the two, each pushes it into the other.
    EXPECT_NEAR(field.SafePosition({1.4f, 0}, 0.5f).x, -2.51f, 1e-4f);
    // The centre itself offers no outward direction, yet the result has to be clear of both
    // circles.
    EXPECT_EQ(field.Containing(field.SafePosition({0, 0}, 0)), nullptr);
}

}  // namespace
}  // namespace game
