/*
 * Checks canvases from the outside: their scale on different screens, the way from world to screen
 * to rectangle and back, group switches, whole pixel edges and the notice before drawing. Each
 * test builds a small scene with the fixture's helpers. Where places or meshes matter it calls
 * Step after a change and before reading, since they are brought up to date there; group values
 * are read directly from CanvasGroup::Above and need no step.
 */
#include "engine/ui/canvas/canvas.h"

#include "engine/render/draw_system.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/ui_fixture.h"

namespace engine {
namespace {

using CanvasTest = UiFixture;

struct ScalerCase {
    int width, height;
    ScreenMatch screenMatch;
    float match;
    float factor;
};

TEST_F(CanvasTest, ScalesTheReferenceToTheScreen) {
    // 1024 / 1920 is 0.5333 and 768 / 1080 is 0.7111. Expand takes the smaller, Shrink the larger,
    // and a match of 0.5 their geometric mean, 0.6158.
    const ScalerCase cases[] = {
        {1920, 1080, ScreenMatch::Expand, 0, 1},
        {1024, 768, ScreenMatch::Expand, 0, 0.533333f},
        {1024, 768, ScreenMatch::MatchWidthOrHeight, 0.5f, 0.615840f},
        {1024, 768, ScreenMatch::MatchWidthOrHeight, 0, 0.533333f},
        {1024, 768, ScreenMatch::Shrink, 0, 0.711111f},
    };
    Canvas& canvas = AddCanvas();
    auto& scaler = canvas.Object().Add<CanvasScaler>();
    // One canvas goes through all cases, so changes of screen and settings on a living canvas are
    // tested too.
    for (const ScalerCase& c : cases) {
        world_.Module<Screen>().SetSize(c.width, c.height);
        scaler.SetValues(
            {.mode = ScaleMode::ScaleWithScreen, .screenMatch = c.screenMatch, .match = c.match});
        Step();
        EXPECT_NEAR(canvas.ScaleFactor(), c.factor, 1e-4f);
        const Vector2 size = canvas.Transform().TryRect()->Size();
        // Units times pixels per unit must give the screen back: at 0.5333 the canvas is 1920
        // units wide, which is 1024 pixels.
        EXPECT_NEAR(size.x * c.factor, static_cast<float>(c.width), 0.5f);
        // World x and y are pixels.
        EXPECT_NEAR(canvas.Transform().TryRect()->WorldCorners()[2].y, static_cast<float>(c.height), 0.1f);
    }
}

// A shop's offer is a world sprite under a slot, scaled by 67.
TEST_F(CanvasTest, CameraCanvasStandsBeforeItsCameraAsAnObject) {
    world_.Module<Screen>().SetSize(1920, 1080);
    Camera& camera = AddCamera(5.4f);
    Canvas& canvas = AddCanvas(CanvasMode::Camera);
    canvas.Object().Add<CanvasScaler>().SetValues(
        {.mode = ScaleMode::ScaleWithScreen, .screenMatch = ScreenMatch::Expand});
    canvas.SetCamera(camera);
    SceneObject& slot = AddRect(canvas.Object(), "Slot", {300, 200, 100, 100});
    SceneObject& offer = world_.Create("Offer", &slot);
    offer.Transform().SetLocalScale({67, 67, 67});
    Step();
    // The camera sees 10.8 world units over 1080 pixels and the factor is 1, so a canvas unit is
    // 0.01 and the offer 67 times that, 0.67.
    EXPECT_NEAR(canvas.Transform().WorldScale().x, 0.01f, 1e-6f);
    EXPECT_NEAR(offer.Transform().WorldScale().x, 0.67f, 1e-5f);
    const Vector2 before = WorldToScreen(&camera, offer.Transform().Position());
    EXPECT_NEAR(before.x, 300, 0.01f);
    EXPECT_NEAR(before.y, 200, 0.01f);

    // Zoomed out it keeps its place and its share of the screen.
    camera.halfHeight = 6.4f;
    camera.Transform().SetPosition({3, -2, -10});
    Step();
    const Vector2 after = WorldToScreen(&camera, offer.Transform().Position());
    EXPECT_NEAR(after.x, 300, 0.01f);
    EXPECT_NEAR(after.y, 200, 0.01f);
    // The canvas grows with the view: at 6.4 the offer's scale is 67 * 12.8 / 1080 = 0.794, and
    // 0.794 / 6.4 is the same 0.124 as 0.67 / 5.4.
    EXPECT_NEAR(offer.Transform().WorldScale().x / camera.halfHeight, 0.67f / 5.4f, 1e-5f);
}

// Takes a known point of a turned rectangle to the world, on to the screen and back, for two
// screen shapes and all three modes. The part is turned against its canvas, so a conversion that
// leaves out a rotation would miss the point.
TEST_F(CanvasTest, PointsGoFromTheWorldToTheScreenToARectangleAndBack) {
    Camera& camera = AddCamera(5.4f);
    for (const Vector2Int size : {Vector2Int{1920, 1080}, Vector2Int{800, 900}})
        for (const CanvasMode mode : {CanvasMode::Overlay, CanvasMode::Camera, CanvasMode::World}) {
            world_.Module<Screen>().SetSize(size.x, size.y);
            // Bars at the sides.
            camera.viewport = {0.1f, 0.2f, 0.8f, 0.6f};
            Canvas& canvas = AddCanvas(mode);
            canvas.SetCamera(camera);
            if (mode == CanvasMode::World) {
                canvas.Transform().SetPosition({1, 2, 0});
                canvas.Transform().SetAngle(30);
                canvas.Transform().SetLocalScale({0.01f, 0.01f, 0.01f});
            }
            SceneObject& part = AddRect(canvas.Object(), "Part", {10, 20, 80, 40});
            part.Transform().SetLocalAngle(20);
            Step();
            const RectTransform& rect = *part.Transform().TryRect();
            const Vector3 world = part.Transform().PointToWorld({12, 34, 0});
            Camera* const seenBy = CameraOf(part.Transform());
            // An overlay canvas is seen by no camera; the null is then handed on to the
            // conversions as it is.
            EXPECT_EQ(seenBy == nullptr, mode == CanvasMode::Overlay);
            Vector2 local;
            ASSERT_TRUE(ScreenToLocal(rect, WorldToScreen(seenBy, world), seenBy, local));
            EXPECT_NEAR(local.x, 12, 0.01f);
            EXPECT_NEAR(local.y, 34, 0.01f);
            EXPECT_TRUE(ContainsScreenPoint(rect, WorldToScreen(seenBy, world), seenBy));
            // The part spans 80 by 40 from its own origin, so (12, 34) is inside and (-1, 5) one
            // unit beyond its left edge.
            EXPECT_FALSE(ContainsScreenPoint(
                rect, WorldToScreen(seenBy, part.Transform().PointToWorld({-1, 5, 0})), seenBy));
        }
}

TEST_F(CanvasTest, GroupsMultiplyAlphaAndShareTheirSwitches) {
    Canvas& canvas = AddCanvas();
    SceneObject& outer = AddRect(canvas.Object(), "Outer", {0, 0, 100, 100});
    SceneObject& inner = AddRect(outer, "Inner", {0, 0, 100, 100});
    auto& a = outer.Add<CanvasGroup>();
    auto& b = inner.Add<CanvasGroup>();
    a.SetAlpha(0.5f);
    b.SetAlpha(0.5f);
    a.SetBlocksPointer(false);
    // 0.5 * 0.5 from both groups. The outer one alone turns the pointer off, which is enough for
    // the inner object.
    EXPECT_FLOAT_EQ(CanvasGroup::Above(inner).alpha, 0.25f);
    EXPECT_FALSE(CanvasGroup::Above(inner).blocksPointer);
    EXPECT_TRUE(CanvasGroup::Above(inner).isInteractable);
    b.SetIgnoresParents(true);
    // The inner group still counts for itself, but the outer 0.5 and its pointer switch no longer
    // do.
    EXPECT_FLOAT_EQ(CanvasGroup::Above(inner).alpha, 0.5f);
    EXPECT_TRUE(CanvasGroup::Above(inner).blocksPointer);
}

TEST_F(CanvasTest, PixelPerfectPicturesHaveWholeEdges) {
    world_.Module<Screen>().SetSize(1024, 768);
    Canvas& canvas = AddCanvas();
    canvas.Object().Add<CanvasScaler>().SetValues(
        {.mode = ScaleMode::ScaleWithScreen, .screenMatch = ScreenMatch::Expand});
    canvas.SetPixelPerfect(true);
    Image& image = AddImage(canvas.Object(), "Image", {33, 47, 101, 59});
    // Vertices are in the picture's own units; taken to the world of this canvas they are pixels.
    const auto isWhole = [&](const Vertex& vertex) {
        const Vector3 pixel = image.Transform().PointToWorld(vertex.position);
        return std::fabs(pixel.x - std::round(pixel.x)) < 0.01f &&
               std::fabs(pixel.y - std::round(pixel.y)) < 0.01f;
    };
    // The factor is 0.5333, so a left edge at 33 would fall on pixel 17.6 and one at 34.3 on
    // 18.29. The second pass only moves the picture, and its edges must be whole again without a
    // change of size.
    for (const float x : {33.0f, 34.3f}) {
        image.Rect().SetAnchoredPosition({x, 47});
        Step();
        world_.Module<DrawSystem>().beforePicture.RaiseLogged();
        for (const Vertex& vertex : image.Mesh().Vertices()) EXPECT_TRUE(isWhole(vertex)) << x;
    }
}

TEST_F(CanvasTest, PreDrawListenersChangeTheSameFrameAndAreToldOnce) {
    Canvas& canvas = AddCanvas();
    Image& panel = AddImage(canvas.Object(), "Panel", {0, 0, 10, 10});
    int notices = 0;
    // The listener resizes the panel while the canvases are being updated; its mesh must show 50,
    // not 10, after the same step.
    world_.Module<Canvases>().preDraw.Add(&canvas, [&] {
        ++notices;
        panel.Rect().SetSizeDelta({50, 20});
    });
    Step();
    EXPECT_EQ(notices, 1);
    EXPECT_FLOAT_EQ(panel.Mesh().Vertices()[2].position.x, 50);
    // Nothing has changed since the step, so a second update has no reason to tell the listener
    // again.
    world_.Module<Canvases>().UpdateAll();
    EXPECT_EQ(notices, 1);
}

}  // namespace
}  // namespace engine
