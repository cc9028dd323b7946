#include "engine/input/input.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "field/physics2d/light_body.h"
#include "presentation/camera/camera_controller.h"
#include "presentation/camera/screen_aspect_adapter.h"
#include "presentation/effects/feedback_manager.h"
#include "run/loop/level_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "ui/hud/item_status_bar_view.h"

namespace game {
namespace {

class CameraRig : public PlayFixture {
protected:
    static CameraController& Rig() { return *CameraController::Instance(); }
    static Vector2 Eye() { return Rig().MainCamera->Transform().Position().XY(); }
    static bool IsShown(Vector2 place) {
        return std::abs(place.y - Eye().y) < Rig().MainCamera->halfHeight - 0.5f;
    }
    // What can be seen of it: its own picture, or those below it.
    static std::vector<const RectTransform*> SeenParts(const SceneObject& panel) {
        std::vector<const RectTransform*> parts;
        for (const Image* image : panel.GetAllBelow<Image>())
            if (image->IsActiveAndEnabled() && image->Color().a > 0 &&
                CanvasGroup::Above(image->Object()).alpha > 0)
                parts.push_back(image->Transform().TryRect());
        return parts;
    }
    Rect PixelsOf(const SceneObject& object) const {
        const Camera& camera = *Rig().MainCamera;
        Vector3 least, most;
        if (const RectTransform* rect = object.Transform().TryRect()) {
            least = rect->WorldCorners()[0];
            most = rect->WorldCorners()[2];
        } else {
            const Bounds bounds = object.Get<SpriteRenderer>().Bounds();
            least = bounds.Min();
            most = bounds.Max();
        }
        return Rect::FromMinMax(camera.WorldToScreen(least).XY(), camera.WorldToScreen(most).XY());
    }
    // As long as it lives, she walks that way.
    class Walk {
    public:
        Walk(GameDriver& game, Vector2 way, bool isByFinger) : game_(game), isByFinger_(isByFinger) {
            if (!isByFinger) {
                for (const char key : keys_ = {way.x > 0 ? 'd' : 'a', way.y > 0 ? 'w' : 's'})
                    game.HoldKey(key);
                return;
            }
            const Vector2 stick = Aim(game.Find("Joystick/Base")).Pixel(game.World());
            // The stick comes up with the first touch.
            game.Tap(Aim::OnScreen(stick));
            game.Run(0.1);
            Touch(TouchInput::Kind::Begin, stick);
            Touch(TouchInput::Kind::Move, stick + way * 60);
        }
        ~Walk() {
            if (isByFinger_) Touch(TouchInput::Kind::End, {});
            for (const char key : keys_) game_.ReleaseKey(key);
        }
        Walk(const Walk&) = delete;
        Walk& operator=(const Walk&) = delete;

    private:
        void Touch(TouchInput::Kind kind, Vector2 pixel) {
            Input::Shared().Push(TouchInput{1, kind, pixel});
            game_.Step();
        }
        GameDriver& game_;
        bool isByFinger_;
        std::string keys_;
    };
    void Resize(int width, int height) {
        World().Module<Screen>().Window().SetMode(WindowMode::Windowed, {width, height});
        Step(3);
    }
};

TEST_F(CameraRig, ShotsGrowOnNarrowScreensAndOddOnesGetBars) {
    StartAtFirstShop(*this);
    Run(2);
    const float wide = Rig().GetInitialOrthoSize(Rig().shopCamera.Get());
    const struct {
        int width, height;
        float size;
        Rect viewport;
    } screens[] = {{1280, 720, wide, {0, 0, 1, 1}},  {1080, 720, wide + 0.625f * (8.5f - wide), {0, 0, 1, 1}},
                   {1024, 768, 8.5f, {0, 0, 1, 1}},  {800, 800, 8.5f, {0, 0.125f, 1, 0.75f}},
                   {2520, 1080, wide, {0, 0, 1, 1}}, {2560, 720, wide, {0.171875f, 0, 0.65625f, 1}}};
    for (const auto& [width, height, size, viewport] : screens) {
        SCOPED_TRACE(width);
        Resize(width, height);
        const Camera& camera = *Rig().MainCamera;
        EXPECT_NEAR(camera.halfHeight, size, 0.01f);
        EXPECT_NEAR(Distance(camera.viewport.Min(), viewport.Min()), 0, 0.001f);
        EXPECT_NEAR(Distance(camera.viewport.Size(), viewport.Size()), 0, 0.001f);
    }
    SavePicture("camera_bars");
}

// The edge of the picture holds her, and a picture of another shape is there from its first moment on.
TEST_F(CameraRig, AnotherScreenLeavesThePrincessWhereSheFights) {
    StartOnOpenBoard(*this);
    StartEmptyFight(*this);
    for (const auto& [width, height] : {std::pair{2520, 1080}, {1280, 720}, {640, 360}, {768, 1024}}) {
        Resize(width, height);
        Run(2);
        for (const auto& [newWidth, newHeight] : {std::pair{1024, 768}, {768, 1024}, {1280, 720}}) {
            SCOPED_TRACE(Format("{0} to {1}", width, newWidth));
            Find<PlayerController>().TeleportTo({11, -2});
            Run(1);
            const float before = PlayerController::MainPlayer()->BodyPosition().x;
            Resize(newWidth, newHeight);
            EXPECT_FLOAT_EQ(PlayerController::MainPlayer()->BodyPosition().x, before);
            Resize(width, height);
        }
    }
}

TEST_F(CameraRig, AFightBlendsToThePrincessOrStaysOnTheDragon) {
    StartOnOpenBoard(*this);
    Run(2);
    const float shop = Rig().MainCamera->halfHeight;
    const float combat = Rig().GetInitialOrthoSize(Rig().combatCamera.Get());
    Rig().SwitchToCombatCamera();
    Run(0.2);
    EXPECT_TRUE(Rig().MainCamera->halfHeight < shop && Rig().MainCamera->halfHeight > combat);

    StartEmptyFight(*this);
    HoldKey('a');
    Run(1);
    ReleaseKey('a');
    Run(3);
    EXPECT_FLOAT_EQ(Rig().MainCamera->halfHeight, combat);
    EXPECT_LT(Eye().x, -1);

    PressKey(key::kEscape);
    Run(0.5);
    Click(Find("FixedPerspective/Switch"));
    PressKey(key::kEscape);
    Run(3);
    EXPECT_NEAR(Eye().x, 0, 0.05f);
}

// Whoever leaves the princess beside the dragon sees whom his guns fight, and she walks as freely as ever.
TEST_F(CameraRig, AFightBeyondTheEdgeOfThePictureIsShown) {
    StartOnOpenBoard(*this);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {6, 7});
    StartQuietFight(*this);
    Run(2);
    const PlayerController& princess = *PlayerController::MainPlayer();
    const Vector2 home = princess.BodyPosition();
    const auto walkDown = [&] {
        Find<PlayerController>().TeleportTo(home + Vector2{2, 0});
        Run(2);
        HoldKey('s');
        Run(1);
        ReleaseKey('s');
        const float way = home.y - princess.BodyPosition().y;
        Find<PlayerController>().TeleportTo(home);
        Run(3);
        return way;
    };
    const float usualWay = walkDown();
    const Vector2 rest = Eye();

    EnemyBase& archer = PutDummy(*this, wall.Transform().Position().XY() + Vector2{0, 3.5f});
    const Vector2 place = archer.Transform().Position().XY();
    EXPECT_FALSE(IsShown(place));
    Run(2.5);
    SavePicture("camera_fight_above");
    EXPECT_TRUE(IsShown(place) && IsShown(home) && IsShown(DragonUnit().GetPosition()));
    EXPECT_NEAR(walkDown(), usualWay, 0.3f);
    archer.Recycle();
    Run(5);
    EXPECT_NEAR(Distance(Eye(), rest), 0, 0.05f);
}

// The next shot takes over from wherever the picture is, also in the middle of a way.
TEST_F(CameraRig, AFightThatEndsLeavesThePictureToTheChestsWithoutAJump) {
    for (const bool isOnItsWay : {false, true}) {
        SCOPED_TRACE(isOnItsWay);
        StartOnOpenBoard(*this);
        const TowerBase& wall = PutTower(*this, "T_SapphireWall", {6, 7});
        // Farther off, the picture of a late fight rests on the board, and she may stand far from its middle.
        LevelManager::Instance()->SetRound(isOnItsWay ? 0 : 8);
        StartQuietFight(*this);
        Find<PlayerController>().TeleportTo({-7, 0});
        Run(3);
        const Vector2 rest = Eye();
        if (isOnItsWay) {
            PutDummy(*this, wall.Transform().Position().XY() + Vector2{0, 3.5f});
            Run(0.6);
            ASSERT_GT(Eye().y, rest.y + 0.3f);
        }
        LevelManager::Instance()->CombatWaveClear();
        for (int frame = 0; frame < 60; ++frame) {
            const Vector2 before = Eye();
            Step();
            EXPECT_LT(Distance(Eye(), before), 0.25f) << frame;
            EXPECT_GT(Eye().x, rest.x - 0.2f) << frame;
        }
    }
}

TEST_F(CameraRig, AVictoryLeavesThePictureOnTheBoard) {
    StartOnOpenBoard(*this);
    LevelManager::Instance()->SetRound(11);
    StartQuietFight(*this);
    Find<PlayerController>().TeleportTo({-7, -3});
    Run(3);
    const Vector2 rest = Eye();
    LevelManager::Instance()->CombatWaveClear();
    ASSERT_TRUE(RunUntil([] { return LevelManager::CurrentState() == LevelState::Settlement; }));
    Run(2);
    EXPECT_NEAR(Distance(Eye(), rest), 0, 0.05f);
}

TEST_F(CameraRig, OfAFightOnBothSidesTheBossIsShownAndInLaterRoundsAll) {
    for (const int round : {1, 12}) {
        SCOPED_TRACE(round);
        StartOnOpenBoard(*this);
        const Vector2 top = PutTower(*this, "T_SapphireWall", {6, 7}).Transform().Position().XY(),
                      low = PutTower(*this, "T_SapphireWall", {6, 0}).Transform().Position().XY();
        LevelManager::Instance()->SetRound(round - 1);
        StartQuietFight(*this);
        const EnemyBase& archer = PutDummy(*this, low - Vector2{0, 3});
        Run(3);
        EXPECT_TRUE(IsShown(archer.Transform().Position().XY()));
        const EnemyBase& boss = PutEnemy(*this, "B_ShieldHero", top + Vector2{0, 3});
        Run(3);
        SavePicture(Format("camera_both_sides_{0}", round));
        EXPECT_TRUE(IsShown(boss.Transform().Position().XY()));
        EXPECT_EQ(IsShown(archer.Transform().Position().XY()), round == 12);
    }
}

TEST_F(CameraRig, OneEnemyBehindTheBarDoesntSwingThePictureToTheSide) {
    StartOnOpenBoard(*this);
    for (const int row : {0, 7}) PutTower(*this, "T_SapphireWall", {6, row});
    LevelManager::Instance()->SetRound(7);
    StartQuietFight(*this);
    Run(3);
    const Vector2 rest = Eye();
    const float halfHeight = Rig().MainCamera->halfHeight;
    // He would be out of sight if the picture went up.
    PutDummy(*this, {-0.7f, rest.y - halfHeight + 1.1f});
    for (const float x : {1.6f, 2.4f}) {
        EnemyBase& comer = PutDummy(*this, {x, rest.y + 0.86f * halfHeight});
        Run(2);
        EXPECT_NEAR(Eye().x, rest.x, 1);
        comer.Recycle();
        Run(4);
    }
}

// The price of a calm picture: the upper one may stay behind the round's bar while the other is seen.
TEST_F(CameraRig, ASecondBossDoesntSwingThePictureToTheSide) {
    StartOnOpenBoard(*this);
    LevelManager::Instance()->SetRound(11);
    StartQuietFight(*this);
    const auto addBoss = [&](Vector2 place) {
        PutEnemy(*this, "B_ShieldHero", place).Rb()->SetBodyType(LightBodyType::Static);
        Run(4);
    };
    addBoss({2, 7});
    const Vector2 before = Eye();
    addBoss({6, -7.3f});
    EXPECT_NEAR(Eye().x, before.x, 1);
    EXPECT_TRUE(IsShown({6, -7.3f}));
    SavePicture("camera_two_bosses");
}

// She stands at the field's lowest end, where the picture can't show the fight and keep her clear of a bar.
TEST_F(CameraRig, RoomForABossesBarIsMadeAsGentlyAsItComes) {
    StartOnOpenBoard(*this);
    const Vector2 top = PutTower(*this, "T_SapphireWall", {6, 7}).Transform().Position().XY();
    LevelManager::Instance()->SetRound(5);
    StartQuietFight(*this);
    // Without a bar he is just in sight.
    PutDummy(*this, {4.5f, 2.8f});
    HoldKey('s');
    Run(4);
    ReleaseKey('s');
    Run(2);
    const auto expectGentleWay = [&](float least, float most) {
        const Vector2 start = Eye();
        float fastest = 0;
        for (int frame = 0; frame < 180; ++frame) {
            const Vector2 before = Eye();
            Step();
            fastest = std::max(fastest, Distance(Eye(), before));
        }
        EXPECT_GE(Distance(Eye(), start), least);
        EXPECT_LE(Distance(Eye(), start), most);
        // Two pixels of 720 lines.
        EXPECT_LT(fastest, 0.037f);
    };
    std::vector<EnemyBase*> bosses;
    const auto addBoss = [&](float x) {
        bosses.push_back(&PutEnemy(*this, "B_ShieldHero", top + Vector2{x, 3}));
        bosses.back()->Rb()->SetBodyType(LightBodyType::Static);
    };
    addBoss(-2);
    expectGentleWay(1, 2);
    // Their bars stand side by side.
    addBoss(2);
    expectGentleWay(0, 0.1f);
    HitEnemy(*bosses[0], 1'000'000'000);
    expectGentleWay(0, 0.1f);
    HitEnemy(*bosses[1], 1'000'000'000);
    expectGentleWay(0.5f, 2);
}

// The last rounds are seen from far above, but what one must read there is no smaller than in the shop.
TEST_F(CameraRig, BarsAndBadgesCanBeReadInTheFarPicture) {
    StartOnOpenBoard(*this);
    TowerBase& wall = PutTower(*this, "T_SapphireWall", {6, 7});
    LevelManager::Instance()->SetRound(11);
    Run(2);
    const SceneObject& bar = wall.Object().TryGetBelow<ItemStatusBarView>()->hpBackground->Object();
    const float inShop = PixelsOf(bar).height;
    StartQuietFight(*this);
    Run(2);
    Hurt(wall, 1);
    Run(0.2);
    EXPECT_GT(Rig().MainCamera->halfHeight, 8);
    EXPECT_NEAR(PixelsOf(bar).height, inShop, 0.1f);
    EXPECT_GT(inShop, 8);
}

// Whoever walks into a corner stays in sight, with as many skills as there is room for.
TEST_F(CameraRig, NoPartOfTheInterfaceHidesThePrincess) {
    const auto nameOfCover = [&]() -> std::string {
        Rect body = PixelsOf(*PlayerController::MainPlayer()->Object().FindPath("BodyHolder/Body"));
        // Her hem may touch something.
        body = {body.x + 0.15f * body.width, body.y + 0.15f * body.height, 0.7f * body.width,
                0.7f * body.height};
        for (const char* panel : {"Hud/Active", "Hud/SkillButton", "Hud/Passive", "Joystick/Base",
                                  "Round/Flags", "Hud/Buttons", "Canvas/Wallet", "BossBars/Bars"})
            if (const SceneObject* found = TryFind(panel))
                for (const RectTransform* part : SeenParts(*found))
                    if (PixelsOf(part->Owner().Object()).Overlaps(body)) return part->Owner().Object().Path();
        return "";
    };
    for (const int round : {1, 12})
        for (const bool isByFinger : {false, true}) {
            StartOnOpenBoard(*this);
            for (const char* skill : {"S_Radar", "S_Coal", "S_CoinBomb"}) GrantSkill(*this, skill);
            LevelManager::Instance()->SetRound(round - 1);
            StartQuietFight(*this);
            PutEnemy(*this, "B_ShieldHero", {0, 9}).Rb()->SetBodyType(LightBodyType::Static);
            for (const auto& [width, height] : {std::pair{1280, 720}, {1680, 720}, {1024, 768}}) {
                Resize(width, height);
                for (const float side : {1.0f, -1.0f}) {
                    SCOPED_TRACE(Format("round {0}, {1}, {2} wide, side {3}", round,
                                        isByFinger ? "finger" : "keys", width, side));
                    std::string hidden;
                    const Walk walk(*this, {side, -1}, isByFinger);
                    for (int part = 0; part < 80; ++part) {
                        Run(0.1);
                        if (hidden.empty()) hidden = nameOfCover();
                    }
                    EXPECT_EQ(hidden, "");
                    EXPECT_GT(PlayerController::MainPlayer()->BodyPosition().x * side, 11);
                }
                if (width == 1280)
                    SavePicture(Format("camera_corner_{0}_{1}", round, isByFinger ? "finger" : "keys"));
            }
        }
}

// The buttons of her skills lie in the corner, and she stands far from them.
TEST_F(CameraRig, BelowTheBoardThePrincessLeavesItsUpperRowInSight) {
    StartOnOpenBoard(*this);
    for (const char* skill : {"S_Radar", "S_Coal", "S_CoinBomb"}) GrantSkill(*this, skill);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {6, 7});
    LevelManager::Instance()->SetRound(11);
    StartQuietFight(*this);
    HoldKey('s');
    Run(5);
    ReleaseKey('s');
    SavePicture("camera_below_the_board");
    EXPECT_LT(PlayerController::MainPlayer()->BodyPosition().y, -6.8f);
    EXPECT_FALSE(PixelsOf(Find("Round/Flags")).Contains(PixelsOf(wall.sr->Object()).Center()));
}

// The bars lie over the picture's upper row.
TEST_F(CameraRig, AtTheFieldsEndsWhomThePrincessFightsAndTheDragonAreInSight) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    HoldKey('a');
    Run(1);
    ReleaseKey('a');
    const auto isInSight = [&](Vector2 feet, float height) {
        const auto pixelAt = [&](float y) { return Aim::InWorld({feet.x, y}).Pixel(World()).y; };
        const float bars = Find("Round/Flags").Transform().TryRect()->WorldCorners()[0].y;
        return pixelAt(feet.y) > 0 && pixelAt(feet.y + height) < pixelAt(bars);
    };
    for (const char way : {'s', 'w'}) {
        SCOPED_TRACE(way);
        HoldKey(way);
        Run(5);
        const Vector2 place = PlayerController::MainPlayer()->BodyPosition();
        EXPECT_GT(std::abs(place.y), 6.8f);
        const EnemyBase& enemy = PutDummy(*this, place + Vector2{0, way == 'w' ? 0.9f : -0.9f});
        EXPECT_TRUE(isInSight(enemy.Transform().Position().XY(), 0.8f));
        EXPECT_TRUE(isInSight(DragonUnit().GetPosition() - Vector2{0, 1}, 2));
        ReleaseKey(way);
        SavePicture(way == 'w' ? "camera_upper_end" : "camera_lower_end");
    }
}

TEST_F(CameraRig, AnotherShotCancelsTheEndOfTheLootShot) {
    StartAtFirstShop(*this);
    Rig().SwitchToLootFocusCamera({}, {});
    Run(0.6);
    EXPECT_TRUE(Rig().lootEndCamera->IsActiveAndEnabled());
    Rig().SwitchToLootFocusCamera({}, {});
    Run(0.2);
    Rig().SwitchToShopCamera();
    Run(0.6);
    EXPECT_TRUE(Rig().shopCamera->IsEnabled());
    EXPECT_FALSE(Rig().lootEndCamera->IsEnabled());
}

TEST_F(CameraRig, GreatMomentsShakeThePictureAndLeaveItWhereItWas) {
    StartAtFirstShop(*this);
    Run(2);
    const Vector2 rest = Eye();
    for (const auto moment :
         {&FeedbackManager::PlayCombinationFeedback, &FeedbackManager::PlayLastKillFeedback,
          &FeedbackManager::PlayChestOpenFeedback}) {
        (Find<FeedbackManager>().*moment)();
        float farthest = 0;
        for (int frame = 0; frame < 40; ++frame) {
            Step();
            farthest = std::max(farthest, Distance(Eye(), rest));
        }
        EXPECT_GT(farthest, 0.03f);
        EXPECT_LT(farthest, 0.4f);
        EXPECT_NEAR(Distance(Eye(), rest), 0, 0.001f);
    }
}

}  // namespace
}  // namespace game
