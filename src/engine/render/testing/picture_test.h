#pragma once

#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/scene/world.h"

#include <gtest/gtest.h>

namespace engine {

// Draws real pictures without a display:
//   class Stars : public PictureTest {};
//   TEST_F(Stars, AreYellow) { AddCamera(); …; EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), (Color32{255, 255, 0, 255}), 2); }
// `Save("name")` writes the last picture to /tmp for a look.
class PictureTest : public ::testing::Test {
protected:
    explicit PictureTest(int width = 640, int height = 360);
    ~PictureTest() override;

    // An orthographic base camera at (0, 0, −10), tagged "MainCamera".
    Camera& AddCamera(float halfHeight = 1.8f);
    // A square of one colour; it lives as long as the test.
    Sprite& MakeSquare(const Color32& color = {}, int pixels = 8, float pixelsPerUnit = 8);
    // One frame, then its picture.
    const Image& StepAndCapture(double seconds = 1.0 / 60);
    // Of the last captured picture, from its bottom left.
    Color32 Pixel(int x, int y) const { return picture_.At(x, y); }
    Color32 PixelAfterStep(int x, int y) { return StepAndCapture().At(x, y); }
    void Save(const std::string& name) const;

    // One context serves all tests of the program. Null on a machine that can't draw at all.
    static GraphicsDevice* Device();

    std::vector<std::unique_ptr<Texture>> textures_;
    std::vector<std::unique_ptr<Sprite>> sprites_;
    World world_;
    Image picture_;
};

::testing::AssertionResult IsColorNear(Color32 actual, Color32 expected, int tolerance);
#define EXPECT_COLOR_NEAR(actual, expected, tolerance) \
    EXPECT_TRUE(::engine::IsColorNear(actual, expected, tolerance))

}  // namespace engine
