// Pictures of the interface, pixel by pixel.

#include "engine/render/sprite_renderer.h"
#include "engine/render/testing/picture_test.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/graphics/raw_image.h"

namespace engine {
namespace {

constexpr Color32 kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kBlack{0, 0, 0};

// Each picture is 200 × 100 pixels, with one camera and one canvas. Tests add images under that
// canvas, step and capture, then compare single pixels counted from the lower left corner.
class GraphicsTest : public PictureTest {
protected:
    GraphicsTest() : PictureTest(200, 100) {
        AddCamera(5);
        canvas_ = &world_.Create("Canvas");
        canvas_->Add<Canvas>();
    }
    // Anchors and pivot all sit at the parent's lower left corner, so `place` is measured from
    // there: {20, 20, 10, 10} inside a panel at (10, 10) covers 30 to 40 both ways. Without a
    // parent the image goes under the canvas.
    Image& Add(Rect place, const Color& color = Color::White(), SceneObject* parent = nullptr) {
        SceneObject& object = world_.Create("Image", parent ? parent : canvas_);
        object.Transform().MakeRect().SetAll({0, 0}, {0, 0}, {0, 0}, place.Min(), place.Size());
        Image& image = object.Add<Image>();
        image.SetColor(color);
        return image;
    }
    // 12 × 12 pixels: a red frame, 4 wide, round a green middle; the lower left corner is blue.
    Sprite& FramedSprite() {
        // Rows run from the bottom up, so index y * 12 + x with small x and y is the lower left
        // corner.
        std::vector<Color32> pixels(144, kRed);
        for (std::size_t y = 4; y < 8; ++y)
            for (std::size_t x = 4; x < 8; ++x) pixels[y * 12 + x] = kGreen;
        for (std::size_t y = 0; y < 4; ++y)
            for (std::size_t x = 0; x < 4; ++x) pixels[y * 12 + x] = kBlue;
        // Point filtering keeps neighbouring colours from blending when the sprite is stretched,
        // which the tight colour tolerance needs. The fixture owns the texture and the sprite, as
        // the sprite is built from a reference to the texture.
        textures_.push_back(std::make_unique<Texture>("Frame", 12, 12, pixels,
                                                      TextureOptions{.filter = TextureFilter::Point}));
        sprites_.push_back(std::make_unique<Sprite>(
            "Frame", *textures_.back(), SpriteInfo{.rect = {0, 0, 12, 12}, .border = {4, 4, 4, 4}}));
        return *sprites_.back();
    }
    SceneObject* canvas_ = nullptr;
};

struct KindCase {
    const char* name;
    std::function<void(Image&)> change;
    // Pixels of an image at (20, 20), 60 × 60.
    struct {
        int x, y;
        Color32 color;
    } pixels[4];
};

TEST_F(GraphicsTest, ImagesShowTheirSpriteInEachKind) {
    // Simple stretches 12 pixels over 60, so a sprite pixel is 5 wide: x = 45 falls in column 5, y
    // = 25 in row 1, which is the red frame. Sliced keeps the frame 4 wide, so the green middle
    // already starts at 24.
    const KindCase cases[] = {
        {"simple", [](Image&) {}, {{25, 25, kBlue}, {45, 25, kRed}, {50, 50, kGreen}, {75, 75, kRed}}},
        {"sliced",
         [](Image& i) { i.SetKind(ImageKind::Sliced); },
         {{21, 21, kBlue}, {25, 25, kGreen}, {50, 22, kRed}, {74, 74, kGreen}}},
        {"sliced frame of double width",
         [](Image& i) {
             i.SetKind(ImageKind::Sliced);
             // Half the multiplier doubles the border from 4 to 8, so the frame ends at 28. 26 is
             // still frame and 30 is in the middle, which stays black because it isn't filled.
             i.SetPixelsPerUnitMultiplier(0.5f);
             i.SetFillsCenter(false);
         },
         {{26, 26, kBlue}, {50, 26, kRed}, {30, 30, kBlack}, {50, 50, kBlack}}},
        {"filled to the right",
         [](Image& i) {
             i.SetKind(ImageKind::Filled);
             i.SetFillMethod(FillMethod::Horizontal);
             // Half of 60 from the left ends at x = 50, between the probes at 48 and 52.
             i.SetFillAmount(0.5f);
         },
         {{25, 25, kBlue}, {48, 50, kGreen}, {52, 50, kBlack}, {75, 75, kBlack}}},
        {"filled from the top",
         [](Image& i) {
             i.SetKind(ImageKind::Filled);
             i.SetFillMethod(FillMethod::Vertical);
             // A quarter of 60 is 15, so the picture covers y from 65 to 80: 66 is drawn and 60 is
             // not.
             i.SetFillAmount(0.25f);
         },
         {{25, 75, kRed}, {50, 66, kRed}, {50, 60, kBlack}, {25, 25, kBlack}}},
        {"three quarters of a turn",
         [](Image& i) {
             i.SetKind(ImageKind::Filled);
             // The fill method is left at its default, radial. Clockwise from the top, three
             // quarters leave the upper left quarter empty, hence the probes on both sides of x =
             // 50 at the top.
             i.SetFillAmount(0.75f);
         },
         {{75, 75, kRed}, {25, 25, kBlue}, {48, 75, kBlack}, {52, 75, kRed}}},
        {"half a turn the other way",
         [](Image& i) {
             i.SetKind(ImageKind::Filled);
             // Counter-clockwise from the top, half a turn covers the left half. Blue stays at the
             // lower left, since the sweep is mirrored and the picture isn't.
             i.SetFillReversed(true);
             i.SetFillAmount(0.5f);
         },
         {{25, 25, kBlue}, {75, 75, kBlack}, {25, 75, kRed}, {52, 50, kBlack}}},
        {"keeping its aspect",
         [](Image& i) {
             // A square sprite in 30 × 60 shrinks to 30 × 30. The pivot is at the bottom, so the
             // free room is above y = 50.
             i.Rect().SetWidth(30);
             i.SetKeepsAspect(true);
         },
         {{22, 22, kBlue}, {35, 35, kGreen}, {35, 55, kBlack}, {25, 70, kBlack}}},
    };
    for (const KindCase& c : cases) {
        Image& image = Add({20, 20, 60, 60});
        image.SetSprite(FramedSprite());
        c.change(image);
        StepAndCapture();
        for (const auto& pixel : c.pixels)
            EXPECT_COLOR_NEAR(Pixel(pixel.x, pixel.y), pixel.color, 2)
                << c.name << " " << pixel.x << " " << pixel.y;
        // The cases share one world and one place, so each image must go before the next is drawn
        // there.
        world_.DestroyNow(image.Object());
    }
}

TEST_F(GraphicsTest, TilesRepeatAndAreCutOffAtTheEnd) {
    Image& image = Add({20, 20, 30, 12});
    image.SetSprite(MakeSquare(kRed, 4));
    std::vector<Color32> halves(16, kRed);
    // Columns 0 and 1 of each row are red, 2 and 3 blue, so a tile shows where it begins and where
    // its half lies.
    for (std::size_t i = 0; i < 16; ++i)
        if (i % 4 >= 2) halves[i] = kBlue;
    textures_.push_back(
        std::make_unique<Texture>("Halves", 4, 4, halves, TextureOptions{.filter = TextureFilter::Point}));
    sprites_.push_back(std::make_unique<Sprite>("Halves", *textures_.back(),
                                                SpriteInfo{.rect = {0, 0, 4, 4}, .pixelsPerUnit = 40}));
    image.SetSprite(*sprites_.back());
    image.SetKind(ImageKind::Tiled);
    // A tile is 10 wide.
    image.Rect().SetWidth(28);
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(22, 25), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(27, 25), kBlue, 2);
    EXPECT_COLOR_NEAR(Pixel(32, 25), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(46, 25), kBlue, 2);
    EXPECT_COLOR_NEAR(Pixel(49, 25), kBlack, 2);
}

TEST_F(GraphicsTest, LaterSiblingsLieOnTopThoughRunsAreJoined) {
    // Same texture, another between: joining the first and the last must not change who is seen.
    Add({10, 10, 40, 40}, {1, 0, 0, 1});
    Image& middle = Add({20, 20, 40, 40});
    middle.SetSprite(MakeSquare(kGreen));
    Add({30, 30, 40, 40}, {0, 0, 1, 1});
    Add({80, 10, 10, 10}, {0, 0, 1, 1});
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(15, 15), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(25, 25), kGreen, 2);
    EXPECT_COLOR_NEAR(Pixel(35, 35), kBlue, 2);
    EXPECT_COLOR_NEAR(Pixel(85, 15), kBlue, 2);
    // The point (35, 35) lies in all three large squares, so the last of them in the tree decides
    // its colour.
    middle.Object().MoveToEnd();
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 35), kGreen, 2);
}

TEST_F(GraphicsTest, GroupsFadeAndMovedParentsCarryTheirChildren) {
    Image& panel = Add({10, 10, 40, 40}, {1, 0, 0, 1});
    Add({20, 20, 10, 10}, {0, 0, 1, 1}, &panel.Object());
    auto& group = panel.Object().Add<CanvasGroup>();
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 35), kBlue, 2);
    group.SetAlpha(0.5f);
    panel.Rect().SetAnchoredPosition({110, 10});
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 35), kBlack, 2);
    EXPECT_COLOR_NEAR(Pixel(115, 15), (Color32{128, 0, 0}), 3);
    // The fade applies to each image by itself. The panel leaves 128 red on black, then the half
    // clear child keeps half of that and adds its own half: 64 red, 128 blue.
    EXPECT_COLOR_NEAR(Pixel(135, 35), (Color32{64, 0, 128}), 3);
    // A canvas of its own order fades with the panel that it sits on.
    SceneObject& popup = world_.Create("Popup", &panel.Object());
    popup.Add<Canvas>().SetOverridesSorting(true);
    popup.Transform().MakeRect().SetAll({0, 0}, {0, 0}, {0, 0}, {5, 5}, {10, 10});
    Add({0, 0, 10, 10}, {0, 1, 0, 1}, &popup);
    // This step draws the popup at the old alpha, so the change that follows has to reach a canvas
    // that has already been drawn.
    StepAndCapture();
    group.SetAlpha(0.25f);
    StepAndCapture();
    // At a quarter the panel gives 64 red. The popup's green covers a quarter of it, leaving 48
    // red and adding 64 green.
    EXPECT_COLOR_NEAR(Pixel(120, 20), (Color32{48, 64, 0}), 3);
    panel.Object().SetActive(false);
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(115, 15), kBlack, 2);
}

TEST_F(GraphicsTest, RectMasksCutAndImageMasksShowTheirShape) {
    // The window is fully clear, so whatever shows inside it comes from the child. Its rectangle
    // ends at 50, while the child reaches from 30 to 130.
    Image& window = Add({10, 10, 40, 40}, {0, 0, 0, 0});
    window.Object().Add<RectMask>();
    Add({20, 20, 100, 100}, {1, 0, 0, 1}, &window.Object());
    // A round hole in a square.
    std::vector<Color32> disc(32 * 32);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 32; ++x)
            disc[static_cast<std::size_t>(y * 32 + x)].a =
                (x - 16) * (x - 16) + (y - 16) * (y - 16) < 200 ? 255 : 0;
    textures_.push_back(std::make_unique<Texture>("Disc", 32, 32, disc));
    sprites_.push_back(
        std::make_unique<Sprite>("Disc", *textures_.back(), SpriteInfo{.rect = {0, 0, 32, 32}}));
    Image& shape = Add({100, 20, 60, 60});
    shape.SetSprite(*sprites_.back());
    shape.Object().Add<ImageMask>().SetShowsImage(false);
    Add({0, 0, 60, 60}, {0, 0, 1, 1}, &shape.Object());
    // A sibling after the mask must show in full: the cut ends with the mask's own children.
    Add({170, 20, 10, 10}, {0, 1, 0, 1});
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 35), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(55, 35), kBlack, 2);
    EXPECT_COLOR_NEAR(Pixel(130, 50), kBlue, 2);
    EXPECT_COLOR_NEAR(Pixel(103, 23), kBlack, 2);
    EXPECT_COLOR_NEAR(Pixel(175, 25), kGreen, 2);
}

TEST_F(GraphicsTest, CanvasIsOneItemAmongTheSpritesOfItsCamera) {
    SceneObject& object = world_.Create("World canvas");
    Canvas& canvas = object.Add<Canvas>();
    canvas.SetMode(CanvasMode::World);
    object.Transform().SetPosition({0, 0, 0});
    // 40 units at a scale of 0.1 are 4 world units. Ten pixels go to a world unit here, so the
    // canvas covers x from 80 to 120, which the probes at 82 and 78 check.
    object.Transform().SetLocalScale({0.1f, 0.1f, 1});
    object.Transform().MakeRect().SetSizeDelta({40, 40});
    Add({0, 0, 40, 40}, {1, 0, 0, 1}, &object);
    SceneObject& unit = world_.Create("Unit");
    auto& sprite = unit.Add<SpriteRenderer>();
    sprite.SetSprite(MakeSquare(kGreen));
    // One above the sprite, so the canvas covers it until the sprite's own order is raised to 2
    // below.
    canvas.SetSortingOrder(1);
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(100, 50), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(82, 32), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(78, 50), kBlack, 2);
    sprite.SetSortingOrder(2);
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(100, 50), kGreen, 2);
    // The status bar follows its unit.
    object.Transform().SetPosition({-5, 0, 0});
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(50, 50), kRed, 2);
}

TEST_F(GraphicsTest, PlainObjectsAmongPlainOnesKeepTheOrderOfTheTree) {
    SceneObject& shelf = world_.Create("Shelf", canvas_);
    SceneObject& first = world_.Create("First", &shelf);
    SceneObject& second = world_.Create("Second", &shelf);
    Image& red = Add({0, 0, 40, 40}, {1, 0, 0, 1}, &first);
    Add({0, 0, 40, 40}, {0, 1, 0, 1}, &second);
    StepAndCapture();
    // The middle of the red image, which the green one covers as well.
    const Vector2 middle = red.Transform().PointToWorld({20, 20, 0}).XY();
    const auto shown = [&] { return PixelAfterStep(static_cast<int>(middle.x), static_cast<int>(middle.y)); };
    EXPECT_COLOR_NEAR(shown(), kGreen, 2);
    first.MoveToEnd();
    EXPECT_COLOR_NEAR(shown(), kRed, 2);
    // Now the green image comes after the red one within the same branch, so it is drawn later
    // again.
    second.SetParent(&first);
    EXPECT_COLOR_NEAR(shown(), kGreen, 2);
}

TEST_F(GraphicsTest, ContentSinksWithItsCarrierAndComesBack) {
    Image& button = Add({20, 20, 40, 40}, {1, 0, 0, 1});
    Add({10, 10, 10, 10}, {0, 0, 1, 1}, &button.Object());
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 38), kBlue, 2);
    // The child covers y from 30 to 40 and sinks to 24 to 34. At 38 the button shows through, so
    // the button itself hasn't moved.
    button.SetContentShift({0, -6});
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 38), kRed, 2);
    EXPECT_COLOR_NEAR(Pixel(35, 26), kBlue, 2);
    button.SetContentShift({});
    StepAndCapture();
    EXPECT_COLOR_NEAR(Pixel(35, 38), kBlue, 2);
}

}  // namespace
}  // namespace engine
