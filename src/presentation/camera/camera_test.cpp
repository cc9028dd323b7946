#include "engine/storage/preferences.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "presentation/camera/camera_controller.h"
#include "presentation/camera/screen_aspect_adapter.h"
#include "presentation/effects/feedback_manager.h"
#include "run/loop/level_manager.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_units.h"

namespace game {
namespace {

class CameraRig : public PlayFixture {
protected:
    static CameraController& Rig() { return *CameraController::Instance(); }
    static Vector2 Eye() { return Rig().MainCamera->Transform().Position().XY(); }
    static bool IsShown(Vector2 place) {
        return std::abs(place.y - Eye().y) < Rig().MainCamera->halfHeight - 0.5f;
    }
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

TEST_F(CameraRig, OfAFightOnBothSidesTheBossIsShownAndInLaterRoundsAll) {
    for (const int round : {1, 8}) {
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
        EXPECT_EQ(IsShown(archer.Transform().Position().XY()), round == 8);
    }
}

TEST_F(CameraRig, TheSkillButtonsNeverHideThePrincess) {
    for (const int round : {1, 8}) {
        SCOPED_TRACE(round);
        StartOnOpenBoard(*this);
        LevelManager::Instance()->SetRound(round - 1);
        StartQuietFight(*this);
        HoldKey('s');
        Run(3);
        HoldKey('d');
        Run(5);
        const Vector2 place = PlayerController::MainPlayer()->BodyPosition();
        const Vector2 buttons = Find("Hud/Active").Transform().TryRect()->WorldCorners()[1].XY();
        EXPECT_GT(place.x, 11);
        EXPECT_TRUE(place.x + 0.4f < buttons.x || place.y > buttons.y) << place.x << " " << buttons.x;
        SavePicture(Format("camera_corner_{0}", round));
        ReleaseKey('s');
        ReleaseKey('d');
    }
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
