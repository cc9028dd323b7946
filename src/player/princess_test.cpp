/*
 * Plays the running game and checks what the princess does in it: how she walks, is pushed out of
 * units, aims, dashes, and what her weapons, weapon skills and phantoms achieve. A typical test
 * opens a board, places units, starts a fight, puts her somewhere by teleport and then lets time
 * pass with Step, which counts frames, or Run, which counts seconds. Input goes in as keys,
 * clicks, drags or touches, and results are read back from the game's singletons and scene
 * objects. The order matters, because a fight, a granted skill or a weapon has to be in place
 * before the time in which it should act. Tests with a weapon's name as their parameter run once
 * for every weapon listed, and the last test needs no running game.
 */
#include "core/logging/game_log.h"
#include "economy/combinable_unit.h"
#include "economy/combination_manager.h"
#include "economy/shop_controller.h"
#include "economy/storage_box_controller.h"
#include "engine/animation/animator.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/input/input.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/time/frame_clock.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "field/bullets/bullet_runtime.h"
#include "field/bullets/bullet_runtime_spawn_utility.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/maps/gameplay_map_theme_controller.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_spawner.h"
#include "mechanics/weight/weight_manager.h"
#include "player/gameplay_player_spawn_utility.h"
#include "player/melee_weapon.h"
#include "player/orb_weapon.h"
#include "player/projector_phantom_controller.h"
#include "player/tower_weapon.h"
#include "player/weapon_base.h"
#include "player/weapon_manager.h"
#include "player/weapon_skill_data_catalog.h"
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "save/save_manager.h"
#include "skills/focus_lens_temporary_controller.h"
#include "skills/skill_event_manager.h"
#include "skills/skill_manager.h"
#include "testing/family_trial.h"
#include "testing/play_enemies.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_profile.h"
#include "testing/play_run.h"
#include "testing/play_skills.h"
#include "testing/play_units.h"
#include "testing/skill_stage.h"
#include "ui/widgets/joystick/virtual_joystick.h"

namespace game {
namespace {

// Her() asks for the main player anew on each call, so it still finds her after a test has gone
// back to the title and continued a run. A reference kept across such a change would not.
class Princess : public PlayFixture {
protected:
    static PlayerController& Her() { return *Ref(PlayerController::MainPlayer()); }
    // Compares with the enemy's own maximum, so it holds for whatever health a test has given. A
    // test in which a blow may kill at once also has to ask for IsDead.
    static bool IsHurt(const EnemyBase& enemy) { return enemy.Health() < enemy.MaximumHealth(); }
    // They fly upward.
    static void ShootArrows(const EnemyBase& archer, Vector2 from, int count) {
        // The options below hold only the address of this record, so it has to live until the last
        // Spawn has returned.
        BulletInfo info;
        info.damage = 5;
        info.standPoint = UnitStandPoint::Monster;
        BulletRuntimeSpawnOptions shot;
        shot.BulletObjectTemplate = Load<SceneObject>("Prefabs/Bullet/Enemy_Arrow").Get();
        shot.BulletInfo = &info;
        shot.SourceObject = &archer.Object();
        shot.SpawnPosition = from;
        shot.Direction = Vector2{0, 1};
        // The arrows begin at one and the same place. A failed ASSERT leaves only this helper,
        // which has to return void for it, and the calling test goes on.
        for (int i = 0; i < count; ++i) ASSERT_TRUE(BulletRuntimeSpawnUtility::Spawn(shot));
    }
};

// A start without a chosen weapon gives her the gun, and the token that goes with it comes as a
// skill.
TEST_F(Princess, BeginsWithTheGunAndItsTokenAndWalksUntilAUnitStopsHer) {
    StartOnOpenBoard(*this);
    EXPECT_EQ(PrincessWeapon().weaponName, "Gun");
    EXPECT_TRUE(SkillManager::Instance()->HasSkillById("S_BulletToken"));
    StartQuietFight(*this);
    Her().TeleportTo({-4, 0.5f});
    HoldKey('d');
    // From -4 to beyond -3.2 in 0.3 seconds is a walk of more than 2.6 units a second.
    Run(0.3);
    EXPECT_GT(Her().BodyPosition().x, -3.2f);
    // At that pace the rest of the way, less than 2 units, takes well under a second. For the
    // remaining time she presses against the unit and must neither enter it nor be thrown back.
    // She comes to rest with her middle a quarter of a unit from its edge.
    Run(1.5);
    // The dragon's left edge is at -1.
    EXPECT_NEAR(Her().BodyPosition().x, -1.25f, 0.1f);
}

// The floor unit lies in column 1, between her start in column 0 and the pistol in column 3.
// Reaching column 2 therefore proves that she has walked across it.
TEST_F(Princess, LeansOnAGunAsLongAsSheLikesWhileSheStandsOnWhatSheCanWalkAcross) {
    for (const char* floor : {"T_RustySpikes", "P_MoneyTree"}) {
        StartOnOpenBoard(*this);
        PutUnit(*this, floor, {1, 2});
        PutUnit(*this, "T_Pistol", {3, 2});
        StartQuietFight(*this);
        Her().TeleportTo(Board().GridPosToWorldPos({0, 2}));
        HoldKey('d');
        Run(1);
        // Taken while the key is still down. The three seconds that follow must not shift her, so
        // a slow slide along the gun or a push back over the floor unit would show.
        const Vector2 place = Her().BodyPosition();
        EXPECT_NEAR(place.x, Board().GridPosToWorldPos({2, 2}).x + 0.25f, 0.1f) << floor;
        Run(3);
        EXPECT_LT(Distance(Her().BodyPosition(), place), 0.1f) << floor;
        // The second floor begins with no key down.
        ReleaseKey('d');
    }
}

TEST_F(Princess, LeansOnAGunWithoutTremblingWhileLavaOrShotsAreAbout) {
    StartOnOpenBoard(*this);
    PutUnit(*this, "T_Pistol", {2, 2});
    GrantSkill(*this, "S_LavaBoot");
    StartQuietFight(*this);
    // Walking to and fro with the boots on fills the ground around her before the measurement.
    for (const char way : {'a', 'd', 'a', 'd'}) {
        HoldKey(way);
        Run(1);
        ReleaseKey(way);
    }
    // Without active bullets the rest would pass for the wrong reason, so their presence is
    // required first.
    ASSERT_FALSE(BulletWorldDriver::Current()->ActiveBullets().empty());
    Her().TeleportTo(Board().GridPosToWorldPos({1, 2}));
    HoldKey('d');
    Run(0.5);
    // The place is fixed once and not renewed in the loop. Small steps in one direction therefore
    // add up and fail just as a shake to and fro does.
    const Vector2 place = Her().BodyPosition();
    for (int frame = 0; frame < 60; ++frame) {
        Step();
        ASSERT_LT(Distance(Her().BodyPosition(), place), 0.02f);
    }
}

// The same expectations are checked twice, first in the new run and then after that run has been
// saved and continued from the title.
TEST_F(Princess, TheChosenWeaponIsInHerHandWithItsTokenAndSkillAlsoAfterContinuing) {
    const RunChoice choice{.weapon = "Orb"};
    StartAtTitle(*this);
    UnlockForChoice(choice, true);
    // The level of the weapon skill is set in the progress and that one field is saved before the
    // new game is prepared, so that the run starts with it.
    SaveManager::Instance()->MainProgress().Inputs.SetMetaProgressLevels({{"WS_Projector", 1}});
    ASSERT_TRUE(SaveManager::Instance()->SaveMainProgress({MainProgressField::MetaProgressLevels}));
    ASSERT_TRUE(SaveManager::Instance()->TryPrepareNewGame());
    ChangeScene(*this, TransitionManager::Instance()->campIndex);
    SetOut(*this, choice);
    for (const bool isContinued : {false, true}) {
        if (isContinued) {
            // The run has to be written before the title is loaded, since continuing reads it back
            // from there.
            SaveAndDescribeRun();
            StartAtTitle(*this);
            ContinueFromTitle(*this);
        }
        Run(1);
        // Exactly one weapon may hang below her. A gun left over beside the orb, or a second orb
        // after continuing, would make it two.
        EXPECT_EQ(Her().Object().GetAllBelow<WeaponBase>().size(), 1u);
        EXPECT_EQ(PrincessWeapon().weaponName, "Orb");
        EXPECT_TRUE(SkillManager::Instance()->HasSkillById("S_GuardToken"));
        EXPECT_FALSE(SkillManager::Instance()->HasSkillById("S_BulletToken"));
        EXPECT_EQ(WeaponManager::Instance()->ActiveWeaponSkillId(), "WS_Projector");
    }
}

// The three sizes differ in shape: 16 to 9, 4 to 3 and 20 to 9. How much of the board fits beside
// the box depends on that ratio.
TEST_F(Princess, StaysInSightBesideTheStorageBox) {
    for (const auto& [width, height] : {std::pair{1280, 720}, {1024, 768}, {1600, 720}}) {
        SCOPED_TRACE(width);
        StartOnOpenBoard(*this, {.width = width, .height = height});
        // The board's last column leaves her no other place.
        for (int row = 0; row < 8; ++row) PutUnit(*this, "P_Scope", {11, row});
        Her().TeleportTo({7, 0});
        Run(2);
        HoldKey('d');
        Run(1);
        ReleaseKey('d');
        SavePicture(Format("princess_beside_storage_{0}", width));
        const Transform& tray = Find("StorageBox/StoragePanel/Tray").Transform();
        // Corner 0 serves as the left edge of the tray. It goes through the tray's own camera and
        // she through hers, so the two can only be compared as pixels on the screen.
        const Vector3 corner = tray.TryRect()->WorldCorners()[0];
        EXPECT_LT(Aim(Her()).Pixel(World()).x, WorldToScreen(CameraOf(tray), corner).x);
    }
}

TEST_F(Princess, ALaserReachesWhoStandsOutsideTheView) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Laser");
    Her().TeleportTo({4, 6});
    Run(1);
    // The upper edge of the view is the camera's middle plus half its height.
    const float top = CameraController::GameplayCamera()->Transform().Position().y +
                      CameraController::GameplayCamera()->halfHeight;
    EnemyBase& archer = PutEnemy(*this, "Archer", {4, top + 2});
    ASSERT_TRUE(RunUntil([&] { return IsHurt(archer); }));
    // The archer is put two units above the edge. This makes sure that it was still out of view
    // when it was hit, and had not come down into it first.
    EXPECT_GT(archer.Transform().Position().y, top);
}

// A jump shows as one frame in which a shot covers far more ground than in the others, so the step
// of each shot is measured from frame to frame.
TEST_F(Princess, ALaserThatTurnsOutsideTheViewFliesBackWithoutAJump) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Laser");
    Her().TeleportTo({4, 6});
    Run(1);
    const float top = CameraController::GameplayCamera()->Transform().Position().y +
                      CameraController::GameplayCamera()->halfHeight;
    PutDummy(*this, {4, top + 0.8f});
    // Remembers where each shot was in the frame before.
    std::map<std::int64_t, Vector2> places;
    // These start beyond any real step on the wrong side, so the first measured step replaces
    // both.
    float longest = 0, shortest = 100;
    bool hasTurned = false;
    for (int frame = 0; frame < 240; ++frame) {
        Step();
        for (const BulletRuntime* shot : BulletWorldDriver::Current()->ActiveBullets()) {
            // The version goes into the upper 32 bits and the instance into the lower ones.
            // Version 2 of instance 5 becomes 2 * 4294967296 + 5, which differs from version 1 of
            // the same instance. A reused bullet is thus not taken for the shot that had its
            // instance before.
            const std::int64_t id = std::int64_t{shot->Identity.Version} << 32 | shot->Identity.InstanceId;
            // try_emplace stores the place and reports true for a shot seen for the first time.
            // There is no step to measure for it yet.
            const auto [known, isNew] = places.try_emplace(id, shot->Motion.Position);
            if (isNew) continue;
            // std::exchange hands out the old place while it stores the new one, so the map is
            // ready for the next frame.
            const float step =
                Distance(std::exchange(known->second, shot->Motion.Position), shot->Motion.Position);
            longest = std::max(longest, step);
            shortest = std::min(shortest, step);
            // The target is above her, so shots leave upward and a downward direction means that
            // they have turned.
            hasTurned |= shot->Motion.Direction.y < 0;
        }
    }
    // A turn is only noted after a step has been measured. This check therefore also rules out
    // that the next one passes on its starting values.
    EXPECT_TRUE(hasTurned);
    // With a shortest step of 0.2 the longest may be 0.27. That leaves room for small differences
    // but not for a leap.
    EXPECT_LT(longest, 1.1f * shortest + 0.05f);
}

TEST_F(Princess, AShovelsSwingEndsWithTheFight) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Shovel");
    Her().TeleportTo({-4, 2});
    const EnemyBase& enemy = PutDummy(*this, {-3, 2});
    // The swing is recognised by the state that one of the weapon's animators is in.
    const auto isSwinging = [&] {
        return std::ranges::any_of(PrincessWeapon().Object().GetAllBelow<Animator>(),
                                   [](Animator* part) { return part->CurrentState().IsName("ShovelFX"); });
    };
    ASSERT_TRUE(RunUntil(isSwinging));
    // A long frame brings it so far that the blow is due in the next one, which is the first after the fight.
    World().Clock().SetTimeScale(15);
    // At sixty frames a second and a time scale of 15, this one frame lasts a quarter of a second
    // in the game.
    Step();
    // The blow must still be to come. Had it landed already, the check after the fight would say
    // nothing.
    ASSERT_FALSE(IsHurt(enemy));
    LevelManager::Instance()->SwitchState(LevelState::Loot);
    Step(3);
    EXPECT_FALSE(IsHurt(enemy));
}

// The weapons are looked at in 120 frames one after another, so a picture missing for a single
// frame while the swing changes over is found.
TEST_F(Princess, ASwungWeaponIsSeenInEveryPicture) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    Her().TeleportTo({-4, 0});
    PutDummy(*this, {-2.7f, 0});
    for (const std::string weapon : {"Shovel", "SwordAndShield"}) {
        SCOPED_TRACE(weapon);
        GivePrincess(*this, weapon);
        const std::string_view name = weapon == "Shovel" ? "Shovel" : "Sword";
        // An enabled part can still be invisible when its width is scaled to zero, so the scale is
        // asked for as well as the sprite.
        const auto isSeen = [&](const SpriteRenderer* part) {
            return part->IsActiveAndEnabled() && part->Sprite() && part->Sprite()->AssetName() == name &&
                   part->Transform().WorldScale().x != 0;
        };
        int blanks = 0;
        for (int frame = 0; frame < 120; ++frame) {
            Step();
            // none_of yields true, which counts as 1, when no part of the weapon shows the sprite.
            // The sum is the number of frames without it.
            blanks += std::ranges::none_of(PrincessWeapon().Object().GetAllBelow<SpriteRenderer>(), isSeen);
        }
        EXPECT_EQ(blanks, 0);
    }
}

// Above and below her too, though she herself looks only left and right.
TEST_F(Princess, ShovelAndHammerAreSeenToStrikeWhomTheyHurt) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    // Each weapon strikes in the four directions in turn, with one enemy 1.4 units away from her.
    for (const char* weapon : {"Shovel", "SledgeHammer"})
        for (const Vector2 side : {Vector2{1, 0}, {0, 1}, {-1, 0}, {0, -1}}) {
            SCOPED_TRACE(Format("{0} to {1}, {2}", weapon, side.x, side.y));
            Her().TeleportTo({-4, 0});
            GivePrincess(*this, weapon);
            EnemyBase& enemy = PutDummy(*this, Her().Transform().Position().XY() + side * 1.4f);
            ASSERT_TRUE(RunUntil([&] { return IsHurt(enemy); }));
            // The weapon is a plain character pointer here. Wrapping one side in a string_view
            // makes this a comparison of the text and not of addresses.
            const std::string_view drawn = weapon == std::string_view("Shovel") ? "Arm/Picture" : "Blow/Ring";
            // The dot product of two unit vectors is at least -1. If no part with that path is
            // found, the value stays there and the test fails.
            float best = -1;
            for (const SpriteRenderer* part : PrincessWeapon().Object().GetAllBelow<SpriteRenderer>()) {
                if (!part->Object().Path().ends_with(drawn)) continue;
                const Vector2 offset = (part->Transform().Position() - Her().Transform().Position()).XY();
                best = std::max(best, Dot(offset.Normalized(), side));
            }
            // 0.7 is the cosine of about 45 degrees. A picture straight toward the enemy gives 1,
            // one at a right angle to it gives 0 and fails.
            EXPECT_GT(best, 0.7f);
            // The enemy is taken away before the next side, so that the weapon has a single target
            // and its direction is known.
            enemy.Recycle();
            Run(1);
        }
}

// It hits all round her.
TEST_F(Princess, TheSwordIsSeenToPassEachOneThatItHurts) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    Her().TeleportTo({-4, 0});
    Step();
    // Degrees round her, 90 apart, so a single quarter of the swing cannot pass them all.
    const float sides[] = {20, 110, 200, 290};
    std::vector<EnemyBase*> enemies;
    for (const float side : sides)
        enemies.push_back(&PutDummy(
            *this, Her().Transform().Position().XY() + (Quaternion::FromZ(side) * Vector3{1.3f, 0, 0}).XY()));
    // The sword comes only after the four enemies stand, so they are there from its first swing
    // on.
    GivePrincess(*this, "SwordAndShield");
    std::set<float> passed;
    // The condition also gathers data: every time it is asked, it notes which sides a visible
    // trail covers. Take a trail at 130 degrees. It is 20 past the side at 110 and counts for that
    // one, but 110 past the side at 20, and for 200 and 290 Repeat gives 290 and 200, so none of
    // these count.
    ASSERT_TRUE(RunUntil([&] {
        for (const SpriteRenderer* trail : PrincessWeapon().Object().GetAllBelow<SpriteRenderer>())
            for (const float side : sides)
                // The picture is a little more than a quarter of a circle, and ends at its angle.
                if (trail->Name().starts_with("Trail") && trail->Color().a > 0.2f &&
                    Repeat(trail->Transform().Angle() - side, 360) < 100)
                    passed.insert(side);
        return std::ranges::all_of(enemies, [](const EnemyBase* enemy) { return IsHurt(*enemy); });
    }));
    // By the time the last enemy is hurt, the trail must have been seen over all four sides.
    EXPECT_EQ(passed.size(), 4u);
}

TEST_F(Princess, StaysBelowTheBarsAtTheTopHoweverFarSheWalks) {
    StartOnOpenBoard(*this);
    SceneObject &bar = Find("Flags"), &body = *Her().Object().FindPath("BodyHolder/Body");
    // The order is needed: the board opens in the shop, the fight begins with the second view, the
    // third changes only the camera, and the loot comes last since it ends the fight.
    for (const std::string_view view : {"shop", "followed", "fixed", "loot"}) {
        SCOPED_TRACE(view);
        const bool isShop = view == "shop", isFixed = view == "fixed", isLoot = view == "loot";
        if (!isShop && LevelManager::CurrentState() == LevelState::Shop) StartQuietFight(*this);
        if (isLoot) SkipToLoot(*this);
        // The preference alone is only stored. The controller has to be told to apply it.
        Preferences::Shared().SetInt("FixedPerspective", isFixed);
        CameraController::Instance()->ApplyFixedPerspectiveSetting();
        Her().TeleportTo({-2.5f, 0});
        Run(3);
        HoldKey('w');
        Run(4);
        SavePicture("princess_at_the_top_" + std::string(view));
        ReleaseKey('w');
        // Corner 0 gives the lower edge of the bar. The bar and her sprite are seen by different
        // cameras, so both heights are turned into pixels.
        const float edge =
            WorldToScreen(CameraOf(bar.Transform()), bar.Transform().TryRect()->WorldCorners()[0]).y;
        const float crown =
            World().Module<Cameras>().Main()->WorldToScreen(body.Get<SpriteRenderer>().Bounds().Max()).y;
        // Pixels count upward here, so the crown of her head has to have the smaller value. The
        // lower limit after it, which depends on the view, keeps the test from passing when she
        // hardly walks at all.
        EXPECT_LT(crown, edge);
        // The board's uppermost row is in her reach even so.
        EXPECT_GT(Her().BodyPosition().y, isShop ? 3.2f : isFixed || isLoot ? 3.5f : 5);
    }
}

TEST_F(Princess, WalksRoundTheBoardInAFightThatAllOfTheViewShows) {
    StartOnOpenBoard(*this);
    // A wall over the full height of column 2 leaves no way through on the board itself.
    for (int y = 0; y < Board().mapSize.y; ++y) PutUnit(*this, "P_Spring", {2, y});
    StartQuietFight(*this);
    Preferences::Shared().SetInt("FixedPerspective", 1);
    CameraController::Instance()->ApplyFixedPerspectiveSetting();
    Her().TeleportTo(Board().GridPosToWorldPos({1, 0}));
    Run(2);
    HoldKey('s');
    Run(0.5);
    // The first key is still down, so she keeps to the strip below the board while she walks past
    // the wall. Ending beyond column 3 shows that she has come round it.
    HoldKey('d');
    Run(0.8);
    EXPECT_GT(Her().BodyPosition().x, Board().GridPosToWorldPos({3, 0}).x);
}

// One routine judges the three ways of control, so the same limits hold for keys, pointer and
// joystick.
TEST_F(Princess, AnswersAtOnceToKeysPointerAndJoystick) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    const Vector2 start{-4, 2};
    const auto expectWalk = [&](const char* control, FunctionRef<void()> press, FunctionRef<void()> release) {
        SCOPED_TRACE(control);
        Her().TeleportTo(start);
        press();
        // Three frames are a twentieth of a second. A control that reacted only after a delay
        // would not have moved her by then.
        Step(3);
        EXPECT_GT(Her().BodyPosition().x, start.x + 0.02f);
        Run(0.4);
        EXPECT_GT(Her().BodyPosition().x, start.x + 1.5f);
        EXPECT_NEAR(Her().BodyPosition().y, start.y, 0.2f);
        // After the release she gets half a second to come to a stop, and in the 0.2 seconds after
        // that she may hardly move.
        release();
        Run(0.5);
        const Vector2 rest = Her().BodyPosition();
        Run(0.2);
        EXPECT_LT(Distance(Her().BodyPosition(), rest), 0.02f);
    };
    expectWalk(
        "keys", [&] { HoldKey('d'); }, [&] { ReleaseKey('d'); });
    // The pointer is put at her own height to the right of her before the button goes down, so the
    // walk it causes is level like that of the key.
    MoveTo(Aim::InWorld({3, start.y, 0}));
    expectWalk(
        "pointer", [&] { HoldKey(key::kMouse0); }, [&] { ReleaseKey(key::kMouse0); });

    // The stick comes with the first touch.
    auto& stick = Find<VirtualJoystick>();
    EXPECT_EQ(CanvasGroup::Above(stick.Object()).alpha, 0);
    Tap(Aim::InWorld({3, start.y, 0}));
    EXPECT_EQ(CanvasGroup::Above(stick.Object()).alpha, 1);
    // The touch lies 60 pixels to the right of the stick's middle, which means a push to the
    // right. An input is only pushed into the queue here, and the Step lets the game take it up.
    const auto touch = [&](TouchInput::Kind kind) {
        Input::Shared().Push(TouchInput{1, kind, Aim(stick).Pixel(World()) + Vector2{60, 0}});
        Step();
    };
    expectWalk(
        "joystick", [&] { touch(TouchInput::Kind::Begin); }, [&] { touch(TouchInput::Kind::End); });
}

TEST_F(Princess, StepsOutFromUnderUnitsThatAreBuiltOverHerAndRests) {
    StartOnOpenBoard(*this);
    Her().TeleportTo(Board().GridPosToWorldPos({2, 2}) + Vector2{0.1f, 0.2f});
    // Sixteen pistols fill columns and rows 0 to 3, with her in cell 2, 2. The neighbouring cells
    // are taken too, so one step aside is not enough.
    for (int x = 0; x < 4; ++x)
        for (int y = 0; y < 4; ++y) PutUnit(*this, "T_Pistol", {x, y});
    Run(1.5);
    const Vector2 rest = Her().BodyPosition();
    // The place must be free and, as the next check shows, final. A spot that pushes her on again
    // would fail there.
    EXPECT_FALSE(UnitOnCell(Board().WorldPosToGridPos(rest)));
    Run(1);
    EXPECT_LT(Distance(Her().BodyPosition(), rest), 0.01f);
}

// Its cells hand her to each other, which looks like trembling.
TEST_F(Princess, LeavesTheInnerCornerOfAUnitThatIsBuiltOverHerAtOnce) {
    // Nine starting points within the same cell are tried, since the way out depends on where in
    // the cell she stands.
    StartOnOpenBoard(*this);
    for (const float x : {-0.4f, 0.0f, 0.4f})
        for (const float y : {-0.4f, 0.0f, 0.4f}) {
            SCOPED_TRACE(Format("{0}, {1}", x, y));
            Her().TeleportTo(Board().GridPosToWorldPos({2, 4}) + Vector2{x, y});
            GridUnit& unit = PutUnit(*this, "T_AegisGuard", {2, 4});
            // Only 0.2 seconds are given. Being passed from one cell of the unit to the next would
            // take longer.
            Run(0.2);
            EXPECT_NE(UnitOnCell(Board().WorldPosToGridPos(Her().BodyPosition())), &unit);
            // The unit goes before the next starting point, so its cells are empty when it is
            // built again.
            World().Destroy(unit.Object());
            Step(2);
        }
}

// Left and right of it the walls leave her less than a tile, but room enough.
TEST_F(Princess, StepsToTheNearerSideOfAFullBoard) {
    // Once from the first column and once from the last, so the short way out is to the left in
    // one case and to the right in the other.
    for (const int column : {0, 11}) {
        StartOnOpenBoard(*this);
        for (int x = 0; x < Board().mapSize.x; ++x)
            for (int y = 0; y < Board().mapSize.y; ++y)
                if (!UnitOnCell({x, y})) PutUnit(*this, "P_Spring", {x, y});
        const Vector2 built = Board().GridPosToWorldPos({column, 4});
        Her().TeleportTo(built);
        Run(1);
        // About one tile is enough to leave the board sideways. A longer way, such as over the top
        // or the bottom, exceeds the limit.
        EXPECT_LT(Distance(Her().BodyPosition(), built), 1.1f);
    }
}

TEST_F(Princess, StepsOutOfTheStonesThatTheDragonRaisesRoundHer) {
    StartOnOpenBoard(*this);
    // Fifteen pistols surround the one cell that is left free, where she stands until the stone
    // takes that as well.
    for (int x = 0; x < 4; ++x)
        for (int y = 0; y < 4; ++y)
            if (Vector2Int(x, y) != Vector2Int{2, 2}) PutUnit(*this, "T_Pistol", {x, y});
    StartQuietFight(*this);
    Her().TeleportTo(Board().GridPosToWorldPos({2, 2}) + Vector2{0.1f, 0.2f});
    PutObstacle(*this, ObstacleIds::kStone, {2, 2});
    Run(1);
    const Vector2 rest = Her().BodyPosition();
    EXPECT_FALSE(UnitOnCell(Board().WorldPosToGridPos(rest)));
    Run(0.5);
    EXPECT_LT(Distance(Her().BodyPosition(), rest), 0.01f);
}

TEST_F(Princess, RestsInTheShopWhereverBesideAFullBoardTheFightHasLeftHer) {
    StartOnOpenBoard(*this);
    // Only the lowest and the uppermost row are filled, which are the ones next to the places
    // where she is left.
    const int top = Board().mapSize.y - 1;
    for (int x = 0; x < Board().mapSize.x; ++x)
        for (const int y : {0, top}) PutUnit(*this, "T_Pistol", {x, y});
    // One cell lies just below the board and the other just above it, so neither is a cell of the
    // grid itself.
    for (const Vector2Int beside : {Vector2Int{4, -1}, {7, top + 1}}) {
        SCOPED_TRACE(beside.y);
        // A fight can start again in the second round because the first has ended by playing on to
        // the next shop.
        StartQuietFight(*this);
        Her().TeleportTo(Board().CaptureCoordinateSpace().CellCenter(beside));
        Run(1);
        WinFight(*this);
        PlayToNextShop(*this);
        Run(1);
        const Vector2 rest = Her().BodyPosition();
        // Compared with one fixed place in sixty successive frames, so trembling is caught as well
        // as a slow drift.
        for (int frame = 0; frame < 60; ++frame) {
            Step();
            ASSERT_LT(Distance(Her().BodyPosition(), rest), 0.01f);
        }
        EXPECT_FALSE(UnitOnCell(Board().WorldPosToGridPos(rest)));
    }
}

TEST_F(Princess, IsNotWalledInWhenARunGoesOn) {
    StartOnOpenBoard(*this);
    // Units are built on three sides of the cell in which she begins by default, to the left,
    // above and below.
    const Vector2Int start = GameplayPlayerSpawnUtility::DefaultSpawnGridPos;
    for (const Vector2Int side : {Vector2Int{-1, 0}, {0, 1}, {0, -1}})
        PutUnit(*this, "P_Spring", start + side);
    SaveAndDescribeRun();
    StartAtTitle(*this);
    ContinueFromTitle(*this);
    Run(1);
    // After continuing she must have been given a different cell from the enclosed one.
    EXPECT_NE(Board().WorldPosToGridPos(Her().BodyPosition()), start);
}

TEST_F(Princess, ClimbsOverUnitsOnlyWhenTheyShutHerIn) {
    StartOnOpenBoard(*this);
    const Vector2Int middle{2, 4};
    // The left side stays open at first, so she is not yet shut in.
    for (const Vector2Int side : {Vector2Int{1, 0}, {0, 1}, {0, -1}})
        PutUnit(*this, "P_Spring", middle + side);
    StartQuietFight(*this);
    // Tries to walk up out of the middle cell and returns how many rows she has gained. The
    // teleport makes both tries begin at the same point.
    const auto pushUp = [&] {
        Her().TeleportTo(Board().GridPosToWorldPos(middle));
        HoldKey('w');
        Run(1.6);
        ReleaseKey('w');
        return Board().WorldPosToGridPos(Her().BodyPosition()).y - middle.y;
    };
    // With a way out on the left, the unit above holds her: 0 rows gained.
    EXPECT_EQ(pushUp(), 0);
    // This closes the fourth side, and now the same push has to bring her over a unit.
    PutUnit(*this, "P_Spring", middle + Vector2Int{-1, 0});
    EXPECT_GT(pushUp(), 0);
}

TEST_F(Princess, HerSwordReachesAnArcherWhoShootsAtTheTopRow) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "SwordAndShield");
    const float range = Load<EnemyDataSO>("SO/Enemys/E_3_Archer")->RangedAttackRange;
    const Vector2 top = Board().GridPosToWorldPos({2, Board().mapSize.y - 1});
    // The distance is half a unit from the middle of the cell to its edge plus the archer's range.
    // With a range of 4 it would stand 4.5 above the cell's middle, as far off as it can shoot
    // from.
    const EnemyBase& archer = PutDummy(*this, top + Vector2{0, 0.5f + range});
    Her().TeleportTo(top);
    // The key is held so that she goes as far up as she may while the sword strikes.
    HoldKey('w');
    EXPECT_TRUE(RunUntil([&] { return archer.Health() < archer.MaximumHealth(); }, 5));
}

TEST_F(Princess, TwoArtificialHeartsDoNotFeedEachOther) {
    StartOnOpenBoard(*this);
    GrantSkill(*this, "S_ArtificialHeart");
    StartQuietFight(*this, "Gun");
    WeaponSkillDataSO& heart = *WeaponSkillDataCatalog::GetSkillData("WS_ArtificialHeart");
    WeaponManager::Instance()->DebugEquipWeaponSkill(&heart, 2);
    // Taken with both hearts in place but before any healing, so it is the damage without their
    // bonus.
    const auto usual = static_cast<float>(PrincessWeapon().CurrentDamage());
    auto& dragon = DragonUnit().Get<TowerBase>();
    // With 1 health left the dragon has something to recover, and the healing is what the hearts
    // answer to.
    dragon.SetHp(1);
    dragon.RecoverHp(1);
    Run(1);
    // The two bonuses have to add up and not multiply. If the value of the weapon skill were 0.5,
    // the damage would be 2.5 times the usual, whereas a bonus on top of the other would give 2 *
    // 1.5 = 3.
    EXPECT_NEAR(PrincessWeapon().CurrentDamage(), usual * (2 + heart.GetAttributeValues(2)[1]), 1);
}

TEST_F(Princess, AHealedDragonStrengthensAWeaponThatHasNeverFired) {
    StartOnOpenBoard(*this);
    WeaponManager::Instance()->DebugEquipWeaponSkill(
        WeaponSkillDataCatalog::GetSkillData("WS_ArtificialHeart"), 2);
    StartQuietFight(*this);
    auto& dragon = DragonUnit().Get<TowerBase>();
    // No enemy is placed, so the weapons are checked without having had a target.
    for (const std::string& id : MembersOf(Family::Weapons)) {
        SCOPED_TRACE(id);
        GivePrincess(*this, id);
        Step();
        // Null for a weapon that is not a tower. Which of the two it is decides below whether the
        // attack property or the current damage is read.
        const auto* tower = PrincessWeapon().TryGet<TowerBase>();
        // Lowered again for each weapon, as the healing in the round before has raised it.
        dragon.SetHp(1);
        dragon.RecoverHp(1);
        Step(2);
        // The weapon's plain damage field, as the measure that the strengthened value has to
        // exceed.
        const auto usual = static_cast<float>(PrincessWeapon().damage);
        EXPECT_GT(tower ? tower->ReadPropertyValue(EUnitProperty::Atk)
                        : static_cast<float>(PrincessWeapon().CurrentDamage()),
                  usual);
    }
}

// The wind of the desert moves her by so much.
TEST_F(Princess, StandsStillWhileTheWindCarriesHer) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 5});
    GrantSkill(*this, "S_PlumbBob");
    StartQuietFight(*this);
    const float weight = WeightManager::GetWeight(&pistol.Object());
    // Just at the edge of the pistol, where she touches it without being inside.
    const Vector2 place = pistol.Transform().Position().XY() + Vector2{0.76f, 0};
    for (int frame = 0; frame < 200; ++frame) {
        // Even frames put her 0.007 to the right and odd ones back, so she is never at the same
        // place in two frames running. So small a shift must still count as standing.
        Her().TeleportTo(place + Vector2{frame % 2 == 0 ? 0.007f : 0, 0});
        Step();
    }
    EXPECT_GT(WeightManager::GetWeight(&pistol.Object()), weight);
}

// The wind blows her off what she only touches. Elsewhere a held key is a step.
TEST_F(Princess, StandsStillWhileSheLeansOnAnItemInTheWindAlone) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 5});
    GrantSkill(*this, "S_PlumbBob");
    StartQuietFight(*this);
    const float weight = WeightManager::GetWeight(&pistol.Object());
    // She starts a little way off and walks against the pistol with the key held.
    Her().TeleportTo(pistol.Transform().Position().XY() + Vector2{1.2f, 0});
    HoldKey('a');
    Run(4);
    // Without wind four seconds of leaning change nothing, because the held key counts as walking.
    EXPECT_EQ(WeightManager::GetWeight(&pistol.Object()), weight);
    GameplayMapThemeController::Instance()->ApplyMap("Desert");
    Run(4);
    EXPECT_GT(WeightManager::GetWeight(&pistol.Object()), weight);
    ReleaseKey('a');
    // Now she walks away from it, and in 0.3 seconds the weight has to be back at exactly its
    // first value.
    HoldKey('d');
    Run(0.3);
    EXPECT_EQ(WeightManager::GetWeight(&pistol.Object()), weight);
    ReleaseKey('d');
}

TEST_F(Princess, TheShovelTakesNoOrdersAndDigsUpTheChunkBelowHer) {
    StartAtFirstShop(*this);
    // The obstacles spawned at the start are cleared, so what is dug up below can only be what
    // remains on the board.
    Find<ObstacleSpawner>().ClearAllSpawnedObstacles();
    StartQuietFight(*this, "Shovel");
    Her().TeleportTo(Board().GridPosToWorldPos({1, 4}));
    const EnemyBase& enemy = PutDummy(*this, Board().GridPosToWorldPos({0, 4}));
    // The shovel must refuse a target that is given by hand.
    EXPECT_FALSE(PrincessWeapon().CanManuallyLockTarget(&enemy.Object()));
    // There has to be something in the cell below her, otherwise its disappearance would prove
    // nothing.
    ASSERT_NE(UnitOnCell({1, 3}), nullptr);
    PrincessWeapon().fireRate = 0;
    // The swings are played faster so that enough blows fall within the limit of 30 seconds.
    for (Animator* swing : PrincessWeapon().Object().GetAllBelow<Animator>()) swing->speed = 20;
    EXPECT_TRUE(RunUntil([] { return UnitOnCell({1, 3}) == nullptr; }, 30));
}

// The near enemy is 2 units away and the far one 3, so the choice without a click is clear.
TEST_F(Princess, ShootsTheNearestEnemyUntilAnotherIsClicked) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    Her().TeleportTo({-3, 0});
    const EnemyBase& near = PutDummy(*this, {-5, 0});
    const EnemyBase& far = PutDummy(*this, {-3, 3});
    Run(1.5);
    EXPECT_TRUE(IsHurt(near));
    EXPECT_FALSE(IsHurt(far));
    // From here on the click has to count for more than the distance.
    Click(far);
    Run(1.2);
    SavePicture("princess_locks_a_target");
    EXPECT_EQ(PrincessWeapon().ManualLockedTarget(), &far.Object());
    EXPECT_TRUE(IsHurt(far));
}

TEST_F(Princess, AimsAtWhomIsClickedWhereverHeIsDrawn) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    Her().TeleportTo({-3, 0});
    // Both traits can make the drawn picture differ from the place on the ground where the enemy
    // stands.
    for (const char* trait : {"GE_ET_Fly", "GE_ET_Giant"}) {
        EnemyBase& enemy = PutDummy(*this, {2, 2});
        GiveTrait(enemy, trait);
        Run(0.5);
        const Bounds drawn = enemy.Sr()->Bounds();
        // Nine tenths of the way from the middle of the picture to its top. With a half height of
        // 1 the click lands 0.9 above the middle, far from the enemy's feet.
        Click(Aim::InWorld(drawn.center + Vector3{0, drawn.extents.y * 0.9f}));
        EXPECT_EQ(PrincessWeapon().ManualLockedTarget(), &enemy.Object()) << trait;
        enemy.Recycle();
        Step(2);
    }
}

// Compares the wait for a shot after one lost target with that after ten. A delay that grew with
// every target lost would show as a difference.
TEST_F(Princess, ShootsAsSoonAfterOthersHaveKilledManyOfHerTargetsAsAfterOne) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Gun");
    Her().TeleportTo({-4, 2});
    const auto put = [&]() -> EnemyBase& {
        EnemyBase& enemy = PutDummy(*this, {-1, 2});
        // Killing it must not count toward clearing the wave, or the fight could end in the middle
        // of the measurement.
        enemy.SetIgnoreWaveClearRequirementKill(true);
        return enemy;
    };
    const auto secondsToShot = [&](int killedBefore) {
        for (; killedBefore > 0; --killedBefore) {
            EnemyBase& enemy = put();
            // Time for her to take notice of the target before something else kills it.
            Run(0.2);
            HitEnemy(enemy, 10'000'000, DamageType::True);
        }
        EnemyBase& last = put();
        const double before = World().Clock().Time();
        EXPECT_TRUE(RunUntil([] { return !BulletWorldDriver::Current()->ActiveBullets().empty(); }, 10));
        const double seconds = World().Clock().Time() - before;
        // The enemy is removed and a second passes, so that its shots are gone. One still in
        // flight would end the next wait at once.
        HitEnemy(last, 10'000'000, DamageType::True);
        Run(1);
        return seconds;
    };
    const double afterOne = secondsToShot(1);
    EXPECT_NEAR(secondsToShot(10), afterOne, 0.2);
}

TEST_F(Princess, OneFingerWalksHerWhileAnotherCastsAndAims) {
    StartOnOpenBoard(*this);
    const Skill& coal = GrantSkill(*this, "S_Coal");
    StartQuietFight(*this, "Gun");
    Her().TeleportTo({-3, 0});
    PutDummy(*this, {-5, 0});
    const EnemyBase& far = PutDummy(*this, {2, 3});
    Run(1);
    // The finger's number keeps the touches apart: 1 stays on the stick, 2 taps elsewhere.
    const auto touch = [&](int finger, TouchInput::Kind kind, Vector2 pixel) {
        Input::Shared().Push(TouchInput{finger, kind, pixel});
        Step(2);
    };
    const auto tapWithSecond = [&](const Aim& aim) {
        for (const auto kind : {TouchInput::Kind::Begin, TouchInput::Kind::End})
            touch(2, kind, aim.Pixel(World()));
    };
    // A first touch brings the stick up.
    Tap(Aim::OnScreen({640, 700}));
    // Sixty pixels above the stick's middle, so the first finger walks her upward.
    const Vector2 onStick = Aim(Find<VirtualJoystick>()).Pixel(World()) + Vector2{0, 60};
    // This touch begins here and ends only in the last statement, so it is down throughout both
    // taps of the second finger.
    touch(1, TouchInput::Kind::Begin, onStick);
    tapWithSecond(Find("SkillButton"));
    // A running cooldown shows that the tap on the button has cast the skill.
    EXPECT_GT(coal.Cooldown(), 0);
    tapWithSecond(far);
    EXPECT_EQ(PrincessWeapon().ManualLockedTarget(), &far.Object());
    const float before = Her().BodyPosition().y;
    // The second finger has come and gone, and the first must still be walking her.
    Run(0.3);
    EXPECT_GT(Her().BodyPosition().y, before + 0.5f);
    touch(1, TouchInput::Kind::End, onStick);
}

TEST_F(Princess, DashesThroughEnemies) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this);
    Her().TeleportTo({-4, 3});
    PutDummy(*this, {-2.5f, 3});
    HoldKey('d');
    Step(3);
    // A dash of 3 units from near -4 ends at about -1, with the enemy at -2.5 in between.
    Her().DashDistance(3, 0.2f, {}, {}, true);
    ReleaseKey('d');
    // Still within the 0.2 seconds of the dash, while its ghost pictures are there to be counted.
    Run(0.18);
    SavePicture("princess_dash");
    const auto isGhost = [](const SpriteRenderer* part) { return part->Name() == "GhostTrail"; };
    EXPECT_GE(std::ranges::count_if(World().FindAll<SpriteRenderer>(), isGhost), 2);
    Run(0.4);
    // Beyond -1.5 she is past the enemy by a whole unit.
    EXPECT_GT(Her().BodyPosition().x, -1.5f);
}

TEST_F(Princess, DashesIntoACornerOfUnitsAndNotThroughIt) {
    StartOnOpenBoard(*this);
    GrantSkill(*this, "S_Feather", 3);
    StartQuietFight(*this);
    constexpr Vector2Int kFree{2, 4};
    const Vector2 middle = Board().GridPosToWorldPos(kFree);
    // The two loops give the four corners: left or right together with up or down.
    for (const char across : {'a', 'd'})
        for (const char along : {'w', 's'}) {
            SCOPED_TRACE(std::string(1, across) + along);
            GridUnit& beside = PutUnit(*this, "T_Pistol", kFree + Vector2Int{across == 'd' ? 1 : -1, 0});
            GridUnit& ahead = PutUnit(*this, "T_Pistol", kFree + Vector2Int{0, along == 'w' ? 1 : -1});
            Her().TeleportTo(middle);
            HoldKey(across);
            HoldKey(along);
            // She is already pressed into the corner when the dash comes, with both keys still
            // down.
            Run(0.2);
            PressKey(key::kSpace);
            Run(0.3);
            // Less than half a unit from the middle means that she has not left her cell in either
            // direction.
            EXPECT_LT(Distance(Her().BodyPosition(), middle), 0.5f);
            ReleaseKey(across);
            ReleaseKey(along);
            World().Destroy(beside.Object());
            World().Destroy(ahead.Object());
            Run(2);
        }
}

TEST_F(Princess, AnEnemyBulletThatCrossesHerIsGone) {
    StartOnOpenBoard(*this);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {0, 7});
    StartQuietFight(*this);
    const Vector2 target = wall.Transform().Position().XY();
    const EnemyBase& archer = PutDummy(*this, {5, -3});
    // The archer is only named as the source. The arrows start 4 units below the wall and fly up
    // to it.
    const auto shoot = [&] {
        ShootArrows(archer, target + Vector2{0, -4}, 8);
        Run(1.2);
    };
    // She stands halfway on their path.
    Her().TeleportTo(target + Vector2{0, -2});
    shoot();
    EXPECT_EQ(wall.Hp(), wall.MaxHp());
    // The counter-check: with her out of the way the same arrows have to damage the wall, so it
    // was she who stopped them before.
    Her().TeleportTo({3, 3});
    shoot();
    EXPECT_LT(wall.Hp(), wall.MaxHp());
}

// The arrows pass too far from her body to be stopped by it.
TEST_F(Princess, SwordAndHammerCutArrowsDownOnlyWhileTheySwing) {
    StartOnOpenBoard(*this);
    const TowerBase& wall = PutTower(*this, "T_SapphireWall", {0, 7});
    StartQuietFight(*this);
    const Vector2 target = wall.Transform().Position().XY();
    const EnemyBase& archer = PutDummy(*this, {5, -3});
    const auto getsThrough = [&] {
        // Health and armor are added, since a hit that only takes armor has got through as well.
        const std::int32_t before = wall.Hp() + wall.Armor();
        ShootArrows(archer, target + Vector2{0, -4}, 1);
        Run(1.2);
        return wall.Hp() + wall.Armor() < before;
    };
    for (const char* weapon : {"SwordAndShield", "SledgeHammer"}) {
        SCOPED_TRACE(weapon);
        GivePrincess(*this, weapon);
        // One unit beside the path. With no enemy in reach the weapon rests, and the arrow must
        // arrive.
        Her().TeleportTo(target + Vector2{1, -2.5f});
        EXPECT_TRUE(getsThrough());
        // Seen from her this is 0.6 to the right and 0.7 down, about 0.9 units away, which makes
        // the weapon swing.
        EnemyBase& near = PutDummy(*this, target + Vector2{1.6f, -3.2f});
        near.SetIgnoreWaveClearRequirementKill(true);
        Run(0.3);
        EXPECT_FALSE(getsThrough());
        // The enemy is removed and the swing gets time to end before the next weapon takes its
        // turn.
        HitEnemy(near, 10'000'000, DamageType::True);
        Run(1.2);
    }
}

TEST_F(Princess, InThePocketDimensionHerWandIsLinkedToTheDragonsNeighbours) {
    StartOnOpenBoard(*this);
    GivePrincess(*this, "MagicWand");
    const TowerBase& wand = PrincessWeapon().Get<TowerBase>();
    PutGene(*this, "P_Spring", {7, 4});
    // A spring beside the dragon does nothing for the wand in her hand yet. Only with the survivor
    // skill does the bonus of 15 percent reach it.
    EXPECT_EQ(wand.ReadPropertyValue(EUnitProperty::AttackRange), wand.Data()->AttackRange);
    WeaponManager::Instance()->EquipSurvivorSkill();
    Step(2);
    EXPECT_FLOAT_EQ(wand.ReadPropertyValue(EUnitProperty::AttackRange), wand.Data()->AttackRange * 1.15f);
}

TEST_F(Princess, SheHoldsThePictureOfHerTowerButTheWandHasAPlateOnlyInTheShopAndOnTheBoard) {
    StartOnOpenBoard(*this);
    GivePrincess(*this, "MagicWand");
    const auto pictureOf = [](const Component& unit) {
        return unit.Object().FindPath("BodyHolder/Body")->Get<SpriteRenderer>().Sprite();
    };
    const Ref<Sprite> plain = Load<Sprite>("Sprites/Weapons/MagicWand");
    EXPECT_EQ(pictureOf(PrincessWeapon()), plain);
    const TowerBase& onBoard = PutTower(*this, "T_MagicWand", {1, 1});
    EXPECT_EQ(pictureOf(onBoard), Load<Sprite>("Sprites/Towers/T_MagicWand"));
    // Offers, the storage box and the cards show that of the record.
    EXPECT_EQ(onBoard.Data()->Sprite, pictureOf(onBoard));
    // For another tower she holds the same picture as the record shows, so the wand is the
    // exception.
    PrincessWeapon().Get<TowerWeapon>().SetTowerById("T_Pistol");
    EXPECT_EQ(pictureOf(PrincessWeapon()), PrincessWeapon().Get<TowerBase>().Data()->Sprite);
    // Changing back has to restore the picture without the plate, not just the first setting.
    PrincessWeapon().Get<TowerWeapon>().SetTowerById("T_MagicWand");
    EXPECT_EQ(pictureOf(PrincessWeapon()), plain);
}

TEST_F(Princess, TheProjectorMakesPhantomsAndThePortalRescuesTheFallen) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {3, 5});
    StartQuietFight(*this);
    WeaponManager& weapons = *WeaponManager::Instance();
    weapons.DebugEquipWeaponSkill(WeaponSkillDataCatalog::GetSkillData("WS_Projector"), 1);
    EXPECT_TRUE(RunUntil([&] { return World().FindFirst<ProjectorPhantomController>() != nullptr; }, 11));
    // Equipped in place of the projector, whose phantom has been seen by now.
    weapons.DebugEquipWeaponSkill(WeaponSkillDataCatalog::GetSkillData("WS_WarpPortal"), 1);
    pistol.SetHp(1);
    // The enemy gets so much health that it outlives the pistol, which has only 1 left.
    PutEnemy(*this, "Common", pistol.Transform().Position().XY() - Vector2{1, 0}).FillHpTo(10'000);
    Run(3);
    // The fallen pistol has to be in the storage box and no longer on its cell.
    EXPECT_EQ(StorageBoxController::Instance()->Items().size(), 1u);
    EXPECT_EQ(UnitOnCell({3, 5}), nullptr);
}

// The parameter is the name of the weapon.
class EachWeapon : public Princess, public ::testing::WithParamInterface<const char*> {};

TEST_P(EachWeapon, KillsAnEnemyNearHerAndSounds) {
    // Only the weapons whose sound bears another name are listed. The others use their own, so the
    // orb is looked for as MagicWand and the gun as Gun.
    const std::map<std::string, std::string> sounds{
        {"Laser", "Glove"}, {"Orb", "MagicWand"}, {"SwordAndShield", "Sword"}, {"SledgeHammer", "Hammer"}};
    StartOnOpenBoard(*this);
    StartQuietFight(*this, GetParam());
    Her().TeleportTo({-4, 2});
    // The sound is recognised by its line in the log, so capturing begins before the first blow or
    // shot.
    engine::LogCapture log;
    GameLog::EnableCombatHotPathLogs = true;
    // A weapon for close fighting gets the enemy 1 unit away, the others 3, so that a shot can be
    // seen in flight.
    const bool isMelee = dynamic_cast<MeleeWeapon*>(&PrincessWeapon()) != nullptr;
    const EnemyBase& enemy = PutDummy(*this, {isMelee ? -3.0f : -1.0f, 2}, 30);
    // The picture shows the blow as it lands, or the shot on its way.
    ASSERT_TRUE(RunUntil(
        [&] { return isMelee ? IsHurt(enemy) : !BulletWorldDriver::Current()->ActiveBullets().empty(); }));
    // A few frames more carry the shot away from her before the picture is taken.
    if (!isMelee) Step(4);
    SavePicture(std::string("princess_") + GetParam());
    // The field is empty once the only enemy has been killed.
    EXPECT_TRUE(RunUntil([] { return EnemiesOnField().empty(); }));
    const auto named = sounds.find(GetParam());
    // A tower that she carries has its own sound.
    const auto* tower = PrincessWeapon().TryGet<TowerBase>();
    const std::string sound =
        tower ? EnumName(tower->Data()->AudioKey)
              : "_SFX_Character_Char_" + (named != sounds.end() ? named->second : GetParam());
    EXPECT_TRUE(log.Has(engine::LogType::Log, "[AudioManager] Playing SFX: " + sound));
    EXPECT_EQ(log.Count(engine::LogType::Error), 0);
}

// Four positions on or close around her are tried, since a direction toward an enemy at no
// distance is undefined.
TEST_P(EachWeapon, HitsAnEnemyThatSheStandsOn) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, GetParam());
    const Vector2 place{-4, 2};
    for (const Vector2 offset : {Vector2{0, 0}, {0.1f, -0.1f}, {-0.3f, 0}, {0, 0.4f}}) {
        EnemyBase& enemy = PutDummy(*this, place + offset);
        enemy.SetIgnoreWaveClearRequirementKill(true);
        const auto isHit = [&] {
            // The teleport is repeated at every check, so nothing can move her off the enemy in
            // the meantime.
            Her().TeleportTo(place);
            // The gun's shot may also kill at once.
            return IsHurt(enemy) || enemy.IsDead();
        };
        EXPECT_TRUE(RunUntil(isHit, 2.6)) << offset.x << ", " << offset.y;
        // Whatever the outcome, the next position starts without the old enemy.
        HitEnemy(enemy, 10'000'000, DamageType::True);
    }
}

// She walks by the keys toward the enemy that is nearest to it.
TEST_P(EachWeapon, WinsTheFirstWaveAlone) {
    StartOnOpenBoard(*this);
    GivePrincess(*this, GetParam());
    StartFight(*this);
    // The distance is measured from the origin of the board and not from her.
    const auto distance = [](const EnemyBase* enemy) { return enemy->Transform().Position().XY().Length(); };
    const auto steer = [&](std::int32_t key, bool isWanted) { isWanted ? HoldKey(key) : ReleaseKey(key); };
    // At most 1200 rounds of two frames, which is 40 seconds at sixty frames a second. It ends
    // earlier when the fight does.
    for (int step = 0; step < 1200 && LevelManager::CurrentState() == LevelState::Combat; ++step) {
        Vector2 way;
        if (const std::vector<EnemyBase*> enemies = EnemiesOnField(); !enemies.empty()) {
            const Vector2 place = std::ranges::min(enemies, {}, distance)->Transform().Position().XY();
            // An enemy 5 units or more from the origin is left alone, and she stays where she is
            // until it comes nearer.
            way = place.Length() < 5 ? place - Her().BodyPosition() : Vector2();
        }
        // Close enough to strike, she stops instead of walking into the enemy.
        if (way.Length() < 1.2f) way = {};
        // Each key is set anew in every round. For a way of 2, 0.2 only the right key is down,
        // because parts up to 0.3 are ignored and so do not make her waver.
        steer('a', way.x < -0.3f);
        steer('d', way.x > 0.3f);
        steer('s', way.y < -0.3f);
        steer('w', way.y > 0.3f);
        Step(2);
    }
    // The fight must be over, and not by the settlement.
    EXPECT_NE(LevelManager::CurrentState(), LevelState::Combat);
    EXPECT_NE(LevelManager::CurrentState(), LevelState::Settlement);
}

// Eight weapons times three tests make 24 runs. The names have to be ones that the fixture can
// give her.
INSTANTIATE_TEST_SUITE_P(, EachWeapon,
                         ::testing::Values("Gun", "Bow", "Laser", "Orb", "MagicWand", "SwordAndShield",
                                           "Shovel", "SledgeHammer"));

TEST_F(Princess, TheShieldGivesArmorAndTheHammerWeightToWhatSheTouches) {
    StartOnOpenBoard(*this);
    const TowerBase& pistol = PutTower(*this, "T_Pistol", {2, 5});
    const float weight = WeightManager::GetWeight(&pistol.Object());
    StartQuietFight(*this, "SwordAndShield");
    // She only touches the pistol from the side.
    Her().TeleportTo(pistol.Transform().Position().XY() + Vector2{0.76f, 0});
    Run(2.5);
    EXPECT_EQ(pistol.Armor(), 2);

    GivePrincess(*this, "SledgeHammer");
    Run(0.1);
    // The hammer's 20 come on top of the weight from the start, and as soon as she has gone they
    // must be taken back completely.
    EXPECT_EQ(WeightManager::GetWeight(&pistol.Object()), weight + 20);
    Her().TeleportTo({3, 3});
    Run(0.1);
    EXPECT_EQ(WeightManager::GetWeight(&pistol.Object()), weight);
}

TEST_F(Princess, EveryWeaponSkillRunsThroughAFightAndEndsCleanly) {
    StartOnOpenBoard(*this);
    PutTower(*this, "T_Pistol", {3, 5});
    StartQuietFight(*this, "Gun");
    PutDummy(*this, {-4, 0});
    for (const Ref<WeaponSkillDataSO>& skill : WeaponSkillDataCatalog::GetAllSkillData()) {
        SCOPED_TRACE(skill->ID);
        EXPECT_TRUE(WeaponManager::Instance()->DebugEquipWeaponSkill(skill.Get(), 9));
        // A brace or an angle bracket left in the text would be a placeholder or a tag that was
        // not replaced.
        EXPECT_EQ(skill->GetDescription(2, false).find_first_of("{<"), std::string::npos);
        Run(1);
    }
    // This drops what was equipped for the test. With no skill active any more, its runtime and
    // its permission to move obstacles have to be gone too.
    WeaponManager::Instance()->RefreshWeaponSkillLevel();
    EXPECT_EQ(WeaponManager::Instance()->ActiveWeaponSkillRuntime(), nullptr);
    EXPECT_FALSE(LevelManager::Instance()->CanObstacleBeMoved());
}

TEST_F(Princess, EachWeaponSkillDoesItsWork) {
    StartOnOpenBoard(*this);
    // Equips a skill at level 2 and returns its values at that level, so the expectations follow
    // the data.
    const auto equip = [&](std::string_view id) {
        WeaponSkillDataSO* skill = WeaponSkillDataCatalog::GetSkillData(id);
        WeaponManager::Instance()->DebugEquipWeaponSkill(skill, 2);
        return skill->GetAttributeValues(2);
    };
    const auto stored = [] { return StorageBoxController::Instance()->Items().size(); };
    // For effects that come by chance: repeats the action until something more is in storage or
    // the tries are used up.
    const auto storesWithin = [&](int tries, FunctionRef<void()> act) {
        const std::size_t before = stored();
        while (tries-- > 0 && stored() == before) {
            act();
            Step(4);
        }
        return stored() > before;
    };

    const int moves = static_cast<int>(equip("WS_Jack")[0]);
    PutObstacle(*this, "O_Stone", {0, 0});
    // One drag more than is allowed. With 2 moves the stone goes to column 1, then to 2, and the
    // third drag must leave it there.
    for (int x = 0; x <= moves; ++x) {
        Drag(AimAtCell({x, 0}), AimAtCell({x + 1, 0}));
        Run(0.4);
    }
    EXPECT_NE(UnitOnCell({moves, 0}), nullptr);

    equip("WS_3DPrinter");
    EXPECT_TRUE(storesWithin(40, [&] {
        // What an earlier try has left on the two cells is sold first, so that two new pistols can
        // be built and combined.
        for (const Vector2Int cell : {Vector2Int{0, 6}, {3, 6}})
            if (GridUnit* result = UnitOnCell(cell)) ShopController::Instance()->Sell(result);
        Step(2);
        CombinableUnit* sub[] = {&PutUnit(*this, "T_Pistol", {0, 6}).Get<CombinableUnit>()};
        CombinationManager::Instance()->Combine(&PutUnit(*this, "T_Pistol", {3, 6}).Get<CombinableUnit>(),
                                                sub);
    }));
    equip("WS_MechanicalSeed");
    EXPECT_TRUE(storesWithin(30, [] { SkillEventManager::TriggerSkillEvent(ESkillTriggerType::OnWaveEnd); }));

    StartQuietFight(*this);
    equip("S_TransmutePod");
    // Each try builds a pistol and destroys it at once.
    EXPECT_TRUE(storesWithin(30, [&] { Hurt(PutTower(*this, "T_Pistol", {9, 1}), 10'000); }));

    const float interval = equip("WS_HoloLens")[0];
    // Stops 0.2 seconds before the interval is over, and the next run ends 0.2 after it. With an
    // interval of 10 there is no lens at 9.8, but one at 10.2.
    Run(interval - 0.2);
    EXPECT_EQ(World().FindFirst<FocusLensTemporaryController>(), nullptr);
    Run(0.4);
    EXPECT_NE(World().FindFirst<FocusLensTemporaryController>(), nullptr);

    const float chance = equip("WS_Copier")[0];
    TowerBase& gun = PutTower(*this, "T_Pistol", {10, 6});
    // High speed and a large clip give many attacks in a short time, and without critical hits the
    // attacks differ only by whether they were copied.
    SkillStage::Boost(gun, EUnitProperty::AttackSpeed, 20);
    SkillStage::Boost(gun, EUnitProperty::ClipCapacity, 500);
    SkillStage::Boost(gun, EUnitProperty::CriHitRate, -100);
    const EnemyBase& enemy = PutDummy(*this, gun.Transform().Position().XY() + Vector2{1.8f, 0});
    float attacks = 0;
    // The subscription is kept in a variable so that counting goes on until the end of the test.
    const Subscription counting = gun.OnTowerAttack.Subscribe([&] { ++attacks; });
    ASSERT_TRUE(RunUntil([&] { return attacks >= 150; }, 60));
    // The mean damage of an attack, measured in the gun's attack value. If the chance were 0.2,
    // about 30 of 150 attacks would hit twice, which makes 1.2.
    EXPECT_NEAR(static_cast<float>(enemy.MaximumHealth() - enemy.Health()) / attacks /
                    gun.ReadPropertyValue(EUnitProperty::Atk),
                1 + chance, 0.08);
}

TEST_F(Princess, AnOrbsPhantomGainsNothingFromAGlassInWhichSheAloneStands) {
    StartOnOpenBoard(*this);
    StartQuietFight(*this, "Orb");
    auto& orb = PrincessWeapon().Get<OrbWeapon>();
    // She herself does not fire, so the damage can only come from the phantom.
    orb.autoFire = false;
    Her().TeleportTo({-4, -3});
    Run(0.5);
    // The phantom arises where she stands now. She then goes elsewhere, and the lens is set up at
    // her new place.
    orb.CreateProjectorPhantom(10);
    Her().TeleportTo({4, 2});
    FocusLensTemporaryController::SpawnTemporaryLens("Test", Her().BodyPosition(), 60, 50);
    GrantSkill(*this, "S_PrismRail").Execute();
    const EnemyBase& enemy = PutDummy(*this, {-6, -3});
    ASSERT_TRUE(RunUntil([&] { return IsHurt(enemy); }));
    // The first hit has to be exactly the plain damage. A share of the lens's bonus would make it
    // larger.
    EXPECT_EQ(enemy.MaximumHealth() - enemy.Health(), orb.CurrentDamage());
}

TEST_F(Princess, APhantomFiresItsTowersShotsFromAfarAndFadesWithIt) {
    StartOnOpenBoard(*this);
    TowerBase& pistol = PutTower(*this, "T_Pistol", {0, 0});
    StartQuietFight(*this);
    const EnemyBase& enemy = PutDummy(*this, {5, 2});
    // Held as a Ref, because the last check asks whether the object still exists after it has been
    // removed.
    const Ref<SceneObject> phantom = World().Create("Phantom");
    phantom->Transform().SetPosition({3, 2, 0});
    phantom->Add<ProjectorPhantomController>().Initialize(&pistol, -1);
    Run(1.5);
    SavePicture("princess_phantom");
    EXPECT_TRUE(IsHurt(enemy));
    // Destroys the tower, and the phantom has to vanish with it.
    Hurt(pistol, 10'000);
    Run(0.4);
    EXPECT_FALSE(phantom);
}

TEST_F(Princess, APhantomShootsAsOftenOnASlowScreenAsOnAFastOne) {
    StartOnOpenBoard(*this);
    TowerBase& gun = PutTower(*this, "T_Gatling", {0, 0});
    StartQuietFight(*this);
    PutDummy(*this, {5, 2});
    SceneObject& phantom = World().Create("Phantom");
    phantom.Transform().SetPosition({3, 2, 0});
    phantom.Add<ProjectorPhantomController>().Initialize(&gun, -1);
    int shots = 0;
    // The shots are counted through the event of the tower to which the phantom belongs.
    const Subscription counter = gun.OnTowerAttack.Subscribe([&] { ++shots; });
    Run(1);
    for (const double framesASecond : {30.0, 60.0, 144.0}) {
        SCOPED_TRACE(framesASecond);
        // The frames keep their number but stand for more or less time in the game. For 30 the
        // scale is 0.5, so time runs twice as fast and 2.5 seconds of running make 5 in the game.
        // For 144 it is 2.4, and 12 seconds make the same 5.
        const double scale = framesASecond / 60;
        World().Clock().SetTimeScale(static_cast<float>(1 / scale));
        // The frame in which the scale changes is left out of the count.
        Step();
        shots = 0;
        Run(5 * scale);
        EXPECT_NEAR(shots, 5 * gun.ReadPropertyValue(EUnitProperty::AttackSpeed), 1);
    }
}

TEST(WeaponSkillData, FormatsValuesAndFallsBackToTheUsualCosts) {
    EXPECT_EQ(WeaponSkillDataSO::FormatAttributeValue(0.25f, "percent"), "25%");
    EXPECT_EQ(WeaponSkillDataSO::FormatAttributeValue(2.5f, "int"), "2");
    EXPECT_EQ(WeaponSkillDataSO::FormatAttributeValue(2.0000001f, "number"), "2");
    WeaponSkillDataSO skill;
    // Both the bar and the semicolon separate entries, blanks around a number are ignored, and the
    // empty entry between the two semicolons does not count. So 80, many and 120 belong to levels
    // 0, 1 and 2.
    skill.LevelCosts = " 80 | many ;; 120";
    // The word that is no number is replaced by the usual cost of 150 for its level. Level 3 has
    // no entry and costs 0.
    const std::int32_t costs[] = {80, 150, 120, 0};
    for (std::int32_t level = 0; level < 4; ++level)
        EXPECT_EQ(WeaponSkillProgression::GetCostForNextLevel(&skill, level), costs[level]);
}

}  // namespace
}  // namespace game
