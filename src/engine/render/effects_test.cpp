/*
 * Plays trails, lines and particle systems in a small world with hand-picked time steps, then
 * checks live counts, positions and single pixels. The pixel checks share one scale: about 100
 * pixels to a unit, with the world's origin at pixel (320, 180). The last test needs no world and
 * takes particle values through JSON and back.
 */
#include "engine/registry/register.h"
#include "engine/render/line_renderer.h"
#include "engine/render/particle_system.h"
#include "engine/render/testing/picture_test.h"
#include "engine/render/trail_renderer.h"
#include "engine/render/values.h"

namespace engine {
namespace {

constexpr Color32 kWhite{255, 255, 255, 255}, kBlack{0, 0, 0, 255};

class EffectTest : public PictureTest {
protected:
    // With no rate and no start speed, particles come only from what a test asks for and stay
    // where they are born unless given a velocity.
    ParticleSystem& AddParticles() {
        ParticleSystem& system = world_.Create("Smoke").Add<ParticleSystem>();
        system.rate = 0;
        system.startSpeed = 0;
        return system;
    }
};

TEST_F(EffectTest, PooledTrailDrawsNoStreakFromItsParkingPlace) {
    AddCamera();
    SceneObject& bullet = world_.Create("Bullet");
    bullet.SetActive(false);
    bullet.Transform().SetPosition({0, -10000, 0});
    TrailRenderer& trail = bullet.Add<TrailRenderer>();
    // A step while the bullet is parked and inactive gives the trail its chance to record the far
    // point wrongly.
    world_.Step(0.1);
    bullet.SetActive(true);
    trail.isEmitting = true;
    bullet.Transform().SetPosition({0, 1, 0});
    StepAndCapture(0.1);
    EXPECT_EQ(trail.PointCount(), 1);
    bullet.Transform().SetPosition({2, 1, 0});
    // Pixel (450, 280) is about (1.3, 1), on the new stretch from x = 0 to 2. Pixel (320, 100) is
    // about (0, -0.8), where a streak from the parking place would run.
    EXPECT_COLOR_NEAR(PixelAfterStep(450, 280), kWhite, 0);
    EXPECT_COLOR_NEAR(Pixel(320, 100), kBlack, 0);
    // Switched off it ages out, and a later start draws no streak either.
    trail.isEmitting = false;
    // 30 steps of 0.2 make 6 seconds, which must outlast the trail's last point.
    for (int i = 0; i < 30; ++i) world_.Step(0.2);
    EXPECT_EQ(trail.PointCount(), 0);
    trail.isEmitting = true;
    bullet.Transform().SetPosition({-2, 1, 0});
    world_.Step(0.1);
    EXPECT_EQ(trail.PointCount(), 1);
}

TEST_F(EffectTest, LinesBendAndClose) {
    AddCamera();
    LineRenderer& line = world_.Create("Line").Add<LineRenderer>();
    line.SetWidths(0.2f, 0.2f);
    const Vector3 square[] = {{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}};
    // Four points in an open line give three edges: bottom, right and top. The left edge, at pixel
    // x = 220, appears only once the line is closed.
    line.SetPoints(square);
    EXPECT_COLOR_NEAR(PixelAfterStep(420, 180), kWhite, 0);
    EXPECT_COLOR_NEAR(Pixel(220, 180), kBlack, 0);
    line.SetClosed(true);
    EXPECT_COLOR_NEAR(PixelAfterStep(220, 180), kWhite, 0);
    // One point spans no edge, so even the right side must vanish.
    line.SetPointCount(1);
    EXPECT_COLOR_NEAR(PixelAfterStep(420, 180), kBlack, 0);
}

TEST_F(EffectTest, ParticlesLiveAsLongAsTheyAreTold) {
    ParticleSystem& system = AddParticles();
    system.startLife = 1;
    system.rate = 10;
    // After 5 seconds, births at 10 a second and a life of 1 second balance at about 10. The
    // tolerance of 1 covers a particle on the border between two steps.
    for (int i = 0; i < 50; ++i) world_.Step(0.1);
    EXPECT_NEAR(system.LiveCount(), 10, 1);
    system.StopEmitting();
    // Stopping ends births only; the system counts as playing until its last particle dies, within
    // the next 1.1 seconds.
    EXPECT_TRUE(system.IsPlaying());
    for (int i = 0; i < 11; ++i) world_.Step(0.1);
    EXPECT_EQ(system.LiveCount(), 0);
    EXPECT_FALSE(system.IsPlaying());
}

TEST_F(EffectTest, BurstsComeOncePerCycleAndCountsAreReadable) {
    ParticleSystem& system = AddParticles();
    system.duration = 1;
    system.startLife = 100;
    // One cycle yields 3 at time 0, 2 at 0.5 and 2 at 0.75, so 7 in all. The long life keeps them
    // countable: 7 at 0.9 seconds, 14 at 1.9.
    system.bursts = {{.time = 0, .minCount = 3, .maxCount = 3},
                     {.time = 0.5f, .minCount = 2, .maxCount = 2, .cycles = 2, .interval = 0.25f}};
    world_.Step(0.1);
    EXPECT_EQ(system.LiveCount(), 3);
    for (int i = 0; i < 8; ++i) world_.Step(0.1);
    EXPECT_EQ(system.LiveCount(), 7);
    for (int i = 0; i < 10; ++i) world_.Step(0.1);
    EXPECT_EQ(system.LiveCount(), 14);
    system.isLooping = false;
    for (int i = 0; i < 10; ++i) world_.Step(0.1);
    EXPECT_FALSE(system.IsEmitting());
}

TEST_F(EffectTest, EmitsOnDemandWithOverridesUpToTheMaximum) {
    ParticleSystem& system = AddParticles();
    system.emits = false;
    system.maxParticles = 5;
    system.simulatesInWorld = true;
    system.Emit(2, {.position = Vector3{3, 4, 0}, .velocity = Vector3{1, 0, 0}, .color = Color{1, 0, 0, 1}});
    // Two are alive and the maximum is 5, so only 3 of these 10 are born. Index 4 therefore
    // belongs to this call and has the default colour.
    system.Emit(10);
    ASSERT_EQ(system.LiveCount(), 5);
    EXPECT_EQ(system.Particles()[0].startColor, (Color{1, 0, 0, 1}));
    world_.Step(0.1);
    EXPECT_NEAR(system.Particles()[0].position.x, 3.1f, 1e-5f);
    EXPECT_EQ(system.Particles()[4].startColor, Color::White());
    // Deactivating drops the live particles, and activating starts the system again.
    system.Object().SetActive(false);
    EXPECT_EQ(system.LiveCount(), 0);
    system.Object().SetActive(true);
    EXPECT_TRUE(system.IsPlaying());
}

TEST_F(EffectTest, UnscaledParticlesMoveWhileTimeStands) {
    ParticleSystem& still = AddParticles();
    ParticleSystem& moving = AddParticles();
    moving.usesUnscaledTime = true;
    for (ParticleSystem* system : {&still, &moving}) system->Emit(1, {.velocity = Vector3{0, 1, 0}});
    world_.Clock().SetTimeScale(0);
    world_.Step(0.1);
    EXPECT_EQ(still.Particles()[0].position.y, 0);
    EXPECT_NEAR(moving.Particles()[0].position.y, 0.1f, 1e-5f);
}

TEST_F(EffectTest, SheetPicturesAreReadFromTheUpperLeft) {
    AddCamera();
    // Two rows of two: red, green / blue, white; row 0 is the lower one.
    const Color32 pixels[] = {{0, 0, 255, 255}, kWhite, {255, 0, 0, 255}, {0, 255, 0, 255}};
    textures_.push_back(
        std::make_unique<Texture>("Sheet", 2, 2, pixels, TextureOptions{.filter = TextureFilter::Point}));
    Sprite sheet("Sheet", *textures_.back(), {.rect = {0, 0, 2, 2}});
    ParticleSystem& system = AddParticles();
    system.SetSprite(sheet);
    system.sheetColumns = system.sheetRows = 2;
    // Four cells over a life of 4 give each about one second. The two steps of 0.25 before the
    // loop place the first check well inside the first cell.
    system.startLife = 4;
    system.Emit(1);
    const Color32 expected[] = {{255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, kWhite};
    world_.Step(0.25);
    world_.Step(0.25);
    for (const Color32& color : expected) {
        EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), color, 0);
        for (int i = 0; i < 4; ++i) world_.Step(0.25);
    }
}

TEST(ParticleValues, ReadAndWrite) {
    struct Case {
        const char* text;
        float least, most;
    };
    // The curve rises to 3, yet the expected bounds are 1 and 2: they come from "from" and "to",
    // not from the curve's keys.
    for (const Case& c :
         {Case{"2", 2, 2}, Case{"[1,3]", 1, 3}, Case{R"({"from":1,"to":2,"curve":[[0,0],[1,3]]})", 1, 2}}) {
        ParticleValue value;
        ASSERT_TRUE(ValueTrait<ParticleValue>::Read(value, ParseJson(c.text))) << c.text;
        EXPECT_EQ(value.min, c.least);
        EXPECT_EQ(value.max, c.most);
        ParticleValue again;
        ASSERT_TRUE(ValueTrait<ParticleValue>::Read(again, ValueTrait<ParticleValue>::Write(value)));
        EXPECT_EQ(again, value);
    }
    ParticleValue value = 7;
    // A failed read must leave the old value alone, hence the 7 afterwards.
    EXPECT_FALSE(ValueTrait<ParticleValue>::Read(value, ParseJson("\"much\"")));
    EXPECT_EQ(value.Max(), 7);
}

}  // namespace
}  // namespace engine
