/*
 * Checks the light physics components through a whole World: contacts and their events, queries,
 * bodies, the handover between systems, and colliders built from footprints. Tests on the Physics
 * fixture place objects with its helpers, advance the world in steps of 0.02 seconds and compare
 * places or results. What listeners are told is gathered as text by Diary, so one string shows
 * both the events and their order. Expected places follow from speed * 0.02 for each step, as
 * AddBody takes away the drag.
 */
#include "engine/base/log.h"
#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "field/physics2d/footprint.h"
#include "field/physics2d/light_body.h"
#include "field/physics2d/light_composite_collider.h"
#include "field/physics2d/light_physics_system.h"

#include <gtest/gtest.h>

#include <cmath>

namespace game {
namespace {

// Writes down what its collider meets: "+", "=" and "-" with the other's name.
class Diary : public Component,
              public ILightCollisionEnterListener2D,
              public ILightCollisionStayListener2D,
              public ILightCollisionExitListener2D {
public:
    std::string text;
    void OnLightCollisionEnter(const LightCollisionInfo& info) override { Write('+', info); }
    void OnLightCollisionStay(const LightCollisionInfo& info) override { Write('=', info); }
    void OnLightCollisionExit(const LightCollisionInfo& info) override { Write('-', info); }
    // Empties the text as well, so each call returns what was written since the last one.
    std::string Take() { return std::exchange(text, {}); }

private:
    void Write(char what, const LightCollisionInfo& info) {
        // Whichever collider comes first in the pair, a listener must be told of its own object as
        // Self.
        EXPECT_EQ(&info.Self->Object(), &Object());
        // Other is null when the partner no longer exists; the "?" makes that visible in the text.
        text += what + (info.Other ? info.Other->Name() : "?");
    }
};

// GoogleTest makes a new fixture for each test, so each starts with an empty world.
class Physics : public ::testing::Test {
protected:
    // Makes a new object on every call; the tests with two systems depend on that.
    LightPhysicsSystem& AddSystem() { return world.Create("System").Add<LightPhysicsSystem>(); }
    SceneObject& Place(std::string name, Vector2 position, SceneObject* parent = nullptr) {
        SceneObject& object = world.Create(std::move(name), parent);
        object.Transform().SetPosition(position);
        return object;
    }
    LightCircleCollider2D& AddCircle(std::string name, Vector2 position, float radius = 0.5f) {
        return Place(std::move(name), position).Add<LightCircleCollider2D>([&](auto& circle) {
            circle.SetRadius(radius);
        });
    }
    // The body goes on the collider's own object. The collider stops being a trigger first, so
    // that it can push and be stopped, and without drag the speed stays as given until something
    // is hit.
    LightBody2D& AddBody(LightCollider2D& collider, Vector2 velocity = {}) {
        collider.SetTrigger(false);
        return collider.Object().Add<LightBody2D>([&](LightBody2D& body) {
            body.SetLinearDrag(0);
            body.SetLinearVelocity(velocity);
        });
    }
    void Step(int count = 1) {
        for (int i = 0; i < count; ++i) world.Step(0.02);
    }

    World world;
};

TEST_F(Physics, ABallInAWalledBoxTellsWhatItMeets) {
    AddSystem();
    SceneObject& wall = Place("wall", {3, 0});
    wall.Add<LightBoxCollider2D>([](LightBoxCollider2D& box) {
        box.SetSize({1, 10});
        box.SetStatic(true);
        box.SetTrigger(false);
    });
    LightCircleCollider2D& ball = AddCircle("ball", {0, 0});
    LightBody2D& body = AddBody(ball, {5, 0});
    // Beside the path, so that only the rims meet.
    AddBody(AddCircle("other", {1.5f, 0}));
    Diary& diary = ball.Object().Add<Diary>();
    Step(2);
    EXPECT_EQ(diary.Take(), "") << "listeners added later aren't known yet";
    ball.RefreshListenerCache();
    std::string told;
    // The rims meet when the centres are 1 apart, with the ball at x = 0.5, after about five steps
    // of 0.1. The limit of 100 lets a missing contact fail the test instead of hanging it.
    for (int i = 0; i < 100 && told.size() < 3; ++i) {
        Step();
        told += diary.Take();
    }
    EXPECT_EQ(told.substr(0, 6), "+other");
    Step(100);
    // Both run on together, until the wall stops the first of them.
    EXPECT_LE(body.Position().x, 1.5f);
    // Far from both, so the contact has to end. The diary still holds the stays of the 100 steps,
    // which is why just its last six characters are compared.
    body.SetPosition({-5, 0});
    Step(2);
    const std::string last = diary.Take();
    EXPECT_EQ(last.substr(last.size() - 6), "-other");
}

TEST_F(Physics, APooledPartnerIsStillNamedInItsExit) {
    AddSystem();
    Diary& diary = AddCircle("tower", {0, 0}, 3).Object().Add<Diary>();
    diary.Get<LightCollider2D>().RefreshListenerCache();
    SceneObject& enemy = AddCircle("enemy", {1, 0}).Object();
    Step();
    // The object is switched off but still exists, so its name can be given in the exit.
    enemy.SetActive(false);
    Step();
    EXPECT_EQ(diary.Take(), "+enemy-enemy");
    enemy.SetActive(true);
    Step();
    // The expected text has one more stay after this and then an exit without a name: the two
    // steps below are both needed.
    world.Destroy(enemy);
    Step(2);
    EXPECT_EQ(diary.Take(), "+enemy=enemy-?");
}

TEST_F(Physics, APartnerThatIsReusedBetweenTwoStepsIsMetAnew) {
    AddSystem();
    Diary& tower = AddCircle("tower", {0, 0}, 3).Object().Add<Diary>();
    Diary& enemy = AddCircle("enemy", {1, 0}).Object().Add<Diary>();
    for (Diary* diary : {&tower, &enemy}) diary->Get<LightCollider2D>().RefreshListenerCache();
    Step();
    // Off and on with no step between: by place alone the contact would seem to have gone on. Both
    // sides must still hear an exit before the new entry, and a stay only in the step after.
    enemy.Object().SetActive(false);
    enemy.Object().SetActive(true);
    Step(2);
    EXPECT_EQ(tower.Take(), "+enemy-enemy+enemy=enemy");
    EXPECT_EQ(enemy.Take(), "+tower-tower+tower=tower");
}

TEST_F(Physics, CollidersWaitForASystemAndOutliveIt) {
    LightCircleCollider2D& early = AddCircle("early", {0, 0});
    // Disabled again before there is a system, so it must not be among those that wait; hence the
    // count of 1.
    AddCircle("gone", {0, 0}).SetEnabled(false);
    LightPhysicsSystem& system = AddSystem();
    EXPECT_EQ(system.ActiveColliderCount(), 1);
    system.SetEnabled(false);
    EXPECT_EQ(early.RuntimeIndex(), -1);
    EXPECT_EQ(LightPhysicsSystem::Instance(), nullptr);
    // Enabled while the only system is off. It has to be picked up together with "early" when the
    // system comes back.
    AddCircle("late", {5, 0});
    system.SetEnabled(true);
    EXPECT_EQ(system.ActiveColliderCount(), 2);
    // A second system takes over, and its end leaves the colliders free.
    LightPhysicsSystem& second = AddSystem();
    EXPECT_EQ(second.ActiveColliderCount(), 2);
    // The colliders now belong to the second system. If the first one's end let go of them, the
    // index below would be -1.
    system.SetEnabled(false);
    Step();
    EXPECT_EQ(early.RuntimeIndex(), 0);
    early.SetEnabled(false);
    EXPECT_EQ(second.ActiveColliderCount(), 1);
}

TEST_F(Physics, QueriesFindByPlaceAndLayer) {
    LightPhysicsQueries& queries = AddSystem().Queries();
    LightCircleCollider2D& a = AddCircle("a", {0, 0});
    LightCircleCollider2D& b = AddCircle("b", {0.8f, 0});
    b.Object().SetLayer(Layers::kEnemy);
    b.SetCollisionMask(LayerMask{Layers::kEnemy});
    // Filled beforehand to show that a query replaces old results and doesn't add to them.
    LightPhysicsQueries::Results found{a, a, a};
    // The circle begins at x = 0.8 and a's rim is at 0.5, so only b is touched.
    queries.OverlapCircle({0.9f, 0}, 0.1f, LayerMask::All(), found);
    EXPECT_EQ(found, LightPhysicsQueries::Results{b});
    // Both lie inside the turned box; the layer mask alone leaves b out.
    queries.OverlapBox({0, 0}, {4, 4}, 45, LayerMask{Layers::kDefault}, found);
    EXPECT_EQ(found, LightPhysicsQueries::Results{a});
    // The centres are 0.8 apart and the radii add up to 1, so a and b do overlap. Even so, a mask
    // on the other side is enough to drop the pair.
    queries.QueryOverlap(&a, found);
    EXPECT_TRUE(found.empty()) << "b's mask leaves a out";
    b.SetCollisionMask(LayerMask::All());
    queries.QueryOverlap(&a, found);
    EXPECT_EQ(found, LightPhysicsQueries::Results{b});
    EXPECT_TRUE(queries.OverlapSnapshot(LightPhysicsMath::CreateCircleQuery({1.2f, 0}, 0.2f), &b));
    LightColliderSnapshot snapshot;
    EXPECT_TRUE(queries.TryGetSnapshot(&b, snapshot));
    EXPECT_EQ(snapshot.Layer, Layers::kEnemy);
    b.SetEnabled(false);
    EXPECT_FALSE(queries.TryGetSnapshot(&b, snapshot));
    LightPhysicsSystem::Instance()->ConfigureGrid(0.8f);
    // A quarter of the cell size: 0.8 * 0.25 = 0.2, which is above the 0.1 given as first
    // argument.
    EXPECT_FLOAT_EQ(queries.ResolveSweepSampleSpacing(0.1f, 0.25f), 0.2f);
    // Raised to the smallest cell size, 0.1. A quarter of that is 0.025, so the spacing stays at
    // 0.1.
    LightPhysicsSystem::Instance()->ConfigureGrid(0.05f);
    EXPECT_EQ(queries.ResolveSweepSampleSpacing(0.1f, 0.25f), 0.1f);
    EXPECT_EQ(LightPhysicsSystem::Instance()->GridCellSize(), 0.1f);
}

TEST_F(Physics, ATeleportedBodyIsSeenAfterSynchronizing) {
    LightPhysicsSystem& system = AddSystem();
    LightCircleCollider2D& ball = AddCircle("ball", {0, 0});
    LightBody2D& body = AddBody(ball, {1, 0});
    Step();
    body.SetPosition({8, 0});
    // Collider and transform follow at once; the searches still use the old place until they are
    // synchronized.
    EXPECT_EQ(ball.WorldCenter(), Vector2(8, 0));
    EXPECT_EQ(ball.Transform().Position().x, 8);
    EXPECT_TRUE(system.RuntimeDiagnostics().QueryPosePending);
    LightPhysicsQueries::Results found;
    system.Queries().OverlapCircle({8, 0}, 0.2f, LayerMask::All(), found);
    EXPECT_TRUE(found.empty());
    system.SynchronizeQueries();
    system.Queries().OverlapCircle({8, 0}, 0.2f, LayerMask::All(), found);
    EXPECT_EQ(found.size(), 1u);
    Step();
    // 8 + 1 * 0.02: the teleport changes the place alone.
    EXPECT_EQ(ball.Transform().Position().x, 8.02f) << "the speed stays";
}

TEST_F(Physics, ForcesMoveDynamicBodiesByTheirMass) {
    LightBody2D& body = AddBody(AddCircle("ball", {0, 0}));
    body.SetMass(4);
    body.AddForce({2, 0}, LightForceMode::Impulse);
    // An impulse is divided by the mass: 2 / 4 = 0.5.
    EXPECT_EQ(body.LinearVelocity(), Vector2(0.5f, 0));
    body.SetMass(1);
    body.AddForce({2, 0});
    // A plain force acts for one step of 0.02 seconds: 0.5 + 2 / 1 * 0.02 = 0.54.
    EXPECT_FLOAT_EQ(body.LinearVelocity().x, 0.54f);
    // Too small to count. Had it been added, the speed would differ by about 17 float steps, and
    // EXPECT_FLOAT_EQ allows 4.
    body.AddForce({0.000001f, 0}, LightForceMode::Impulse);
    EXPECT_FLOAT_EQ(body.LinearVelocity().x, 0.54f);
    body.SetBodyType(LightBodyType::Kinematic);
    EXPECT_TRUE(body.Get<LightCollider2D>().IsStatic());
    // A kinematic body ignores forces but keeps the speed it had.
    body.AddForce({2, 0}, LightForceMode::Impulse);
    EXPECT_FLOAT_EQ(body.LinearVelocity().x, 0.54f);
    body.SetBodyType(LightBodyType::Dynamic);
    EXPECT_FALSE(body.Get<LightCollider2D>().IsStatic());
    body.SetMass(-1);
    EXPECT_EQ(body.Mass(), LightBody2D::MinMass);
}

TEST_F(Physics, ABodyWithoutAColliderSaysSoAndStaysOff) {
    // Has to exist before the body is added, or the message would be missed. The text says that a
    // body must be bound to exactly one of a collider and a composite collider.
    const LogCapture log;
    LightBody2D& body = Place("Ghost", {}).Add<LightBody2D>();
    EXPECT_FALSE(body.IsEnabled());
    EXPECT_TRUE(log.Has(LogType::Error,
                        "Ghost 的 LightBody2D 绑定非法，必须且只能绑定 attachedCollider 或 "
                        "attachedCompositeCollider 其中一个。"));
}

// A shield that turns with its bearer's transform but moves with the body.
TEST_F(Physics, AColliderOnAChildMovesWithTheBody) {
    AddSystem();
    LightCircleCollider2D& ball = AddCircle("ball", {0, 0});
    LightBody2D& body = AddBody(ball, {10, 0});
    body.Transform().SetAngle(90);
    auto& shield = Place("shield", {}, &ball.Object()).Add<LightBoxCollider2D>([&](LightBoxCollider2D& box) {
        box.Transform().SetLocalPosition({2, 0, 0});
        box.Transform().SetLocalAngle(30);
        box.BindOwnerBody(&body);
    });
    Step();
    // The step's contacts are found where the body has got to, before its transform follows.
    EXPECT_NEAR(shield.WorldCenter().x, 0.2f, 1e-4f);
    EXPECT_NEAR(shield.WorldCenter().y, 2, 1e-4f);
    EXPECT_NEAR(shield.WorldAxisX().x, std::cos(120 * kDegreesToRadians), 1e-4f);
}

// Like one that rides on a wagon's object but not on the wagon.
TEST_F(Physics, ABodyBelowAnotherOneStandsOnItsOwn) {
    AddSystem();
    LightCircleCollider2D& wagon = AddCircle("wagon", {0, 0});
    AddBody(wagon, {10, 0});
    auto& rider = Place("rider", {2, 3}, &wagon.Object()).Add<LightCircleCollider2D>();
    LightBody2D& body = AddBody(rider);
    Step(5);
    // The wagon goes 5 * 10 * 0.02 = 1. The rider's object hangs below it, yet must stay at 2 and
    // not be carried along to 3.
    EXPECT_NEAR(wagon.Transform().Position().x, 1, 1e-5f);
    EXPECT_NEAR(rider.Transform().Position().x, 2, 1e-5f);
    EXPECT_NEAR(body.Position().x, 2, 1e-5f);
}

// For a while both exist, when one scene follows another.
TEST_F(Physics, WithTwoSystemsTheLaterOneMovesTheBodies) {
    AddSystem();
    LightBody2D& body = AddBody(AddCircle("ball", {0, 0}), {1, 0});
    AddSystem();
    Step();
    // One step's way. If both systems moved the body it would be at 0.04.
    EXPECT_FLOAT_EQ(body.Position().x, 0.02f);
}

// ---- footprints

TEST(MergeCells, PrefersWideRectangles) {
    struct Case {
        const char* what;
        std::vector<Vector2> cells;
        std::vector<CompositeRect> rectangles;
    };
    // Rectangles are x, y, width and height, counted from the lowest cell, so a single cell at (3,
    // 3) gives (0, 0). A rectangle starts at the first free cell of the lowest row and takes width
    // before height: in "hook" that row is one wide, so it grows to a height of 2 and leaves (1,
    // 1) over. In the rounded case 0.5 becomes 0 and 1.5 becomes 2, which leaves a gap at 1.
    const Case cases[] = {
        {"one", {{3, 3}}, {{0, 0, 1, 1}}},
        {"block", {{0, 0}, {1, 0}, {0, 1}, {1, 1}}, {{0, 0, 2, 2}}},
        {"cup", {{0, 0}, {1, 0}, {2, 0}, {0, 1}, {2, 1}}, {{0, 0, 3, 1}, {0, 1, 1, 1}, {2, 1, 1, 1}}},
        {"hook", {{0, 0}, {0, 1}, {1, 1}}, {{0, 0, 1, 2}, {1, 1, 1, 1}}},
        {"rounded half to even", {{0, 0}, {0.5f, 0}, {1.5f, 0}}, {{0, 0, 1, 1}, {2, 0, 1, 1}}},
        {"none", {}, {}},
    };
    for (const Case& c : cases) EXPECT_EQ(MergeCells(MakeCellMatrix(c.cells)), c.rectangles) << c.what;
}

class TestFootprint : public Component, public IFootprint {
public:
    // False until Init runs, so the test can see that the composite had its cells built.
    bool isBuilt = false;
    bool HasCells() const override { return isBuilt; }
    void Init() override { isBuilt = true; }
};
class TestCell : public Component, public IFootprintCell {};

TEST_F(Physics, AFootprintCollidesAsItsRectangles) {
    LightPhysicsSystem& system = AddSystem();
    // Dormant, so that the cells and the composite are in place before anything wakes up.
    SceneObject& unit = world.CreateDormant("unit");
    unit.Transform().SetPosition({10, 0, 0});
    SceneObject& group = world.Create("cells", &unit);
    group.Add<TestFootprint>();
    // Three cells in an L: the lower two merge into one box and the upper one makes the second.
    for (const Vector2 cell : {Vector2{0, 0}, {1, 0}, {0, 1}}) {
        SceneObject& object = world.Create("cell", &group);
        object.Transform().SetLocalPosition(cell);
        object.Add<TestCell>();
    }
    auto& composite = unit.Add<LightCompositeCollider2D>();
    world.Wake(unit);
    // ASSERT, because the lines below index into the list.
    ASSERT_EQ(composite.RuntimeColliders().size(), 2u);
    EXPECT_TRUE(group.Get<TestFootprint>().isBuilt);
    EXPECT_EQ(composite.RuntimeColliders()[0]->CollisionMask(), LayerMask{Layers::kEnemy});
    // Cells are centred on their places, so the bounds reach half a cell past them: from 10 - 0.5
    // to 11 + 0.5, and from -0.5 to 1.5.
    EXPECT_EQ(composite.WorldBounds(), LightAABB::FromMinMax({9.5f, -0.5f}, {11.5f, 1.5f}));

    const Ref<LightBoxCollider2D> first = composite.RuntimeColliders()[0];
    composite.EnsureRuntimeColliders();
    EXPECT_EQ(composite.RuntimeColliders()[0], first) << "nothing is built twice";
    // Turning the unit turns its boxes.
    unit.Transform().SetAngle(90);
    LightPhysicsQueries::Results found;
    system.SynchronizeQueries();
    // A quarter turn takes the cell at (0, 1) to (-1, 0), which is (9, 0) in the world. Before the
    // turn nothing reached further left than 9.5.
    system.Queries().OverlapCircle({9, 0}, 0.1f, LayerMask::All(), found);
    EXPECT_EQ(found.size(), 1u);
    composite.SetRuntimeCollidersActive(false);
    EXPECT_EQ(system.ActiveColliderCount(), 0);
    composite.SetRuntimeCollidersActive(true);

    // As a body's collider it moves with it.
    auto& body = unit.Add<LightBody2D>([](LightBody2D& b) { b.SetLinearVelocity({0, 50}); });
    EXPECT_FALSE(composite.IsStatic());
    Step();
    EXPECT_NEAR(body.Position().y, 1, 1e-5f);
    // The second box is the single cell, at y = 0 after the turn; 50 * 0.02 brings it to 1.
    EXPECT_NEAR(composite.RuntimeColliders()[1]->WorldCenter().y, 1, 1e-4f);
    // The boxes must go with their unit, or they would stay behind in the system's count.
    world.Destroy(unit);
    Step();
    EXPECT_EQ(system.ActiveColliderCount(), 0);
}

}  // namespace
}  // namespace game
