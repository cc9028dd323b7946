#include "engine/ui/text/label.h"

#include "engine/base/test_mode.h"
#include "engine/base/unicode.h"
#include "engine/render/testing/picture_test.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/layout/size_fitter.h"
#include "engine/ui/text/font_textures.h"

namespace engine {
namespace {

class LabelTest : public PictureTest {
protected:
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
    EXPECT_GT(lit, 1500);
    EXPECT_LT(lit, 9000);
    Save("label");
    label.SetText("");
    StepAndCapture();
    EXPECT_EQ(CountLitPixels(), 0);
}

TEST_F(LabelTest, MeasuresAreRightInTheSameCallAlsoWhileInactive) {
    SceneObject& canvas = AddCanvas();
    SceneObject& column = world_.Create("column", &canvas);
    column.SetActive(false);
    column.Transform().MakeRect().SetSizeDelta({200, 10});
    VerticalLayout& layout = column.Add<VerticalLayout>();
    layout.SetControlsHeight(true);
    layout.SetControlsWidth(true);
    column.Add<SizeFitter>().SetVerticalFit(FitMode::PreferredSize);
    Label& one = AddLabel("short", &column);
    Label& many = AddLabel("a much longer text that needs several lines", &column);
    Layouts::RebuildNow(column);
    const float oneHeight = one.Rect().Size().y, manyHeight = many.Rect().Size().y;
    EXPECT_NEAR(oneHeight, one.PreferredSize().y, 0.1f);
    EXPECT_GT(manyHeight, oneHeight * 2);
    column.SetActive(true);
    StepAndCapture();
    EXPECT_EQ(many.Rect().Size().y, manyHeight);
}

TEST_F(LabelTest, TellsOfAChangedTextOnceThoughTheListenerRebuildsIt) {
    Label& label = AddLabel("a", &AddCanvas());
    StepAndCapture();
    int told = 0;
    Receiver receiver;
    Label::TextChanged().Add(&label, [&](Label& changed) {
        ++told;
        Layouts::RebuildNow(changed.Object());
        changed.ForceUpdate();
    });
    label.SetText("b");
    label.SetText("b");
    StepAndCapture();
    StepAndCapture();
    EXPECT_EQ(told, 1);
    label.SetText("c");
    label.ForceUpdate();
    EXPECT_EQ(told, 2);
    StepAndCapture();
    EXPECT_EQ(told, 2);
}

TEST_F(LabelTest, ALabelBuiltBeforeThousandsOfCharactersStillShowsItsOwn) {
    AddCamera();
    Label& label = AddLabel("龙", &AddCanvas());
    const Bitmap before = StepAndCapture();
    const int count = LongTests() ? 5000 : 300;
    std::string many;
    for (int i = 0; i < count; ++i) AppendCharacter(many, static_cast<char32_t>(0x5000 + i));
    DefaultFont()->AddCharacters(many);
    const Bitmap& after = StepAndCapture();
    for (int y = 0; y < after.height; y += 3)
        for (int x = 0; x < after.width; x += 3) ASSERT_EQ(after.At(x, y), before.At(x, y));
    EXPECT_EQ(label.Text(), "龙");
}

}  // namespace
}  // namespace engine
