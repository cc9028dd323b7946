/*
 * Draws a square with registered shaders and judges them by the log and by a pixel. The fixture
 * brings the camera and the sprite, and each test gives the renderer a material of its own before
 * it steps the world.
 */
#include "engine/base/log.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/testing/picture_test.h"

namespace engine {
namespace {

REGISTER_SHADER(WithSpriteEffects({.name = "Test/SwappedSprite",
                                   .fragment = "vec4 Shade() { return ShadeSprite().bgra; }"}));

class Shaders : public PictureTest {
protected:
    Shaders() {
        AddCamera();
        renderer_.SetSprite(&MakeSquare());
    }
    SpriteRenderer& renderer_ = world_.Create("Square").Add<SpriteRenderer>();
};

TEST_F(Shaders, AllCompileWithoutAndWithTheirEffects) {
    for (Shader* shader : Shader::All()) {
        const LogCapture log;
        Material material(*shader);
        renderer_.SetSharedMaterial(material);
        StepAndCapture();
        // The second drawing has all switches set, so the code behind them is compiled as well.
        for (const PropertyId id : shader->SwitchIds()) material.SetFloat(id, 0.375f);
        StepAndCapture();
        for (const LogEntry& entry : log.Entries()) ADD_FAILURE() << entry.message;
    }
}

TEST_F(Shaders, ARegisteredOneSharesTheEffectsOfSprites) {
    Material material(*Shader::Find("Test/SwappedSprite"));
    material.SetColor(PropertyIdOf("_BlendColor"), {1, 0, 0, 1});
    material.SetFloat(PropertyIdOf("_BlendAmount"), 1);
    renderer_.SetSharedMaterial(material);
    // The blend turns the square red within ShadeSprite, and ".bgra" then swaps red and blue.
    EXPECT_COLOR_NEAR(PixelAfterStep(320, 180), (Color32{0, 0, 255}), 1);
}

}  // namespace
}  // namespace engine
