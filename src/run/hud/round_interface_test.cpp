/*
 * Plays the game through simulated clicks, taps, drags and keys and checks what the round's
 * interface shows: enemy flags and cards, spawn markers, round and kills. SetUp brings each
 * RoundInterface test to the first shop; helpers then carry the run through fights and back to the
 * shop. Run and Step let frames pass before positions, texts or pictures are compared. The last
 * test needs no world and checks the outline tracer on pictures of 4 by 4 pixels.
 */
#include "core/language/localization_kit.h"
#include "economy/shop_controller.h"
#include "economy/shop_sell_slot.h"
#include "economy/shop_slot.h"
#include "engine/base/parse.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/text/label.h"
#include "field/enemies/enemy_base.h"
#include "field/obstacles/obstacle_ids.h"
#include "run/hud/enemy_enhance_progress_system.h"
#include "run/hud/enemy_enhance_progress_tooltip.h"
#include "run/hud/enemy_enhance_selection.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/hud/level_ui.h"
#include "run/hud/sprite_alpha_progress_outline.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/waves/endless_level_manager.h"
#include "run/waves/spawn_manager.h"
#include "run/waves/wave_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_next_run.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_texts.h"
#include "tutorials/guide_system_toggle_resolver.h"

namespace game {
namespace {

class RoundInterface : public PlayFixture {
protected:
    void SetUp() override { StartAtFirstShop(*this); }

    Vector2 PixelOf(const Component& thing) const { return Aim(thing).Pixel(World()); }
    // Throws if no flag has the round, so a caller may use the reference without a check.
    EnemyEnhanceProgressFlag& FlagOf(std::int32_t round) const {
        for (const auto& flag : Find<EnemyEnhanceProgressSystem>().Flags())
            if (flag->Round() == round) return *flag;
        ThrowInvalidOperation("No flag stands for that round.");
    }
};

TEST_F(RoundInterface, TheCardFliesIntoItsFlagAndTheRowMovesUp) {
    // Taken before the row moves. At the end the flag of round 1 must stand within a pixel of this
    // place.
    const Vector2 first = PixelOf(FlagOf(0));
    StartFight(*this);
    WinFight(*this);
    PlayToState(*this, LevelState::EnemyEnhance);
    Run(2);
    SavePicture("enemy_card");
    const auto& card = Find<EnemyEnhanceSelection>();
    // Kept by reference, as the same flag has to carry the enemy's tag and own the tooltip in the
    // next shop.
    const EnemyEnhanceProgressFlag& flag = *Find<EnemyEnhanceProgressSystem>().GetNextWaveFlag();
    const Vector2 goal = PixelOf(flag);
    Click(Find("EnemyCard/Card/Main/Container/Body/Confirm"));
    float nearest = Distance(PixelOf(*card.container), goal);
    // The card must start far off; otherwise coming within 30 pixels later would prove no flight.
    EXPECT_GT(nearest, 200);
    // Samples the distance while the state lasts and keeps the smallest, since where the card is
    // after the state has ended says nothing of the flight.
    ASSERT_TRUE(RunUntil([&] {
        nearest = std::min(nearest, Distance(PixelOf(*card.container), goal));
        return LevelManager::CurrentState() != LevelState::EnemyEnhance;
    }));
    EXPECT_LT(nearest, 30);

    PlayToNextShop(*this);
    Run(1);
    EXPECT_LT(Distance(PixelOf(FlagOf(1)), first), 1);
    ASSERT_TRUE(flag.IsVisible() && flag.EnemyTag());
    MoveTo(flag);
    Run(0.5);
    EXPECT_EQ(Find<EnemyEnhanceProgressSystem>().Tooltip()->CurrentFlag(), &flag);
    SavePicture("flag_tooltip");
}

TEST_F(RoundInterface, AFlagSpeaksOfItsBossWhereOneComes) {
    for (const char* language : {"en", "zh-Hans"}) {
        StartAtFirstShop(*this, {.language = language});
        auto& row = Find<EnemyEnhanceProgressSystem>();
        int bosses = 0;
        for (std::int32_t round = 0; round < row.MaxRound(); ++round) {
            SCOPED_TRACE(round);
            // Puts the row at the round directly, so that no fights have to be played to reach it.
            row.RestoreRoundProgress(round, row.MaxRound());
            const EnemyEnhanceProgressFlag& flag = FlagOf(round);
            MoveTo(flag);
            Run(0.2);
            const bool hasBoss = EndlessLevelManager::Instance()->GetRoundData(round)->IsBossWave();
            bosses += hasBoss;
            const std::string withBoss = LocalizationKit::GetLocalizedText(
                "Tooltip", "WithBoss", {row.Tooltip()->GetRoundDescription(round)});
            // Compares two truths, so a boss text that is missing fails and so does one on a round
            // without a boss.
            EXPECT_EQ(row.Tooltip()->label->Text().starts_with(withBoss), hasBoss);
            EXPECT_EQ(DescribeTextFaults(row.Tooltip()->Object()), "");
            if (hasBoss) SavePicture(Format("flag_boss_{0}", language));
            // Takes the pointer off the flag, so the next round's tooltip comes from a fresh
            // hover.
            MoveTo(Aim::OnScreen({1, 1}));
        }
        // Guards against a run without bosses, where the checks above would pass without having
        // seen a boss text.
        EXPECT_GT(bosses, 1);
    }
}

TEST_F(RoundInterface, TheHandbookCoversWhatWasOnItsWay) {
    // Opens the handbook, takes a picture, switches the object off and takes another. If the two
    // agree, the object was covered. The object stays off afterwards, so a name can be checked
    // once.
    const auto expectCovered = [&](std::string_view what) {
        PressKey(key::kTab);
        Run(0.6);
        const Bitmap picture = Picture();
        Find(what).SetActive(false);
        const Bitmap without = Picture();
        // Within the window, through which hardly anything shines.
        for (int y = 100; y < 620; y += 4)
            for (int x = 60; x < 1180; x += 4) ASSERT_NEAR(picture.At(x, y).r, without.At(x, y).r, 8) << what;
        PressKey(key::kTab);
        Run(0.6);
    };
    const Vector2 spot = FreeSpot();
    BuyOnto(*this, "T_Pistol", spot);
    BeginDrag(Aim::InWorld(spot));
    // The unit stays in the hand over the sell slot while the pictures are taken; Drop comes after
    // the check.
    DragTo(*ShopController::Instance()->SellSlot());
    expectCovered("SellSlot/Reward");
    Drop();

    StartFight(*this);
    WinFight(*this);
    PlayToState(*this, LevelState::EnemyEnhance);
    Run(2);
    Click(Find("EnemyCard/Card/Main/Container/Body/Confirm"));
    Run(0.4);
    expectCovered("EnemyEnhanceHideTail");
}

TEST_F(RoundInterface, TheKillsOfTheRunAreCountedBesideItsRound) {
    // A reference to the label's own string, so later reads see the current text without another
    // search.
    const std::string& shown = Find("Kills/Number").Get<Label>().Text();
    EXPECT_EQ(shown, "0");
    StartFight(*this);
    ASSERT_TRUE(RunUntil([] { return EnemiesOnField().size() >= 2; }, 30));
    // Whoever isn't of the wave is no kill.
    PutEnemy(*this, "Knight", {9, 3}).Dead();
    for (EnemyBase* enemy : EnemiesOnField()) HitEnemy(*enemy, 1'000'000);
    Step();
    EXPECT_GE(Find<WaveManager>().KilledCount(), 2);
    // The two counts can be compared because this is the run's first fight; later the label also
    // holds the kills of earlier waves.
    EXPECT_EQ(shown, ToText(Find<WaveManager>().KilledCount()));

    WinFight(*this);
    PlayToNextShop(*this);
    // A copy this time: the number has to outlive the label it was read from.
    const std::string ofTheRun = shown;
    // Or the next shop would be a guided one.
    GuideSystemToggleResolver::MarkTutorialCompletedAndSave();
    SaveAndContinueInShop(*this);
    // Searches for the label anew at each call, as continuing or restarting the run replaces the
    // scene that held the old one.
    const auto now = [&] { return Find("Kills/Number").Get<Label>().Text(); };
    EXPECT_EQ(now(), ofTheRun);
    StartFight(*this);
    ASSERT_TRUE(RunUntil([] { return !EnemiesOnField().empty(); }, 30));
    HitEnemy(*EnemiesOnField().front(), 1'000'000);
    Step();
    // This kill comes after the save. The restart below must drop it and show the saved number
    // again.
    EXPECT_GT(ParseInt32(now()), ParseInt32(ofTheRun));

    PressKey(key::kEscape);
    Run(0.6);
    const Ref<LevelManager> left = LevelManager::Instance();
    Click(Find("Content/Buttons/Restart"));
    // The handle turns empty once the old level's manager is gone. Waiting for that keeps the
    // following checks from reading the level that is being left.
    ASSERT_TRUE(RunUntil([&] { return !left && !TransitionManager::Instance()->IsTransition(); }));
    WaitForOpenShop(*this);
    EXPECT_EQ(now(), ofTheRun);
}

TEST_F(RoundInterface, RoundAndKillsStayApartHoweverFarTheRunGoes) {
    // Measures the drawn letters, not the label's box. Their bounds count from the box's lower
    // corner, so that corner is added before the change to world space.
    const auto letters = [](Label& label) {
        const Vector2 corner = label.Rect().LocalRect().Min();
        const Rect drawn = label.Layout().DrawnBounds();
        return Rect::FromMinMax(label.Transform().PointToWorld(corner + drawn.Min()).XY(),
                                label.Transform().PointToWorld(corner + drawn.Max()).XY());
    };
    for (const auto& [round, kills] : {std::pair{"12/12", "423"}, {"13/∞", "999"}, {"27/∞", "1452"}}) {
        Find<LevelUI>().SetWaveText(round);
        Find<LevelUI>().SetKilledCount(kills);
        Step();
        const Rect left = letters(Find("Flags/Number").Get<Label>()),
                   right = letters(Find("Kills/Number").Get<Label>());
        // The gap must exceed a third of the kills' letter height: letters 30 high need more than
        // 10 between the texts.
        EXPECT_GT(right.x - left.XMax(), right.height / 3) << round;
    }
}

TEST_F(RoundInterface, EnemiesComeFromWhereTheMarkersStood) {
    // Gives the markers as unit vectors from the world's origin, so they can be compared with
    // enemies by direction alone.
    const auto findMarkers = [&] {
        std::vector<Vector2> markers;
        for (const auto& tip : Find<EnemySpawnPointTipManager>().ActiveTips())
            markers.push_back(tip->TargetWorldPosition().XY().Normalized());
        return markers;
    };
    for (int round = 0; round < 3; ++round) {
        SCOPED_TRACE(round);
        Run(1);
        // It draws most enemies of a day to its side.
        if (round == 1) {
            const Vector2 away = findMarkers().front() * -1.0f;
            // Picks the corner of the board opposite the first marker. A marker towards (0.6, 0.8)
            // gives away = (-0.6, -0.8) and so the cell (0, 0).
            PutObstacle(*this, ObstacleIds::kUtopia, {away.x < 0 ? 0 : 11, away.y < 0 ? 0 : 7});
            Run(1);
        }
        // Collected before the fight starts, as the markers are gone once it has begun.
        const std::vector<Vector2> markers = findMarkers();
        ASSERT_FALSE(markers.empty());
        int count = 0;
        // Between unit vectors a dot product above 0.8 means less than about 37 degrees apart. The
        // subscription is declared after the markers and the count it refers to, so it is
        // destroyed before them at the end of the round's pass.
        const Subscription watching = Find<SpawnManager>().OnEnemySpawned.Subscribe([&](EnemyBase* enemy) {
            const Vector2 from = enemy->Transform().Position().XY().Normalized();
            EXPECT_TRUE(
                std::ranges::any_of(markers, [&](Vector2 marker) { return Dot(marker, from) > 0.8f; }));
            ++count;
        });
        StartFight(*this);
        EXPECT_TRUE(Find<EnemySpawnPointTipManager>().ActiveTips().empty());
        // Waits for four enemies, so the check inside the subscription has run several times.
        ASSERT_TRUE(RunUntil([&] { return count >= 4; }, 20));
        WinFight(*this);
        PlayToNextShop(*this);
    }
}

TEST_F(RoundInterface, ATapKeepsAMarkersHintUntilTheNextTouch) {
    Run(1);
    const EnemySpawnPointTipUI& marker = *Find<EnemySpawnPointTipManager>().ActiveTips().front();
    const auto isHintShownAfterTap = [&](const Aim& aim) {
        Tap(aim);
        Run(0.5);
        return marker.tipLabel->IsActive();
    };
    // The same marker's hint goes on, off and on again; the last tap, away from the marker, has to
    // close it.
    EXPECT_TRUE(isHintShownAfterTap(marker));
    EXPECT_FALSE(isHintShownAfterTap(marker));
    EXPECT_TRUE(isHintShownAfterTap(marker));
    EXPECT_FALSE(isHintShownAfterTap(Aim::OnScreen({640, 700})));
}

TEST_F(RoundInterface, NoOtherMarkerLiesOnAMarkersHint) {
    Run(1);
    const Vector2 away = Find<EnemySpawnPointTipManager>().ActiveTips().front()->TargetWorldPosition().XY();
    // Again the corner opposite the marker, but this vector isn't negated, so the signs are turned
    // round: (5, 3) gives the cell (0, 0).
    PutObstacle(*this, ObstacleIds::kUtopia, {away.x > 0 ? 0 : 11, away.y > 0 ? 0 : 7});
    Run(1);
    // Fetched again after the obstacle was placed, since its shrine adds a second direction.
    const std::vector<Ref<EnemySpawnPointTipUI>> markers = Find<EnemySpawnPointTipManager>().ActiveTips();
    ASSERT_EQ(markers.size(), 2u);
    for (const auto& marker : markers) {
        MoveTo(*marker);
        Run(0.5);
        ASSERT_TRUE(marker->tipLabel->IsActive());
        // The hovered marker must have the highest sibling index. Equality is allowed because the
        // loop also compares the marker with itself.
        for (const auto& other : markers)
            EXPECT_LE(other->Object().SiblingIndex(), marker->Object().SiblingIndex());
    }
}

TEST_F(RoundInterface, MarkersStayClearOfTheDiscountStickersAndTheFlags) {
    // Gives the upright box in screen pixels round the element's four projected corners, which
    // also encloses a turned element. The extreme starting values give way to the first corner.
    const auto pixelsOf = [](const SceneObject& element) {
        Camera* camera = CameraOf(element.Transform());
        Vector2 least{1e6f, 1e6f}, most{-1e6f, -1e6f};
        for (const Vector3 corner : element.Transform().TryRect()->WorldCorners()) {
            const Vector2 pixel = WorldToScreen(camera, corner);
            least = {std::min(least.x, pixel.x), std::min(least.y, pixel.y)};
            most = {std::max(most.x, pixel.x), std::max(most.y, pixel.y)};
        }
        return Rect::FromMinMax(least, most);
    };
    WaitForShop(*this);
    // With each offer discounted, the stickers that a marker could run into are out.
    Find<ShopController>().SetForceAllDiscounts(true);
    Run(1);
    std::vector<Rect> taken;
    for (const auto& slot : Find<ShopController>().Slots())
        taken.push_back(pixelsOf(*slot->Object().FindChild("DiscountTip")));
    for (const auto& flag : Find<EnemyEnhanceProgressSystem>().Flags())
        taken.push_back(pixelsOf(flag->Object()));

    EnemySpawnPointTipUI& marker = *Find<EnemySpawnPointTipManager>().ActiveTips().front();
    // Turns one marker through 36 directions, 10 degrees apart. The steps after Initialize let
    // OnLateUpdate pin it to its new place before it is measured.
    for (int degrees = 0; degrees < 360; degrees += 10) {
        marker.Initialize(static_cast<float>(degrees), {});
        Step(2);
        if (degrees == 270) SavePicture("marker_above_discounts");
        for (const SceneObject* part : {&marker.body->Object(), marker.arrowAnchor->FindChild("Picture")})
            for (const Rect& other : taken) EXPECT_FALSE(pixelsOf(*part).Overlaps(other)) << degrees;
    }
}

TEST(ProgressOutline, RunsClockwiseFromTheTopCentreRoundTheBodyAndItsBorder) {
    // '#' is the body, 'o' a dark border, '*' a speck that doesn't touch them.
    const auto trace = [](std::vector<std::string_view> rows) {
        std::vector<Color32> pixels;
        // The rows are written from the top but stored from the bottom, so the first pixel is the
        // lower left one and y grows upwards.
        for (auto row = rows.rbegin(); row != rows.rend(); ++row)
            for (const char pixel : *row)
                pixels.push_back(pixel == '.'   ? Color32{0, 0, 0, 0}
                                 : pixel == 'o' ? Color32{5, 5, 5, 255}
                                                : Color32{200, 60, 40, 255});
        return SpriteAlphaProgressOutline::TraceNormalizedPath(pixels, 4, 4);
    };
    using Path = std::vector<Vector2>;
    // Body and border fill columns 1 to 3 and the two middle rows: x from 0.25 to 1, y from 0.25
    // to 0.75. The speck at the upper left is left out, and the path ends on the point it began
    // with.
    EXPECT_EQ(trace({"*...", ".##o", ".##o", "...."}),
              (Path{{0.5f, 0.75f}, {1, 0.75f}, {1, 0.25f}, {0.25f, 0.25f}, {0.25f, 0.75f}, {0.5f, 0.75f}}));
    // Dark pixels without a body give no shape to follow, so the path runs round the whole
    // picture.
    EXPECT_EQ(trace({"....", ".oo.", ".oo.", "...."}),
              (Path{{0.5f, 1}, {1, 1}, {1, 0}, {0, 0}, {0, 1}, {0.5f, 1}}));
}

}  // namespace
}  // namespace game
