/*
 * Tests the debug console's widgets on two levels. The geometry tests feed a draw list or a text
 * renderer directly and read what it makes of the input. The others run the game with a Sheet in
 * it, whose draw function makes the widget calls, and send it pointer and key input, so they see
 * the outcome of whole frames. Many expected positions are worked out from window, padding and row
 * sizes and change with the layout. Widget coordinates count from the top of the screen, mesh
 * vertices from the bottom.
 */
#include "debug_console/ui/vesk_ui.h"

#include "debug_console/ui/vesk_controller.h"
#include "engine/input/input.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/loop/level_manager.h"
#include "testing/play_fixture.h"
#include "testing/play_grid.h"
#include "testing/play_run.h"

namespace game {
namespace {

using UI = VeskUI;

VeskContext& Context() {
    return VeskContext::Current();
}

// ---- geometry

TEST(VeskGeometry, QuadsAreTurnedToTheScreenAndCutByAllClips) {
    VeskDrawList list;
    list.Clear({1920, 1080});
    list.AddRect({10, 20, 100, 30}, {});
    list.AddRect({10, 20, 0, 30}, {});
    // The two clips share the square from 50 to 100. The rectangle of 500 is cut to it, while the
    // one of 50 only touches its corner and leaves nothing.
    list.PushClipRect({0, 0, 100, 100});
    list.PushClipRect({50, 50, 100, 100});
    list.AddRect({0, 0, 500, 500}, {});
    list.AddRect({0, 0, 50, 50}, {});
    list.PopClipRect();
    list.PopClipRect();
    // Lies outside both clips, so it is there only if popping them has given back the whole
    // screen.
    list.AddRectFilled({500, 500, 10, 10}, {}, {}, 6);
    list.BuildMesh();
    // Three quads of four corners. Heights are turned on a screen 1080 high: the first rectangle
    // runs from 20 to 50, which gives 1080 - 20 = 1060 and 1080 - 50 = 1030.
    ASSERT_EQ(list.Mesh().size(), 12u);
    EXPECT_EQ(list.Mesh()[0].position, Vector3(10, 1060, 0));
    EXPECT_EQ(list.Mesh()[2].position, Vector3(110, 1030, 0));
    EXPECT_EQ(list.Mesh()[4].position, Vector3(50, 1030, 0));
    EXPECT_EQ(list.Mesh()[6].position, Vector3(100, 980, 0));
}

TEST(VeskGeometry, ACutGlyphKeepsItsProportions) {
    VeskTextRenderer text;
    const auto quadOf = [&](std::optional<Rect> clip) {
        text.Clear({1000, 1000});
        // The inner clip holds alone.
        if (clip) text.PushClipRect({900, 900, 1, 1});
        if (clip) text.PushClipRect(*clip);
        text.AddText("龙", {100, 100}, {}, 40);
        text.BuildMesh();
        // A copy, because the renderer is cleared and filled again for the next clip.
        return std::vector<Vertex>(text.TextMesh().begin(), text.TextMesh().end());
    };
    const auto whole = quadOf({});
    ASSERT_EQ(whole.size(), 4u);
    // Corners 0 and 2 are opposite, so half their sum is the centre of the glyph. The clip keeps
    // the upper left quarter; 1000 - y turns the mesh height back into one from the top.
    const Vector3 middle = (whole[0].position + whole[2].position) / 2;
    const auto cut = quadOf(Rect{0, 0, middle.x, 1000 - middle.y});
    ASSERT_EQ(cut.size(), 4u);
    EXPECT_EQ(cut[2].position, middle);
    // The texture must be cut in the same ratio as the quad. If only the corners moved, the whole
    // glyph would be squeezed into the quarter.
    EXPECT_NEAR(cut[0].uv0.y, whole[0].uv0.y, 1e-6);
    EXPECT_NEAR(cut[2].uv0.x, (whole[0].uv0.x + whole[2].uv0.x) / 2, 1e-6);
    EXPECT_NEAR(cut[2].uv0.y, (whole[0].uv0.y + whole[2].uv0.y) / 2, 1e-6);
    EXPECT_TRUE(quadOf(Rect{0, 0, 50, 50}).empty());
}

TEST(VeskGeometry, TextsAreMeasuredAndTheFontHasEveryMark) {
    VeskTextRenderer text;
    const Vector2 line = text.CalcTextSize("BC", 15);
    // Size 0 gives the same result as 15. The wider line sets the width, and two lines make twice
    // the height.
    EXPECT_EQ(text.CalcTextSize("A\nBC", 0), Vector2(line.x, line.y * 2));
    // An end beyond the text stops at its last character, so only the "BC" is measured.
    EXPECT_FLOAT_EQ(text.CalcTextWidth(U"ABC", 1, 99, 15), line.x);
    EXPECT_EQ(text.GetCharIndexAtX(U"BC", -5, 15), 0);
    EXPECT_EQ(text.GetCharIndexAtX(U"BC", 500, 15), 2);
    // There is room for three glyphs 15 wide, the dots and 1 to spare, so the text is cut after
    // the third.
    EXPECT_EQ(text.FitText("龙之塔龙之塔", 3 * 15 + text.CalcTextSize("...", 15).x + 1, 15), "龙之塔...");
    for (const char32_t mark : std::u32string(U"×✓▼►▶◆●❄·选")) {
        FontCharacter character;
        ASSERT_TRUE(text.TryGetCharacter(mark, character));
        // The code is compared as well, so a substitute glyph would not pass.
        EXPECT_EQ(character.code, mark);
    }
}

// ---- in the game

class Sheet : public VeskController {
public:
    // Does nothing until Show replaces it; calling an empty std::function would throw.
    std::function<void()> draw = [] {};

protected:
    void OnVeskUI() override { draw(); }
};

class VeskWidgets : public PlayFixture {
protected:
    // The sheet keeps the function and calls it on later frames, so whatever it captures by
    // reference must live as long as the test goes on stepping.
    void Show(std::function<void()> draw) {
        // A test that has already started a scene of its own keeps it.
        if (!IsRunning()) Start({.scene = "End", .width = 1920, .height = 1080});
        sheet_ = World().Create("Sheet").Add<Sheet>();
        sheet_->draw = std::move(draw);
        Run(0.4);
    }
    // In the window (50, 50, 760, 760), whose first widget stands at (60, 81).
    void ShowInWindow(std::function<void()> content) {
        // The content is captured by copy, because the sheet still needs it after this call has
        // returned.
        Show([this, content] {
            if (!isOpen_ || !UI::BeginWindow("Main", isOpen_, {50, 50}, {760, 760})) return;
            main_ = Context().CurrentWindow();
            content();
            UI::EndWindow();
        });
    }

    // Turns a height from the top into one from the bottom: on a screen 1080 high, 90 becomes 990.
    Aim At(float x, float y) const { return Aim::OnScreen({x, World().Module<Screen>().Size().y - y}); }
    // Slowly enough to be no half of a double click.
    void ClickAt(float x, float y) {
        Run(0.35);
        Click(At(x, y));
    }
    void Type(const std::string& text) {
        // The text waits in the shared input until the step lets the focused field read it.
        Input::Shared().Push(TextInput{text});
        Step();
    }
    // The last key is pressed while the others are held.
    void Chord(const std::vector<std::int32_t>& keys) {
        for (const std::int32_t code : keys) HoldKey(code);
        for (const std::int32_t code : keys) ReleaseKey(code);
    }
    Window& Desktop() const { return World().Module<Screen>().Window(); }

    Ref<Sheet> sheet_;
    bool isOpen_ = true;
    WindowState* main_ = nullptr;
};

TEST_F(VeskWidgets, AButtonCountsWhenPressedAndLetGoOnIt) {
    int first = 0, second = 0;
    bool isTicked = false;
    ShowInWindow([&] {
        first += UI::Button("");
        UI::SameLine(6);
        // The row begins at 60, the first button takes 70 and the gap 6.
        EXPECT_EQ(Context().CursorPosition.x, 136);
        second += UI::Button("");
        UI::Checkbox("Tick", isTicked);
    });
    ClickAt(140, 90);
    // Neither a press that is let go elsewhere nor a release that began elsewhere may count, so
    // the click on the second button remains the only one.
    Drag(At(70, 90), At(400, 400));
    Drag(At(400, 400), At(70, 90));
    EXPECT_EQ(std::pair(first, second), std::pair(0, 1));
    MoveTo(At(100, 125));
    HoldKey(key::kMouse0);
    // A checkbox turns on the press. It must not turn again while the button stays down for more
    // frames, nor when it is let go.
    Step(3);
    EXPECT_TRUE(isTicked);
    ReleaseKey(key::kMouse0);
    EXPECT_TRUE(isTicked);
}

TEST_F(VeskWidgets, ContentScrollsAndWhatIsScrolledOutIsNeitherSeenNorTouched) {
    float value = 0;
    std::string text = "hidden";
    ShowInWindow([&] {
        UI::Slider("", value, 0, 3, 200);
        UI::InputText("", text, 200);
        // Brings the content to a height of 1448 together with the other three widgets, twice the
        // 724 in sight, which leaves 1448 - 724 = 724 to scroll.
        UI::Spacing(1448 - 25 - 32 - 37);
        UI::Button("");
    });
    EXPECT_EQ(main_->ContentClip(), (Rect{50, 76, 748, 724}));
    EXPECT_EQ(main_->MaxScrollY(), 724);
    ClickAt(120, 90);
    // The slider starts at 60 and is 200 wide, so 120 is 0.3 of the way to 3.
    EXPECT_FLOAT_EQ(value, 0.9f);

    // The content is at its top already, so a notch up changes nothing, while one down moves it by
    // 30.
    Wheel(1);
    EXPECT_EQ(main_->ScrollOffset.y, 0);
    Wheel(-1);
    EXPECT_EQ(main_->ScrollOffset.y, 30);
    ClickAt(240, 60);
    EXPECT_FLOAT_EQ(value, 0.9f) << "the slider lies under the title bar now";
    Wheel(-2);
    MoveTo(At(100, 30));
    EXPECT_FALSE(UI::WantCaptureMouse()) << "the field would be here";
    for (const Vertex& corner : Context().TextRenderer.TextMesh()) EXPECT_LE(corner.position.y, 1080 - 50);

    // The thumb is 360 high, on a track from 78 to 798.
    Drag(At(802, 300), At(802, 258 + 180));
    // The thumb's middle follows the pointer: at 438 its top is at 258, which is 180 down a free
    // way of 720 - 360, so half of the 724.
    EXPECT_FLOAT_EQ(main_->ScrollOffset.y, 362);
}

TEST_F(VeskWidgets, OnlyTheTopmostWindowTakesAPressAndAClosedOneLetsGo) {
    int below = 0, above = 0, extraButtons = 0;
    bool hasInspector = true;
    WindowState* inspector = nullptr;
    Show([&] {
        if (isOpen_ && UI::BeginWindow("Main", isOpen_, {50, 50}, {760, 760})) {
            main_ = Context().CurrentWindow();
            // Reaches from 60 to 800 and so runs under the Inspector, which begins at 580; the
            // press at (600, 90) lies over both.
            below += UI::Button("Wide", Vector2{740, 40});
            for (int i = 0; i < extraButtons; ++i) UI::Button("More");
            UI::EndWindow();
        }
        if (hasInspector && UI::BeginWindow("Inspector", hasInspector, {580, 50}, {400, 400})) {
            inspector = Context().CurrentWindow();
            above += UI::Button("Own");
            UI::EndWindow();
        }
    });
    ClickAt(600, 90);
    ClickAt(796, 63);
    EXPECT_EQ(std::pair(below, above), std::pair(0, 1));
    EXPECT_TRUE(isOpen_) << "its close box lies under the other's title";

    Drag(At(600, 60), At(1020, 160));
    // Puts more widgets ahead of the Inspector's call. Its id must not depend on them, or it would
    // be back at its default place.
    extraButtons = 2;
    Step();
    EXPECT_EQ(inspector->Rect.Min(), Vector2(1000, 150));
    EXPECT_EQ(main_->Rect.Min(), Vector2(50, 50));

    // The middle of the Inspector's close box after the move: the right edge at 1400, less 5 and
    // half of 18.
    ClickAt(1386, 163);
    EXPECT_FALSE(hasInspector);
    EXPECT_FALSE(UI::WantCaptureMouse());
    EXPECT_EQ(Context().CurrentWindow(), nullptr);
    // The window is held 350 from its left edge, so it would go to 5 - 350 = -345 and is stopped
    // at 0. Its height follows freely, from 50 to 60.
    Drag(At(400, 60), At(5, 70));
    EXPECT_EQ(main_->Rect.Min(), Vector2(0, 60));
}

TEST_F(VeskWidgets, TheKeysEditAField) {
    std::string text;
    ShowInWindow([&] { UI::InputText("", text, 300); });
    constexpr auto kCtrl = key::kLeftControl, kShift = key::kLeftShift;
    // The chords are played in order on a field that holds the text in before. The default
    // clipboard is what the loop puts there, so rows that copy nothing also check that it is left
    // alone.
    struct Case {
        std::string before;
        std::vector<std::vector<std::int32_t>> chords;
        // A "|" is typed at the end, where the caret or the selection is.
        std::string after, clipboard = "a\r\nb";
    };
    // Some rules among the rows: Left with a selection only goes to its start, so 5 to 7 in "foo
    // bar" ends at 5. Delete at the end and Backspace at the beginning change nothing. Pasting
    // drops line breaks. Meta copies just as Control does. One Backspace removes a whole
    // character, whatever its number of bytes. After Escape the field takes no more text, so the
    // "|" is missing.
    const Case cases[] = {
        {"foo bar", {{kCtrl, key::kLeft}}, "foo |bar"},
        {"foo bar", {{kCtrl, key::kLeft}, {kCtrl, key::kLeft}, {kCtrl, key::kRight}}, "foo |bar"},
        {"foo bar", {{kCtrl, key::kBackspace}}, "foo |"},
        {"foo bar", {{key::kHome}, {kCtrl, key::kDelete}}, "|bar"},
        {"foo bar", {{key::kLeft}, {kShift, key::kHome}}, "|r"},
        {"foo bar", {{kShift, key::kLeft}, {kShift, key::kLeft}, {key::kLeft}}, "foo b|ar"},
        {"foo", {{key::kDelete}, {key::kHome}, {key::kBackspace}, {key::kReturn}}, "|foo"},
        {"foo", {{kCtrl, 'v'}}, "fooab|"},
        {"foo", {{kCtrl, 'a'}, {key::kLeftMeta, 'c'}, {key::kEnd}}, "foo|", "foo"},
        {"龙之塔", {{kShift, key::kLeft}, {kCtrl, 'x'}, {key::kLeft}}, "龙|之", "塔"},
        {"a😀", {{key::kBackspace}}, "a|"},
        {"foo", {{key::kEscape}}, "foo"},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.after);
        text = row.before;
        Desktop().SetClipboardText("a\r\nb");
        // Right of the text but still inside the field, which ends at 360, so the caret goes
        // behind the last character.
        ClickAt(340, 90);
        for (const auto& chord : row.chords) Chord(chord);
        Type("|");
        EXPECT_EQ(text, row.after);
        EXPECT_EQ(Desktop().ClipboardText(), row.clipboard);
    }
}

TEST_F(VeskWidgets, ThePointerSelectsAndKeysRepeatWhileTheGameStandsStill) {
    std::string text;
    float number = 1.5f;
    ShowInWindow([&] {
        UI::InputText("", text, 300);
        UI::InputFloat("", number, 300);
    });
    // Game time stops here, so the double click and the key repeat below have to run on unscaled
    // time.
    World().Clock().SetTimeScale(0);
    const auto xOf = [&](int index) {
        // The text starts 8 inside the field, which begins at 60.
        return 68 + Context().TextRenderer.CalcTextWidth(U"hello world", 0, index, 15);
    };
    const auto typeOver = [&](FunctionRef<void()> select) {
        text = "hello world";
        select();
        Type("龙");
        return text;
    };
    // Just left of the boundary at 5 is nearer to it than to the one before, so the caret goes
    // there.
    EXPECT_EQ(typeOver([&] { ClickAt(xOf(5) - 2, 90); }), "hello龙 world");
    // The press straight after the click makes it a double click, which selects the word and any
    // space behind it. "hello" therefore takes its space along, and "world" has none.
    for (const auto& [index, left] : {std::pair(6, "hello 龙"), std::pair(2, "龙world")})
        EXPECT_EQ(typeOver([&, index = index] {
                      ClickAt(xOf(index) + 1, 90);
                      PressKey(key::kMouse0);
                  }),
                  left);
    // Keeps the press of the drag from joining the double click before it.
    Run(0.35);
    // The pointer leaves the field on its way, and the selection still grows to the end of the
    // text.
    EXPECT_EQ(typeOver([&] { Drag(At(xOf(2), 90), At(1000, 400)); }), "he龙");

    // The field holds "he龙" by now, which is 5 bytes, and the letters go behind it.
    Type(std::string(100, 'x'));
    EXPECT_NEAR(Context().CaretPosition->x, 60 + 300 - 8, 0.01) << "the caret stays in view";
    HoldKey(key::kBackspace);
    // The press itself has removed one letter, and after 0.3 the repeat has not begun. In the 0.7
    // that follow, about twelve more go.
    Run(0.3);
    EXPECT_EQ(text.size(), 5u + 99);
    Run(0.7);
    ReleaseKey(key::kBackspace);
    EXPECT_NEAR(static_cast<double>(text.size()), 5 + 99 - 12, 1);

    ClickAt(340, 125);
    Type("7");
    // The field shows 1.50, so a 7 at its end makes 1.507.
    EXPECT_FLOAT_EQ(number, 1.507f);
}

TEST_F(VeskWidgets, AListScrollsAndCoversWhatLiesUnderIt) {
    std::vector<std::string> options(20, "Option");
    int selected = 15, chosen = 0, pressed = 0;
    float drop = 0;
    ShowInWindow([&] {
        UI::Spacing(drop);
        chosen += UI::Dropdown("", selected, options, 200, 8);
        pressed += UI::Button("", Vector2{400, 2000});
    });
    const VeskPopups& popups = Context().Popups;
    ClickAt(100, 90);
    EXPECT_EQ(popups.activeDropdownRect, (Rect{60, 110, 200, 206}));
    // Of twenty rows 25 high, 8 are in sight, which leaves 12 * 25 = 300 to scroll. With option 15
    // selected the list opens at that end.
    EXPECT_EQ(popups.dropdownScrollOffset, 300);
    MoveTo(At(100, 120));
    // Two notches take the list from 300 to 250, so its first row in sight is 250 / 25 = 10, the
    // one clicked below. The window underneath must not scroll along.
    Wheel(2);
    EXPECT_EQ(main_->ScrollOffset.y, 0);
    ClickAt(100, 120);
    // The large button lies beneath the list, and its count of 0 shows that the click went no
    // further.
    EXPECT_EQ(std::tuple(selected, chosen, pressed, popups.activeDropdownId), std::tuple(10, 1, 0, 0));

    selected = 0;
    ClickAt(100, 90);
    // Runs down the list's own scrollbar and past its end; the offset stops at 300.
    Drag(At(253, 120), At(253, 500));
    EXPECT_EQ(popups.dropdownScrollOffset, 300);
    ClickAt(600, 90);
    EXPECT_EQ(std::tuple(selected, chosen, pressed, popups.activeDropdownId), std::tuple(0, 1, 0, 0));

    drop = 600;
    // The control now begins at 81 + 600 = 681, so the list opens upwards and ends 2 above it.
    ClickAt(100, 690);
    EXPECT_EQ(popups.activeDropdownRect.YMax(), 679) << "no room below";
}

TEST_F(VeskWidgets, MenusTabsAndTrees) {
    std::string log;
    int tab = 0;
    float secondTitle = 0, leafX = 0, treeY = 0;
    ShowInWindow([&] {
        UI::BeginMenuBar();
        // A closed menu has pushed nothing, so the loop goes on without EndMenu. Afterwards
        // secondTitle holds the place of the last title, B.
        for (const std::string title : {"A", "B"}) {
            secondTitle = Context().CursorPosition.x;
            if (!UI::BeginMenu(title)) continue;
            if (UI::MenuItem("One", "F1")) log += title;
            UI::EndMenu();
        }
        UI::EndMenuBar();
        UI::BeginTabBar("Tabs");
        for (int i = 0; i < 2; ++i) UI::TabItem("", tab, i);
        UI::EndTabBar();
        treeY = Context().CursorPosition.y;
        if (!UI::TreeNode("Node")) return;
        leafX = Context().CursorPosition.x;
        if (UI::TreeLeaf("Leaf")) log += "leaf";
        UI::TreePop();
    });
    ClickAt(70, 90);
    // With A open, hovering B is enough to switch, so the item clicked next is B's.
    MoveTo(At(secondTitle + 5, 90));
    ClickAt(100, 118);
    EXPECT_EQ(std::pair(log, tab), std::pair(std::string("B"), 0));
    // The item lay over the tab row and kept the first click from the tabs. With the menu closed,
    // the same spot selects the second tab.
    ClickAt(100, 118);
    EXPECT_EQ(tab, 1);
    ClickAt(70, 90);
    ClickAt(600, 600);
    EXPECT_EQ(Context().Popups.activeMenuId, 0);

    // The content begins at 81, and the menu bar and the tab row take 31 each, the font size of 15
    // plus 16.
    EXPECT_EQ(treeY, 81 + 31 + 31);
    ClickAt(100, treeY + 5);
    ClickAt(100, treeY + 45);
    EXPECT_EQ(leafX, 78);
    EXPECT_EQ(log, "Bleaf");
}

TEST_F(VeskWidgets, WhatIsMeantForAWindowDoesNotReachTheGame) {
    StartOnOpenBoard(*this);
    GridUnit& pistol = PutUnit(*this, "T_Pistol", {1, 1});
    std::string text;
    Show([&] {
        if (!isOpen_ || !UI::BeginWindow("Cover", isOpen_, {0, 0}, {1280, 720})) return;
        UI::InputText("", text, 200);
        UI::EndWindow();
    });
    // Both start on the unit's cell, which the window covers, so the unit must be neither picked
    // up nor moved.
    Drag(AimAtCell({1, 1}), AimAtCell({2, 3}));
    Click(AimAtCell({1, 1}));
    EXPECT_FALSE(GridUnitPlaceHolder::Instance()->IsHoldingUnit());
    EXPECT_EQ(UnitOnCell({1, 1}), &pistol);
    EXPECT_THROW(StartFight(*this), Error);
    EXPECT_FALSE(GameplayInputGate::IsActionLocked()) << "she may walk while the pointer rests on a window";
    EXPECT_TRUE(Input::Shared().IsCursorVisible());

    ClickAt(50, 40);
    Step(3);
    EXPECT_TRUE(Input::Shared().TakesText());
    // While a field has the focus its letters must not act in the game as well; a pointer that
    // merely rests on the window locks no actions.
    EXPECT_TRUE(GameplayInputGate::IsActionLocked());
    // Hidden while its field has the focus.
    isOpen_ = false;
    // The field is no longer drawn, yet the focus, and with it the cursor, has to be given up.
    Step(3);
    EXPECT_FALSE(Input::Shared().TakesText());
    EXPECT_FALSE(Input::Shared().IsCursorVisible());
    StartFight(*this);

    // Shown again first, so that destroying the sheet has a drawn window to clear away.
    isOpen_ = true;
    Step(2);
    World().Destroy(sheet_->Object());
    Step(2);
    EXPECT_FALSE(GameplayInputGate::IsHoverLocked());
    EXPECT_TRUE(Context().DrawListBackground.Mesh().empty());
}

TEST_F(VeskWidgets, EveryWidgetIsDrawnOverTheGame) {
    StartAtFirstShop(*this);
    // Taken before there is a window, to be compared with the same pixel once it is covered.
    const Color32 field = Picture().At(500, 400);
    std::vector<std::string> towers{"手枪 - T_Pistol",
                                    "A name that is much too long for its narrow list - T_Long"};
    for (int i = 0; i < 12; ++i) towers.push_back(Format("防御塔 {0} - T_{0}", i));
    std::string name, empty;
    bool isOn = true, isOff = false;
    int tab = 1, tower = 0, count = 3;
    float scale = 1.5f;
    Show([&] {
        UI::BeginWindow("❄ 调试控制台 · Console", isOpen_, {30, 30}, {560, 600});
        UI::BeginMenuBar();
        for (const char* title : {"文件", "View"}) {
            if (!UI::BeginMenu(title)) continue;
            UI::MenuItem("保存", "Ctrl+S");
            UI::EndMenu();
        }
        UI::EndMenuBar();
        UI::BeginTabBar("Tabs");
        for (int i = 0; const char* title : {"游戏", "玩家", "Enemy"}) UI::TabItem(title, tab, i++);
        UI::EndTabBar();
        UI::Text("▶ 能源水晶: 120 ● The quick brown fox jumps", VeskStyle::IceCyan);
        UI::InputText("名称", name, 260);
        UI::InputText("", empty, "粘贴 Build 码...", 260);
        UI::Dropdown("塔", tower, towers, 260);
        UI::Separator();
        UI::Button("生成");
        UI::SameLine();
        UI::Button("Kill all");
        UI::Checkbox("锁定生命", isOn);
        UI::SameLine();
        UI::Toggle("Show labels", isOff);
        UI::Slider("时间缩放", scale, 0, 3, 200);
        UI::SliderInt("Count", count, 0, 10, 200);
        UI::InputInt("金币", count, 100);
        UI::CollapsingHeader("检查点", isOn);
        if (UI::TreeNode("属性")) UI::TreePop();
        UI::TreeLeaf("Combat.Attack");
        for (int i = 0; i < 20; ++i) UI::Label(Format("第 {0} 行", i));
        UI::EndWindow();
    });
    ClickAt(100, 160);
    Type("龙之塔 dragon");
    // Only selects, so that the picture shows a selection; the name must stay as it was typed.
    Chord({key::kLeftShift, key::kLeftControl, key::kLeft});
    EXPECT_EQ(name, "龙之塔 dragon");
    SavePicture("vesk_widgets");
    const Color32 covered = Picture().At(500, 400);
    EXPECT_LT(covered.g, field.g);
    EXPECT_GT(covered.b, covered.r);
    ClickAt(100, 225);
    MoveTo(At(100, 310));
    SavePicture("vesk_dropdown");
}

}  // namespace
}  // namespace game
