/*
 * Runs small scenes through whole steps and checks where bodies end up and how fast they move; two
 * tests call the solver or the integration directly. A step reads the transforms, moves the
 * bodies, solves their contacts and writes positions back, so X reads a transform while Velocity
 * asks the world. Step(0) leaves out the movement, so that a change comes from contacts alone.
 */
#include "field/physics2d/world/physics_scene.h"

#include <gtest/gtest.h>

#include <cmath>

namespace game {
namespace {

// Two circles of radius 0.5, 0.9 apart unless said otherwise.
class Bodies : public ::testing::Test {
protected:
    void Place(Vector2 firstVelocity, Vector2 secondVelocity, float secondMass = 1, float distance = 0.9f) {
        scene.AddBody(scene.AddCircle({0, 0}, 0.5f), firstVelocity);
        scene.AddBody(scene.AddCircle({distance, 0}, 0.5f), secondVelocity, secondMass);
        scene.RegisterAll();
    }
    float X(std::size_t body) { return scene.bodies[body]->transform.WorldPosition.x; }
    Vector2 Velocity(std::int32_t body) { return scene.world.Bodies().GetLinearVelocity(body); }

    PlainScene scene;
};

// The overlap of 0.1 and the skin of 0.001 make 0.101, which equal masses halve.
TEST_F(Bodies, TouchingOnesArePushedApartToTheirSkin) {
    Place({}, {});
    scene.Step();
    EXPECT_NEAR(X(0), -0.0505f, 1e-5f);
    EXPECT_NEAR(X(1), 0.9505f, 1e-5f);
    EXPECT_EQ(Velocity(0), Vector2());
}

// Inverse masses of 1 and 1/3 split the 0.101 in the ratio 3 to 1.
TEST_F(Bodies, TheLighterOneGivesWay) {
    Place({}, {}, 3);
    scene.Step();
    EXPECT_NEAR(X(0), -0.101f * 0.75f, 1e-5f);
    EXPECT_NEAR(X(1), 0.9f + 0.101f * 0.25f, 1e-5f);
}

// They approach at 2, so an impulse of 2 / (1 + 1) = 1 takes 1 from each along x and leaves y
// alone.
TEST_F(Bodies, ApproachingOnesLoseOnlyTheirSpeedTowardEachOther) {
    Place({1, 2}, {-1, 0});
    scene.Step(0);
    EXPECT_NEAR(Velocity(0).x, 0, 1e-6f);
    EXPECT_NEAR(Velocity(1).x, 0, 1e-6f);
    EXPECT_EQ(Velocity(0).y, 2);
}

TEST_F(Bodies, PartingOnesKeepTheirs) {
    Place({-1, 0}, {1, 0});
    scene.Step(0);
    EXPECT_EQ(Velocity(0), Vector2(-1, 0));
}

// Neither the contact's normal nor the positions give a direction here, so the x axis stands in.
// The depth of 1 is shared equally, and the later rounds find nothing left to correct.
TEST_F(Bodies, OnesInTheSamePlacePartSideways) {
    LightBodyState states[2] = {{.inverseMass = 1}, {.inverseMass = 1}};
    LightBodyCollisionResult contact{
        .FirstBodyRuntimeIndex = 0, .SecondBodyRuntimeIndex = 1, .Penetration = 1};
    LightBodySolver().Solve({&contact, 1}, states, 0);
    EXPECT_FLOAT_EQ(states[0].position.x, -0.5f);
    EXPECT_FLOAT_EQ(states[1].position.x, 0.5f);
}

// The box reaches left to 1.3 − 1 = 0.3 and the circle right to 0.5: a depth of 0.2, plus the skin
// of 0.001. The body takes all of it, and loses the 3 that led into the wall.
TEST_F(Bodies, AWallPushesBackByTheFullDepth) {
    PlainCollider& wall = scene.AddBox({1.3f, 0}, {2, 2});
    wall.isStatic = true;
    wall.isTrigger = false;
    scene.AddBody(scene.AddCircle({0, 0}, 0.5f), {3, 1});
    scene.RegisterAll();
    scene.Step(0);
    EXPECT_NEAR(X(0), -0.201f, 1e-5f);
    EXPECT_EQ(Velocity(0), Vector2(0, 1));
}

TEST_F(Bodies, KinematicOnesFollowTheirTransformAndPushOthers) {
    Place({}, {5, 0});
    scene.bodies[1]->settings = {.type = LightBodyType::Kinematic, .inverseMass = 0};
    // Makes this a static contact. As a pair of bodies it would be skipped, because an inverse
    // mass of 0 can't be moved.
    scene.colliders[1]->isStatic = true;
    // The world works on its own copy of the settings, which a change in the body doesn't reach by
    // itself.
    scene.world.Bodies().SyncBodySettings(scene.bodies[1].get());
    scene.world.MarkColliderStateDirty();
    scene.Step();
    EXPECT_EQ(X(1), 0.9f);
    EXPECT_EQ(Velocity(1), Vector2());
    EXPECT_NEAR(X(0), -0.101f, 1e-5f);
}

// The second step starts from the new place and adds 1 · 0.5 to it. A distance of 50 keeps the
// other body out of it.
TEST_F(Bodies, AMovedTransformTeleportsAndKeepsTheSpeed) {
    Place({1, 0}, {}, 1, 50);
    scene.Step(0.5f);
    EXPECT_EQ(X(0), 0.5f);
    scene.bodies[0]->transform.WorldPosition = {10, 5};
    scene.Step(0.5f);
    EXPECT_EQ(scene.bodies[0]->transform.WorldPosition, Vector2(10.5f, 5));
}

// The move still uses the full speed of 1; after it, drag leaves exp(−0.02) of that. Without drag
// even a slower body keeps going, since the sleep speed is looked at after drag.
TEST_F(Bodies, DragSlowsAndStops) {
    LightBodyState body{.linearVelocity = {1, 0}, .linearDrag = 1};
    IntegrateBody(body, 0.02f, LightBodyRuntimeWorld::SleepVelocitySqr);
    EXPECT_EQ(body.position.x, 0.02f);
    EXPECT_NEAR(body.linearVelocity.x, 0.980199f, 1e-6f);
    body.linearVelocity = {0.001f, 0};
    IntegrateBody(body, 0.02f, LightBodyRuntimeWorld::SleepVelocitySqr);
    EXPECT_EQ(body.linearVelocity, Vector2());
    LightBodyState free{.linearVelocity = {0.0001f, 0}};
    IntegrateBody(free, 0.02f, LightBodyRuntimeWorld::SleepVelocitySqr);
    EXPECT_EQ(free.linearVelocity.x, 0.0001f);
}

// A pair pressed together begins the next step with the impulse that held it; a step apart forgets it.
TEST_F(Bodies, LastingContactsStartFromTheirImpulse) {
    Place({1, 0}, {-1, 0});
    const auto impulse = [&] {
        return scene.world.Pipeline().CurrentBodyResults()[0].AccumulatedNormalImpulse;
    };
    const auto press = [&] {
        // Puts both back to the same overlap and approach, so that two presses differ in nothing
        // but the remembered impulse.
        for (const std::size_t body : {0u, 1u}) {
            scene.bodies[body]->transform.WorldPosition = {body * 0.9f, 0};
            scene.world.Bodies().SetLinearVelocity(static_cast<std::int32_t>(body), {body ? -1.0f : 1.0f, 0});
        }
        scene.Step(0);
    };
    press();
    EXPECT_FLOAT_EQ(impulse(), 1);
    EXPECT_FLOAT_EQ(Velocity(0).x, 0);
    // The remembered impulse alone stops them: had it been added to a new one, they would fly apart.
    press();
    EXPECT_FLOAT_EQ(impulse(), 1);
    scene.bodies[1]->transform.WorldPosition = {50, 0};
    scene.Step(0);
    // Without any approach a new contact needs no impulse, so one above 0 could only have been
    // remembered.
    scene.world.Bodies().SetLinearVelocity(0, {});
    scene.world.Bodies().SetLinearVelocity(1, {});
    scene.bodies[1]->transform.WorldPosition = {X(0) + 0.9f, 0};
    scene.Step(0);
    EXPECT_EQ(impulse(), 0);
}

// Index 1 moves into slot 0 with its speed of 7, and index 1 then reads as a missing body, whose
// position is zero. A disabled body is dropped at the next step.
TEST_F(Bodies, TheLastOneTakesARemovedOnesPlace) {
    Place({}, {7, 0}, 1, 50);
    LightBodyRuntimeWorld& world = scene.world.Bodies();
    world.UnregisterBody(scene.bodies[0].get());
    EXPECT_EQ(scene.bodies[0]->RuntimeBodyIndex(), -1);
    EXPECT_FALSE(scene.bodies[0]->hasRuntimePose);
    EXPECT_EQ(scene.bodies[1]->RuntimeBodyIndex(), 0);
    EXPECT_EQ(world.GetLinearVelocity(0), Vector2(7, 0));
    EXPECT_EQ(world.GetPosition(1), Vector2());
    scene.bodies[1]->isEnabled = false;
    scene.Step();
    EXPECT_EQ(world.Count(), 0);
}

}  // namespace
}  // namespace game
