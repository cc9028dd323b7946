#include "engine/render/virtual_camera.h"
#include "engine/scene/object.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

void ExpectNear(Vector3 actual, Vector3 expected, float tolerance) {
    EXPECT_NEAR(actual.x, expected.x, tolerance);
    EXPECT_NEAR(actual.y, expected.y, tolerance);
    EXPECT_NEAR(actual.z, expected.z, tolerance);
}

class CameraTest : public ::testing::Test {
protected:
    CameraTest() {
        SceneObject& object = world_.Create("Camera");
        object.SetTag("MainCamera");
        object.Transform().SetPosition({3, 4, -10});
        camera_ = &object.Add<Camera>();
        camera_->halfHeight = 5.4f;
    }
    World world_;
    Camera* camera_;
};

TEST_F(CameraTest, ConvertsBetweenWorldScreenAndViewport) {
    ExpectNear(camera_->WorldToScreen({3, 4, 0}), {960, 540, 10}, 1e-3f);
    ExpectNear(camera_->WorldToScreen({4, 3, 0}), {1060, 440, 10}, 1e-3f);
    ExpectNear(camera_->WorldToViewport({3, 9.4f, -11}), {0.5f, 1, -1}, 1e-5f);
    // The half height counts at once.
    camera_->halfHeight = 6.4f;
    ExpectNear(camera_->WorldToScreen({3, 10.4f, 0}), {960, 1080, 10}, 1e-2f);

    struct Case {
        const char* what;
        Rect viewport;
        float degrees;
        bool isOrthographic;
    };
    for (const Case& c :
         {Case{"plain", {0, 0, 1, 1}, 0, true}, Case{"bars", {0.1f, 0.2f, 0.7f, 0.6f}, 0, true},
          Case{"turned", {0, 0, 1, 1}, 30, true}, Case{"perspective", {0, 0.125f, 1, 0.75f}, 0, false}}) {
        SCOPED_TRACE(c.what);
        camera_->viewport = c.viewport;
        camera_->isOrthographic = c.isOrthographic;
        camera_->Transform().SetAngle(c.degrees);
        ExpectNear(camera_->ScreenToWorld(camera_->WorldToScreen({1, 2, 0.5f})), {1, 2, 0.5f}, 1e-4f);
        // The matrices that pictures are drawn with agree.
        const Vector3 clip =
            (camera_->ProjectionMatrix() * camera_->ViewMatrix()).MultiplyPoint({1, 2, 0.5f});
        if (!c.isOrthographic) continue;
        const Vector3 point = camera_->WorldToViewport({1, 2, 0.5f});
        EXPECT_NEAR(clip.x, point.x * 2 - 1, 1e-5f);
        EXPECT_NEAR(clip.y, point.y * 2 - 1, 1e-5f);
        Vector3 ground;
        ASSERT_TRUE(TryHitGround(camera_->ScreenRay(camera_->WorldToScreen({1, 2, 0}).XY()), ground));
        ExpectNear(ground, {1, 2, 0}, 1e-4f);
    }
}

TEST_F(CameraTest, StraightRaysHaveNoSidewaysPart) {
    const Ray ray = camera_->ScreenRay({123, 456});
    EXPECT_EQ(ray.direction, (Vector3{0, 0, 1}));
    Vector3 point;
    EXPECT_FALSE(TryHitGround({{0, 0, 5}, {0, 0, 1}}, point)) << "behind";
    EXPECT_FALSE(TryHitGround({{0, 0, -5}, {1, 0, 0}}, point)) << "beside";
}

TEST_F(CameraTest, LookUpsFollowLiveCameras) {
    Cameras& cameras = world_.Module<Cameras>();
    EXPECT_EQ(cameras.Main(), camera_);
    SceneObject& upper = world_.Create("UpperCamera");
    Camera& overlay = upper.Add<Camera>();
    overlay.kind = CameraKind::Overlay;
    overlay.depth = -5;
    EXPECT_EQ(cameras.Live(), (std::vector<Camera*>{&overlay, camera_}));
    camera_->Object().SetActive(false);
    EXPECT_EQ(cameras.Main(), nullptr);
}

TEST(Confiners, KeepTheViewInside) {
    const Confiner band{.polygon = {{20, 13}, {-20, 13}, {-20, -4}, {20, -4}}, .maxWindow = 7.5f};
    EXPECT_EQ(band.Confine({0, 100}, 7.5f, 1), (Vector2{0, 5.5f}));
    EXPECT_EQ(band.Confine({0, -100}, 9, 1), (Vector2{0, 3.5f})) << "the window is at most 7.5 high";
    EXPECT_EQ(band.Confine({30, 4}, 7.5f, 16.0f / 9), (Vector2{20 - 7.5f * 16 / 9, 4}));
    EXPECT_EQ(band.Confine({7, 4}, 7.5f, 3), (Vector2{0, 4})) << "too narrow: the middle";
}

class VirtualCameraTest : public CameraTest {
protected:
    VirtualCameraTest() : brain_(camera_->Object().Add<CameraBrain>()) {
        brain_.defaultBlend = {1, BlendEase::Linear};
    }
    VirtualCamera& AddShot(float x, float halfHeight) {
        SceneObject& object = world_.Create("Shot");
        object.Transform().SetPosition({x, 0, -10});
        VirtualCamera& shot = object.Add<VirtualCamera>();
        shot.halfHeight = halfHeight;
        return shot;
    }
    float X() const { return camera_->Transform().Position().x; }
    CameraBrain& brain_;
};

TEST_F(VirtualCameraTest, InterruptedBlendDoesNotJumpWhileTimeStands) {
    AddShot(0, 5);
    world_.Step(0.1);
    EXPECT_EQ(X(), 0) << "the first shot is a cut";
    world_.Clock().SetTimeScale(0);
    VirtualCamera& a = AddShot(10, 7);
    for (int i = 0; i < 5; ++i) world_.Step(0.1);
    EXPECT_NEAR(X(), 5, 1e-4f);
    EXPECT_NEAR(camera_->halfHeight, 6, 1e-4f);
    AddShot(-20, 5);
    world_.Step(0.001);
    EXPECT_NEAR(X(), 5, 0.1f);
    EXPECT_TRUE(brain_.IsBlending());
    for (int i = 0; i < 10; ++i) world_.Step(0.1);
    EXPECT_FALSE(brain_.IsBlending());
    EXPECT_EQ(X(), -20);
    EXPECT_NE(brain_.Current(), &a);
}

TEST_F(VirtualCameraTest, AShotThatInterruptsAnotherTakesOverItsSpeed) {
    brain_.defaultBlend = {1, BlendEase::EaseInOut};
    AddShot(0, 5);
    world_.Step(0.02);
    const auto step = [this] {
        const float before = X();
        world_.Step(0.02);
        return X() - before;
    };
    AddShot(10, 5);
    float speed = 0;
    for (int i = 0; i < 30; ++i) speed = step();
    AddShot(11, 5);
    for (int i = 0; i < 60; ++i) {
        const float next = step();
        EXPECT_NEAR(next, speed, 0.02f);
        EXPECT_GE(next, -1e-4f) << "turned back";
        speed = next;
    }
    EXPECT_EQ(X(), 11);
}

TEST_F(VirtualCameraTest, FollowsAndStandsStillWhenItsTargetIsGone) {
    SceneObject& player = world_.Create("Player");
    VirtualCamera& shot = AddShot(0, 5);
    shot.follow = player.Transform();
    player.Transform().SetPosition({7, 8, 5});
    world_.Step(0.1);
    EXPECT_EQ(camera_->Transform().Position(), (Vector3{7, 8, -10}));
    world_.DestroyNow(player);
    world_.Step(0.1);
    EXPECT_EQ(camera_->Transform().Position(), (Vector3{7, 8, -10}));
    // None enabled: nothing changes.
    shot.SetEnabled(false);
    camera_->Transform().SetPosition({1, 1, -10});
    world_.Step(0.1);
    EXPECT_EQ(X(), 1);
}

TEST_F(VirtualCameraTest, JoltEndsWhereItBegan) {
    AddShot(1, 5);
    CameraImpulses& impulses = world_.Module<CameraImpulses>();
    impulses.ignoresTimeScale = true;
    impulses.Emit({2, 0, 0}, 0.4f);
    world_.Clock().SetTimeScale(0);
    world_.Step(0.2);
    EXPECT_NEAR(X(), 3, 1e-3f);
    world_.Step(0.2);
    EXPECT_EQ(X(), 1);
}

TEST_F(VirtualCameraTest, HookMayTurnABlendIntoACut) {
    const Subscription hook = CameraBrain::Blending().Subscribe(
        [](CameraBlend blend, VirtualCamera* from, VirtualCamera*, CameraBrain&) {
            return from ? CameraBlend{0, blend.ease} : blend;
        });
    AddShot(0, 5);
    world_.Step(0.1);
    AddShot(10, 5);
    world_.Step(0.1);
    EXPECT_EQ(X(), 10);
    EXPECT_FALSE(brain_.IsBlending());
}

}  // namespace
}  // namespace engine
