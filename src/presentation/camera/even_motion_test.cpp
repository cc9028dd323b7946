#include "catalog/black_board/game_black_board.h"
#include "engine/bodies/draw_rank.h"
#include "engine/storage/preferences.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit_manager.h"
#include "field/physics2d/light_body.h"
#include "player/weapon_base.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/time_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "testing/family_trial.h"
#include "testing/onlooker.h"
#include "testing/play_camp.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"
#include "testing/play_shop.h"
#include "testing/play_units.h"

namespace game {
namespace {

// Bodies move fifty times a second, and are seen at any other rate. Pixels are those of a screen with 720
// lines.
class EvenMotion : public PlayFixture {
protected:
    struct Look {
        int framesPerSecond;
        float gameSpeed;
        bool isCameraStill;
    };

    void StartLook(const Look& look) {
        StartOnOpenBoard(*this);
        StartQuietFight(*this, "Gun");
        Preferences::Shared().SetInt("FixedPerspective", look.isCameraStill);
        CameraController::Instance()->ApplyFixedPerspectiveSetting();
        TimeManager::Instance()->SetTimeScaleTo(look.gameSpeed);
        rate_ = look.framesPerSecond;
    }
    void Pass(double seconds) {
        for (auto left = std::lround(seconds * rate_); left > 0; --left) World().Step(1.0 / rate_);
    }
    // By how much the way on the screen differs at most from one frame to the next. Blades have afterimages
    // of the same picture.
    float WorstJerk(const SpriteRenderer& watched, double seconds) {
        const Onlooker eye(World(), watched.Sprite());
        Pass(seconds);
        const std::vector<Vector2>& seen = eye.places;
        const auto frames = static_cast<std::size_t>(std::lround(seconds * rate_)),
                   copies = seen.size() / frames;
        EXPECT_TRUE(copies > 0 && seen.size() == copies * frames) << "not seen alike in each frame";
        float worst = 0;
        for (std::size_t i = 2 * copies; i < seen.size(); ++i)
            worst = std::max(worst, std::abs(seen[i].x - 2 * seen[i - copies].x + seen[i - 2 * copies].x));
        return worst;
    }

private:
    int rate_ = 60;
};

constexpr float kUnseen = 0.3f;

TEST_F(EvenMotion, WhoWalksEvenlyIsSeenToDoSoAtEveryFrameRateAndSpeed) {
    for (const int rate : {60, 144})
        for (const float speed : {1.0f, 1.5f})
            for (const bool isStill : {true, false}) {
                SCOPED_TRACE(Format("{0} frames a second, x{1:F1}, {2}", rate, speed,
                                    isStill ? "the camera stands still" : "the camera follows"));
                StartLook({rate, speed, isStill});
                PlayerController& princess = *PlayerController::MainPlayer();
                princess.TeleportTo({-5, 4.6f});
                Pass(2 / speed);
                HoldKey('d');
                Pass(0.8 / speed);
                const auto* picture = princess.Object().FindPath("BodyHolder/Body")->TryGet<SpriteRenderer>();
                EXPECT_LT(WorstJerk(*picture, 0.25), kUnseen) << "the princess";
                EXPECT_LT(WorstJerk(*PrincessWeapon().Object().TryGetBelow<SpriteRenderer>(), 0.25), kUnseen)
                    << "her weapon";
                ReleaseKey('d');

                princess.TeleportTo({4, 4.6f});
                Pass(3);
                const EnemyBase& wolf = PutEnemy(*this, "Wolf", {8, 0});
                Pass(0.5);
                EXPECT_LT(WorstJerk(*wolf.BodyRoot()->Object().TryGetBelow<SpriteRenderer>(), 0.5), kUnseen)
                    << "a wolf";
            }
}

TEST_F(EvenMotion, EachOfHerWeaponsStaysWithThePrincess) {
    StartLook({60, 1, false});
    const auto trial = [&](const std::string& id) -> std::string {
        GivePrincess(*this, id);
        PlayerController::MainPlayer()->TeleportTo({-5, 4.6f});
        Pass(1);
        HoldKey('d');
        Pass(0.8);
        const float jerk = WorstJerk(*PrincessWeapon().Object().TryGetBelow<SpriteRenderer>(), 0.25);
        ReleaseKey('d');
        return jerk < kUnseen ? "" : Format("trembles by {0:F1} pixels", jerk);
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Weapons), trial), "");
}

TEST_F(EvenMotion, TheMarkOnASurvivorsTargetGlidesWithIt) {
    StartInCamp(*this);
    GameBlackBoard::Instance()->SetGameMode(EGameMode::Survivor);
    ChangeScene(*this, TransitionManager::Instance()->gameplayIndex);
    WaitForShop(*this);
    StartEmptyFight(*this);
    GridUnit* gun = GridUnitManager::Instance()->SpawnUnit(nullptr, "T_Pistol", {}, false);
    SurvivorWeaponSlot::Current()->Attach(&gun->Get<TowerBase>());
    PlayerController::MainPlayer()->TeleportTo({-5, 5.6f});
    const EnemyBase& wolf = PutEnemy(*this, "Wolf", {7, 0});
    Run(0.3);
    Click(wolf);
    Run(0.3);
    EXPECT_LT(WorstJerk(Find("AimAni(Clone)/Arrow").Get<SpriteRenderer>(), 0.5), kUnseen);
}

TEST_F(EvenMotion, ATeleportIsSeenAtOnce) {
    StartLook({144, 1, true});
    const EnemyBase& wolf = PutEnemy(*this, "Wolf", {8, 0});
    Pass(0.5);
    const Onlooker eye(World(), wolf.BodyRoot()->Object().TryGetBelow<SpriteRenderer>()->Sprite());
    Pass(0.01);
    const float from = wolf.Transform().Position().x;
    wolf.Rb()->SetPosition({-8, 0});
    Pass(0.01);
    ASSERT_EQ(eye.places.size(), 2u);
    const float pixelsPerTile = 720 / 2 / CameraController::Instance()->MainCamera->halfHeight;
    EXPECT_NEAR(eye.places[0].x - eye.places[1].x, (from + 8) * pixelsPerTile, 5);
}

TEST_F(EvenMotion, EachEnemyStandsBehindThePrincessOrBeforeHerByItsFeet) {
    StartLook({60, 1, true});
    const SceneObject& princess = PlayerController::MainPlayer()->Object();
    const float ground = princess.FindPath("BodyHolder/Shadow")->Transform().Position().y;
    const auto trial = [&](const std::string& id) -> std::string {
        const EnemyBase& enemy = PutEnemy(*this, id, princess.Transform().Position().XY());
        const engine::Transform& feet = enemy.Object().FindPath("Shadow")->Transform();
        std::string fault;
        for (const float side : {0.4f, -0.4f}) {
            enemy.Transform().Translate({0, ground + side - feet.Position().y, 0});
            const int order = DrawRank::Of(enemy.Object()).Compare(DrawRank::Of(princess));
            if ((order > 0) != (side < 0)) fault += side < 0 ? "covered in front; " : "covers from behind; ";
        }
        return fault;
    };
    EXPECT_EQ(FaultsAmong(MembersOf(Family::Enemies), trial), "");
}

}  // namespace
}  // namespace game
