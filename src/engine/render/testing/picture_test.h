#pragma once

#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/render/sprite.h"
#include "engine/render/testing/test_device.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace engine {

// Draws real pictures without a display:
//   class Stars : public PictureTest {};
//   TEST_F(Stars, AreYellow) { AddCamera(); …; EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), (Color32{255, 255,
//   0}), 2); }
// `Save("stars")` leaves the last picture in build/pictures for a look.
class PictureTest : public ::testing::Test {
protected:
    explicit PictureTest(int width = 640, int height = 360) {
        world_.Module<Screen>().SetSize(width, height);
        world_.Module<DrawSystem>().SetDevice(Device());
    }

    // An orthographic base camera at (0, 0, −10), tagged "MainCamera". The standard one shows 100 pixels per
    // unit.
    Camera& AddCamera(float halfHeight = 1.8f) {
        SceneObject& object = world_.Create("Camera");
        object.SetTag("MainCamera");
        object.Transform().SetPosition({0, 0, -10});
        Camera& camera = object.Add<Camera>();
        camera.halfHeight = halfHeight;
        camera.clearColor = Color::Black();
        return camera;
    }
    // A square of one colour, one unit wide; it lives as long as the test.
    Sprite& MakeSquare(const Color32& color = {}, int pixels = 8) {
        const std::vector<Color32> area(static_cast<std::size_t>(pixels * pixels), color);
        textures_.push_back(std::make_unique<Texture>("Square", pixels, pixels, area));
        const auto side = static_cast<float>(pixels);
        sprites_.push_back(std::make_unique<Sprite>(
            "Square", *textures_.back(), SpriteInfo{.rect = {0, 0, side, side}, .pixelsPerUnit = side}));
        return *sprites_.back();
    }

    // One frame, then its picture.
    const Bitmap& StepAndCapture(double seconds = 1.0 / 60) {
        world_.Step(seconds);
        return picture_ = world_.Module<DrawSystem>().Capture();
    }
    // Of the last captured picture, from its bottom left.
    Color32 Pixel(int x, int y) const { return picture_.At(x, y); }
    Color32 PixelAfterStep(int x, int y) { return StepAndCapture().At(x, y); }
    void Save(const std::string& name) const {
        std::filesystem::create_directories("build/pictures");
        picture_.Save("build/pictures/" + name + ".png");
    }

    static GraphicsDevice* Device() { return TestDevice(); }

    std::vector<std::unique_ptr<Texture>> textures_;
    std::vector<std::unique_ptr<Sprite>> sprites_;
    std::vector<std::unique_ptr<Material>> materials_;
    World world_;
    Bitmap picture_;
};

inline ::testing::AssertionResult IsColorNear(Color32 actual, Color32 expected, int tolerance) {
    const auto isNear = [&](int a, int b) { return std::abs(a - b) <= tolerance; };
    if (isNear(actual.r, expected.r) && isNear(actual.g, expected.g) && isNear(actual.b, expected.b))
        return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure()
           << "(" << int{actual.r} << ", " << int{actual.g} << ", " << int{actual.b} << ") instead of ("
           << int{expected.r} << ", " << int{expected.g} << ", " << int{expected.b} << ")";
}
#define EXPECT_COLOR_NEAR(actual, expected, tolerance) \
    EXPECT_TRUE(::engine::IsColorNear(actual, expected, tolerance))

}  // namespace engine
