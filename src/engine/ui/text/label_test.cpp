/*
 * Runs labels in a test world and checks their pixels, measures, notices and vertices. The fixture
 * builds the canvas and labels; a test then changes something, steps a frame with StepAndCapture
 * and looks at picture_ or at the label itself. Tests that look at pixels add a camera first. Lit
 * pixels are counted by their green channel, which lets a red cover hide white letters from the
 * count.
 */
#include "engine/ui/text/label.h"

#include "engine/base/test_mode.h"
#include "engine/base/unicode.h"
#include "engine/render/sprite_renderer.h"
#include "engine/render/testing/picture_test.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/layout/size_fitter.h"
#include "engine/ui/text/font_textures.h"
#include "engine/ui/text/world_label.h"

namespace engine {
namespace {

class LabelTest : public PictureTest {
protected:
    // The default size leaves room for one line in most tests; those about wrapping let a layout
    // set the size instead.
    Label& AddLabel(std::string_view text, SceneObject* parent, Vector2 size = {600, 60}) {
        SceneObject& object = world_.Create("label", parent);
        Label& label = object.Add<Label>();
        object.Transform().MakeRect().SetSizeDelta(size);
        label.SetText(text);
        return label;
    }
    SceneObject& AddCanvas() {
        SceneObject& object = world_.Create("canvas");
        object.Add<Canvas>();
        return object;
    }
    int CountLitPixels() {
        // Counts the picture of the last capture, so step a frame before asking. A green value of
        // exactly 128 isn't lit.
        int lit = 0;
        for (int y = 0; y < picture_.height; ++y)
            for (int x = 0; x < picture_.width; ++x) lit += picture_.At(x, y).g > 128;
        return lit;
    }
};

TEST_F(LabelTest, DrawsLettersOfEveryScriptAndSharpEdges) {
    AddCamera();
    SceneObject& canvas = AddCanvas();
    Label& label = AddLabel("Dragon 龙の塔 용 Дракон ▲", &canvas);
    label.SetBold(true);
    label.SetHorizontal(HorizontalAlign::Center);
    label.SetVertical(VerticalAlign::Geometry);
    StepAndCapture();
    const int lit = CountLitPixels();
    // The two bounds rule out both a nearly empty picture and a flooded one, without tying the
    // test to exact glyph shapes.
    EXPECT_GT(lit, 1500);
    EXPECT_LT(lit, 9000);
    Save("label");
    label.SetText("");
    StepAndCapture();
    // Clearing the text must also remove the quads of the old one from the screen.
    EXPECT_EQ(CountLitPixels(), 0);
}

TEST_F(LabelTest, MeasuresAreRightInTheSameCallAlsoWhileInactive) {
    SceneObject& canvas = AddCanvas();
    SceneObject& column = world_.Create("column", &canvas);
    // Switched off before the labels exist, so no frame can have laid them out; the sizes below
    // come from RebuildNow alone.
    column.SetActive(false);
    column.Transform().MakeRect().SetSizeDelta({200, 10});
    VerticalLayout& layout = column.Add<VerticalLayout>();
    layout.SetControlsHeight(true);
    layout.SetControlsWidth(true);
    column.Add<SizeFitter>().SetVerticalFit(FitMode::PreferredSize);
    Label& one = AddLabel("short", &column);
    Label& many = AddLabel("a much longer text that needs several lines", &column);
    Label& chinese = AddLabel("没有空格的文字也会换行", &column);
    Layouts::RebuildNow(column);
    const float oneHeight = one.Rect().Size().y, manyHeight = many.Rect().Size().y;
    EXPECT_NEAR(oneHeight, one.PreferredSize().y, 0.1f);
    // More than twice the height of a single line shows that the text was wrapped at the column's
    // width of 200.
    EXPECT_GT(manyHeight, oneHeight * 2);
    const float chineseHeight = chinese.Rect().Size().y;
    EXPECT_NEAR(chineseHeight, chinese.PreferredHeight(200), 0.1f);
    // This text has no blanks, so a second line can only come from a break between characters.
    EXPECT_GT(chineseHeight, oneHeight * 1.5f);
    column.SetActive(true);
    StepAndCapture();
    // Compared exactly: the first real frame must not change what was measured while inactive.
    EXPECT_EQ(many.Rect().Size().y, manyHeight);
    EXPECT_EQ(chinese.Rect().Size().y, chineseHeight);
}

TEST_F(LabelTest, TellsOfAChangedTextOnceThoughTheListenerRebuildsIt) {
    Label& label = AddLabel("a", &AddCanvas());
    // Uses up the news of "a" before the listener is added, so that it isn't counted.
    StepAndCapture();
    int told = 0;
    Receiver receiver;
    Label::TextChanged().Add(&label, [&](Label& changed) {
        ++told;
        // Rebuilding inside the notice must not lead to another one, because a layout doesn't set
        // hasNews_.
        Layouts::RebuildNow(changed.Object());
    });
    label.SetText("b");
    // Equal to the text that is already set, so SetText returns early.
    label.SetText("b");
    StepAndCapture();
    StepAndCapture();
    EXPECT_EQ(told, 1);
    label.SetText("c");
    StepAndCapture();
    EXPECT_EQ(told, 2);
    StepAndCapture();
    // A frame without a new text tells nothing.
    EXPECT_EQ(told, 2);
}

TEST_F(LabelTest, ALabelBuiltBeforeThousandsOfCharactersStillShowsItsOwn) {
    AddCamera();
    // Small pages fill up as fast with hundreds as large ones do with thousands.
    const bool isLong = LongTests();
    Font font("Growing", {.file = "NotoSansCJK-Regular.ttc",
                          .faceIndex = 2,
                          .pointSize = isLong ? 48.0f : 24.0f,
                          .pageSize = isLong ? 2048 : 128});
    Label& label = AddLabel("龙焰", &AddCanvas());
    label.SetFont(font);
    label.SetSize(60);
    // Kept by value, so that it still holds the first picture after the second capture.
    const Bitmap before = StepAndCapture();
    ASSERT_GT(CountLitPixels(), 300);
    std::string many;
    // The short run takes U+5000 to U+503B and the long one U+5000 to U+6387, all within the CJK
    // ideographs.
    for (int i = 0; i < (isLong ? 5000 : 60); ++i) AppendCharacter(many, static_cast<char32_t>(0x5000 + i));
    // Added straight to the font, so its pages grow without the first label being touched.
    font.AddCharacters(many);
    ASSERT_GT(font.Pages().size(), 3u);
    // Another label draws from the new pages meanwhile.
    Label& other = AddLabel(many.substr(many.size() - 6), &label.Canvas()->Object());
    other.SetFont(font);
    other.Rect().SetAnchoredPosition({0, -150});
    const Bitmap& after = StepAndCapture();
    // The other label stands 150 units lower, so the comparison starts at row 120 and leaves out
    // the rows beneath.
    for (int y = 120; y < after.height; ++y)
        for (int x = 0; x < after.width; ++x) ASSERT_EQ(after.At(x, y), before.At(x, y)) << x << " " << y;
}

TEST_F(LabelTest, APreDrawListenerMovesAPanelAndSetsATextInTheSameFrame) {
    AddCamera();
    SceneObject& canvas = AddCanvas();
    SceneObject& panel = world_.Create("panel", &canvas);
    panel.Transform().MakeRect().SetSizeDelta({200, 60});
    Label& label = AddLabel("", &panel, {200, 60});
    label.SetHorizontal(HorizontalAlign::Center);
    // A first frame with an empty text, so that the next one has to take up both changes while it
    // is already under way.
    StepAndCapture();
    int notices = 0, texts = 0;
    Label::TextChanged().Add(&label, [&](Label&) { ++texts; });
    world_.Module<Canvases>().preDraw.Add(&label, [&] {
        ++notices;
        panel.Transform().MakeRect().SetAnchoredPosition({200, 0});
        label.SetText("Now");
    });
    StepAndCapture();
    EXPECT_EQ(notices, 1);
    // The notice comes within the same step, although the text was set just before drawing.
    EXPECT_EQ(texts, 1);
    EXPECT_GT(CountLitPixels(), 100);
    // Rules out a picture in which the text came through but the move of the panel didn't.
    for (int y = 0; y < picture_.height; ++y)
        for (int x = 0; x < 400; ++x) ASSERT_LT(picture_.At(x, y).g, 128) << "the panel stands at the right";
}

TEST_F(LabelTest, LettersCanBeMovedUntilTheNextRebuild) {
    Label& label = AddLabel("a <b>b</b>", &AddCanvas());
    // A copy, because the second RebuildLetters overwrites the label's own vector.
    const std::vector<Label::Letter> letters = label.RebuildLetters();
    // The tags count for nothing: what remains is "a", a blank and "b".
    ASSERT_EQ(letters.size(), 3u);
    EXPECT_TRUE(letters[0].isVisible);
    EXPECT_FALSE(letters[1].isVisible);
    ASSERT_TRUE(letters[2].isVisible);
    // The first vertex of a letter is its lower left corner, in the order in which AddLetter
    // writes them.
    const auto bottom = [&] { return label.Mesh().Vertices()[letters[2].firstVertex].position.y; };
    const float flat = bottom();
    for (std::uint32_t i = 0; i < 4; ++i) label.Mesh().Vertices()[letters[2].firstVertex + i].position.y += 8;
    label.UploadMesh();
    StepAndCapture();
    // An ordinary frame must not rebuild the mesh, or the shift of 8 would be lost.
    EXPECT_FLOAT_EQ(bottom(), flat + 8);
    label.RebuildLetters();
    EXPECT_FLOAT_EQ(bottom(), flat);
}

TEST_F(LabelTest, TagsKeepTheirColourWhileTheTextFades) {
    Label& label = AddLabel("a<color=#00FF00>b</color>", &AddCanvas());
    label.SetColor({2, 0.5f, 0.5f, 0.5f});
    const std::vector<Label::Letter> letters = label.RebuildLetters();
    // The red of 2 arrives unclamped.
    EXPECT_EQ(label.Mesh().Vertices()[letters[0].firstVertex].color, (Color{2, 0.5f, 0.5f, 0.5f}));
    // The tag replaces the colour, but its alpha is multiplied by the text's: 1 * 0.5 = 0.5.
    EXPECT_EQ(label.Mesh().Vertices()[letters[1].firstVertex].color, (Color{0, 1, 0, 0.5f}));
}

TEST_F(LabelTest, APictureThatIsGoneLeavesItsTextStanding) {
    AddCamera();
    auto texture = std::make_unique<Texture>("Coin", 8, 8, std::vector<Color32>(64));
    auto coin = std::make_unique<Sprite>("Coin", *texture, SpriteInfo{.rect = {0, 0, 8, 8}});
    SpriteSheet sheet;
    sheet.characters = {{.name = "Coin", .sprite = coin.get()}};
    // Called by hand, after the characters are filled in, because this sheet isn't loaded as an
    // asset and TryFind reads what this call prepares.
    sheet.OnAssetEnabled();
    SpriteSheet::SetDefault(&sheet);
    Label& label = AddLabel("<sprite name=\"Coin\">", &AddCanvas());
    StepAndCapture();
    EXPECT_GT(CountLitPixels(), 100);
    coin.reset();
    texture.reset();
    // Changes the place but not the size, so UpdateLayout can keep the layout with the quad of the
    // lost sprite, which AddText then has to pass over.
    label.Rect().SetPivot({0, 0});
    StepAndCapture();
    EXPECT_EQ(CountLitPixels(), 0);
    // The default outlives the test, while the sheet is a local of it.
    SpriteSheet::SetDefault(nullptr);
}

TEST_F(LabelTest, StandsInTheWorldWithoutACanvas) {
    AddCamera();
    SceneObject& object = world_.Create("Name");
    object.Transform().SetPosition({1, 0, 0});
    WorldLabel& label = object.Add<WorldLabel>();
    label.SetText("Body");
    TextStyle style = label.Style();
    style.size = 5;
    label.SetStyle(style);
    const Bounds bounds = label.Bounds();
    // The bounds are in world units, so their middle follows the object's position.
    EXPECT_NEAR(bounds.center.x, 1, 0.05f);
    EXPECT_GT(bounds.Size().x, 0.8f);
    EXPECT_LT(bounds.Size().y, 0.6f);
    StepAndCapture();
    const int lit = CountLitPixels();
    EXPECT_GT(lit, 300);
    // Sorted among sprites.
    SceneObject& cover = world_.Create("Cover");
    cover.Transform().SetPosition({1, 0, 0});
    cover.Transform().SetLocalScale({3, 3, 1});
    // Pure red has no green, so the square itself never counts as lit.
    cover.Add<SpriteRenderer>().SetSprite(MakeSquare({255, 0, 0, 255}));
    cover.Get<SpriteRenderer>().SetSortingOrder(-1);
    StepAndCapture();
    // Behind the text the square changes only what the letters' edges blend with, hence a
    // tolerance of a tenth.
    EXPECT_NEAR(CountLitPixels(), lit, lit / 10);
    cover.Get<SpriteRenderer>().SetSortingOrder(1);
    StepAndCapture();
    EXPECT_EQ(CountLitPixels(), 0);
}

}  // namespace
}  // namespace engine
