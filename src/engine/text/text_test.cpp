#include "engine/base/text.h"
#include "engine/base/log.h"
#include "engine/base/unicode.h"
#include "engine/text/distance_field.h"
#include "engine/text/text_layout.h"
#include "engine/text/whole_words.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(DistanceField, MeasuresBothSidesOfAnEdgeExactly) {
    // A square of 8 × 8 double-size pixels: 4 × 4 texels, margin 4.
    const std::vector<std::uint8_t> square(64, 255);
    const auto field = MakeDistanceField(square, 8, 8, 4);
    const int width = FieldLength(8, 4);
    ASSERT_EQ(width, 12);
    const auto at = [&](int x, int y) {
        return static_cast<int>(field[static_cast<std::size_t>(y * width + x)]);
    };
    // Texel centres lie half a texel from the edge; a texel is 32 steps.
    EXPECT_NEAR(at(4, 6), 128 + 16, 9);
    EXPECT_NEAR(at(3, 6), 128 - 16, 9);
    EXPECT_NEAR(at(1, 6), 128 - 80, 9);
    EXPECT_NEAR(at(5, 6), 128 + 48, 9);
    EXPECT_EQ(at(4, 6), at(7, 6));
    EXPECT_EQ(at(6, 3), at(3, 6));
}

struct TextTest : ::testing::Test {
    Font font{"Test", {"NotoSansCJK-Regular.ttc", 2, 32, 4, 256}};
    TextStyle style;
    TextLayout layout;
    void SetUp() override {
        style.font = font;
        style.size = 32;
    }
    std::string LineText(std::string_view source, std::size_t line) {
        const TextLine& l = layout.Lines().at(line);
        std::u32string text;
        for (int i = l.begin; i < l.end; ++i)
            text += layout.Markup().characters[static_cast<std::size_t>(i)].code;
        std::string result;
        for (const char32_t c : text) result += c < 128 ? std::string(1, static_cast<char>(c)) : "*";
        (void)source;
        return result;
    }
    std::string ShownLines() const {
        std::string shown;
        for (const TextLine& line : layout.Lines()) {
            for (int i = line.begin; i < line.end; ++i)
                AppendCharacter(shown, layout.Markup().characters[static_cast<std::size_t>(i)].code);
            shown += '/';
        }
        return shown;
    }
};

TEST_F(TextTest, TagsAreReadAndDrawNothing) {
    MarkupText markup;
    struct Case {
        const char* text;
        std::size_t characters;
    };
    for (const Case& c :
         {Case{"<b>12</b>", 2}, Case{"a < b", 5}, Case{"<unknown>x", 1}, Case{"<sprite name=\"暴击\">5", 2},
          Case{"<sprite name=\"\">5", 1}, Case{"", 0}, Case{"<color=#FF0000>r</color>", 1}}) {
        ReadMarkup(c.text, 32, false, true, markup);
        EXPECT_EQ(markup.characters.size(), c.characters) << c.text;
    }
    ReadMarkup("a<size=150%>b<color=red>c</size>d</color>e<voffset=-7px>f", 20, false, true, markup);
    const auto state = [&](std::size_t i) {
        return markup.states[static_cast<std::size_t>(markup.characters[i].state)];
    };
    EXPECT_EQ(state(1).size, 30);
    EXPECT_TRUE(state(2).hasColor);
    EXPECT_EQ(state(3).size, 20);
    EXPECT_TRUE(state(3).hasColor);
    EXPECT_FALSE(state(4).hasColor);
    EXPECT_EQ(state(5).rise, -7);
}

TEST_F(TextTest, LatinWrapsAtBlanksChineseBetweenCharacters) {
    const float word = TextLayout::Measure("Dragons", style).x;
    layout.Set("Dragons sleep late", style, {word * 1.05f, 500});
    EXPECT_EQ(layout.Lines().size(), 3u);
    EXPECT_EQ(LineText("", 0), "Dragons ");
    const Vector2 oneCharacter = TextLayout::Measure("龙", style);
    layout.Set("龙在睡觉，别吵。", style, {oneCharacter.x * 4.5f, 500});
    // The comma would begin the second line, so it takes the character before it along.
    EXPECT_EQ(layout.Lines()[0].end, 3);
    // A figure keeps to its name.
    for (const float width : {3.7f, 5.0f}) {
        layout.Set("射程 生命\u00A040", style, {oneCharacter.x * width, 500});
        EXPECT_EQ(LineText("", 1), "***40");
    }
    layout.Set("射程 攻速（上限4）\u00A03", style, {oneCharacter.x * 9.0f, 500});
    EXPECT_EQ(layout.Lines()[0].end, 3);
    layout.Set("Extraordinarily", style, {word, 500});
    EXPECT_GT(layout.Lines().size(), 1u);
    EXPECT_LE(layout.Size().x, word + 1);
    layout.Set("a\n\nb\n", style, {500, 500});
    EXPECT_EQ(layout.Lines().size(), 4u);
}

TEST_F(TextTest, CentredLinesAreEvenAndEndWithAPhrase) {
    const float character = TextLayout::Measure("龙", style).x;
    const auto linesOf = [&](const std::string& text, float width) {
        layout.Set(text, style, {width, 500});
        std::vector<int> lengths;
        for (const TextLine& line : layout.Lines()) {
            lengths.push_back(line.end - line.begin);
            EXPECT_LE(line.width, width + 0.1f);
        }
        return lengths;
    };
    const std::string dragon = "龙在炉边睡觉，请别吵醒他。";
    // None is left with a single character, which takes the word before it along.
    EXPECT_EQ(linesOf(dragon, character * 12.2f), (std::vector{10, 3}));
    EXPECT_GT(linesOf("龙在炉边睡觉，最多睡满时2。", character * 12.2f).back(), 2);
    EXPECT_EQ(linesOf("龙\n", character * 12.2f), (std::vector{2, 0}));
    KeepWordsWhole("吵醒");
    EXPECT_EQ(linesOf(dragon, character * 12.2f), (std::vector{9, 4}));
    KeepWordsWhole({});
    style.horizontal = HorizontalAlign::Center;
    EXPECT_EQ(linesOf(dragon, character * 12.2f), (std::vector{7, 6}));
    // Each paragraph by itself, and no line more than before.
    EXPECT_EQ(linesOf("龙龙\n" + dragon + "\n公主", character * 12.2f), (std::vector{3, 7, 7, 2}));
    const float words = TextLayout::Measure("The dragon sleeps beside the", style).x;
    EXPECT_EQ(linesOf("The dragon sleeps beside the hearth", words), (std::vector{18, 17}));
}

TEST_F(TextTest, CentredLinesKeepTheWordsOfTheListWhole) {
    KeepWordsWhole("商品 价格 刷新 商店 进入 回合 保留 道具 枪械\n之间 相邻 起来 触碰 敌人 伤害 的");
    const float character = TextLayout::Measure("龙", style).x;
    style.horizontal = HorizontalAlign::Center;
    const std::pair<const char*, std::vector<const char*>> cases[] = {
        {"点击商品的价格即可锁定。刷新商店或进入下一回合时它都会保留。",
         {"商品", "价格", "刷新", "商店", "进入", "回合", "保留"}},
        {"把它放在道具和枪械之间，两者就会像相邻一样连接起来。", {"道具", "枪械", "之间", "相邻", "起来"}},
        {"触碰公主的敌人每1.5秒受到8点伤害。", {"触碰", "敌人", "5秒", "8点", "伤害"}},
    };
    for (const auto& [text, words] : cases) {
        SCOPED_TRACE(text);
        layout.Set(text, style, {character * 9.2f, 500});
        const std::string shown = ShownLines();
        for (const char* word : words) EXPECT_NE(shown.find(word), shown.npos) << shown << " " << word;
    }
    EXPECT_TRUE(IsWithinWord(U'商', U'店') && IsWithinWord(U'店', U'的'));
    KeepWordsWhole({});
    EXPECT_FALSE(IsWithinWord(U'商', U'店') || IsWithinWord(U'店', U'的'));
}

TEST_F(TextTest, AFigureStaysWithItsWordAndAnArrowWithItsFigures) {
    KeepWordsWhole("射程 攻击");
    const float character = TextLayout::Measure("龙", style).x;
    const std::pair<const char*, const char*> cases[] = {
        {"所有枪械接下来的2 → 3次攻击发射双倍子弹。", "2 → 3"},
        {"Enemies have a 20% → 35% chance to leave a seed.", "20% → 35%"},
        {"相连枪械：攻击 -20%。穿透 +1。射程 +10%。", "射程 +10%。"},
        {"Linked guns: piercing +1. Range +10%.", "Range +10%."},
    };
    for (const HorizontalAlign align : {HorizontalAlign::Left, HorizontalAlign::Center})
        for (const auto& [text, whole] : cases)
            for (float width = 7; width < 20; width += 0.5f) {
                style.horizontal = align;
                layout.Set(text, style, {character * width, 500});
                EXPECT_NE(ShownLines().find(whole), std::string::npos) << ShownLines();
            }
    KeepWordsWhole({});
}

TEST_F(TextTest, AlignmentPutsTheTextWhereItSays) {
    const Vector2 area{400, 100};
    style.horizontal = HorizontalAlign::Right;
    style.vertical = VerticalAlign::Bottom;
    layout.Set("Fight", style, area);
    EXPECT_NEAR(layout.DrawnBounds().XMax(), 400, 4);
    EXPECT_LT(layout.DrawnBounds().YMax(), 50);
    style.horizontal = HorizontalAlign::Geometry;
    style.vertical = VerticalAlign::Geometry;
    layout.Set("Fight", style, area);
    EXPECT_NEAR(layout.DrawnBounds().Center().x, 200, 0.01f);
    EXPECT_NEAR(layout.DrawnBounds().Center().y, 50, 0.01f);
}

TEST_F(TextTest, AutoSizeTakesTheLargestThatFits) {
    style.hasAutoSize = true;
    style.minSize = 10;
    style.maxSize = 60;
    const Vector2 area{200, 60};
    layout.Set("A long sentence for a small button", style, area);
    EXPECT_LE(layout.Size().x, area.x + 0.1f);
    EXPECT_LE(layout.Size().y, area.y + 0.1f);
    EXPECT_GT(layout.FontSize(), 10);
    layout.Set("Go", style, area);
    EXPECT_GT(layout.FontSize(), 38);
}

TEST_F(TextTest, GlyphsNeverMoveWhenThousandsAreAdded) {
    FontCharacter first;
    ASSERT_TRUE(font.TryGetCharacter(U'龙', first));
    const Rect place = first.glyph->place;
    const auto read = [&] {
        const GlyphPage& page = *font.Pages()[static_cast<std::size_t>(first.glyph->page)];
        std::vector<std::uint8_t> pixels;
        for (int y = 0; y < static_cast<int>(place.height); ++y)
            for (int x = 0; x < static_cast<int>(place.width); ++x)
                pixels.push_back(page.pixels[static_cast<std::size_t>(
                    (static_cast<int>(place.y) + y) * page.width + static_cast<int>(place.x) + x)]);
        return pixels;
    };
    const auto before = read();
    std::string many;
    for (char32_t code = 0x4E00; code < 0x4E00 + 400; ++code)
        AppendCharacter(many, static_cast<char32_t>(code));
    font.AddCharacters(many);
    EXPECT_GT(font.Pages().size(), 5u);
    EXPECT_EQ(read(), before);
    EXPECT_EQ(first.glyph->place, place);
}

TEST_F(TextTest, AMissingCharacterComesFromAFallbackElseIsBlank) {
    Font latin{"Latin", {"DejaVuSans.ttf", 0, 32, 4, 256}};
    FontCharacter character;
    ASSERT_TRUE(latin.TryGetCharacter(U'龙', character));
    EXPECT_EQ(character.code, U' ');
    Font other{"Latin 2", {"DejaVuSans.ttf", 0, 32, 4, 256}};
    other.fallbacks.push_back(font);
    ASSERT_TRUE(other.TryGetCharacter(U'龙', character));
    EXPECT_EQ(character.font, &font);
    EXPECT_THROW(Font("None", {"NoSuchFile.ttf"}), Error);
}

TEST_F(TextTest, NoLineIsWiderThanItsAreaHoweverWordsFall) {
    for (const char* text :
         {"i extraordinarily long-lived dragons", "得到 25% 的金币，外加 extraordinarily 少的经验。"})
        for (float width = 40; width < 400; width += 7) {
            layout.Set(text, style, {width, 2000});
            for (std::size_t i = 0; i < layout.Lines().size(); ++i) {
                const TextLine& line = layout.Lines()[i];
                // A single letter may be wider than all the room there is.
                EXPECT_TRUE(line.width <= width + 0.1f || line.end - line.begin == 1) << text << " " << width;
            }
        }
}

TEST_F(TextTest, NumbersStayWithTheirSign) {
    const float sign = TextLayout::Measure("Cost -", style).x;
    layout.Set("Cost -25%", style, {sign * 1.1f, 500});
    EXPECT_EQ(LineText("", 0), "Cost ");
    EXPECT_EQ(LineText("", 1), "-25%");
}

TEST_F(TextTest, NumbersStayWithTheirSeconds) {
    for (const auto& [text, last] : {std::pair{"frozen for 0.6 s", "0.6 s"},
                                     {"frozen for 10 s.", "10 s."},
                                     {"frozen for 6 sheep", "sheep"}}) {
        layout.Set(text, style, {TextLayout::Measure(text, style).x - 2, 500});
        EXPECT_EQ(LineText("", 1), last);
    }
}

TEST_F(TextTest, AutoSizeShrinksBeforeItCutsAWord) {
    style.hasAutoSize = true;
    style.minSize = 10;
    style.maxSize = 60;
    layout.Set("Extraordinarily", style, {150, 500});
    EXPECT_EQ(layout.Lines().size(), 1u);
}

TEST_F(TextTest, QuotesAndDotsSuitTheTextAroundThem) {
    Font latin{"Latin", {"DejaVuSans.ttf", 0, 32, 4, 256}};
    // How many such marks of a text come from each face.
    const auto count = [&](std::string_view text) {
        layout.Set(text, style, {5000, 500});
        std::pair<int, int> counts;
        for (const TextQuad& quad : layout.Quads()) {
            const char32_t code = layout.Markup().characters[static_cast<std::size_t>(quad.character)].code;
            if (code >= 0x2018 && code <= 0x2026) ++(quad.font == &latin ? counts.first : counts.second);
        }
        return counts;
    };
    EXPECT_EQ(count("it’s"), std::pair(0, 1)) << "no face has another one";
    font.fallbacks = {latin};
    struct Case {
        const char* text;
        int latin, chinese;
    };
    for (const Case& c : {Case{"it’s", 1, 0},
                          {"“‘Run!’” he cried.", 4, 0},
                          {"Loading…", 1, 0},
                          {"加载中…", 0, 1},
                          {"他说“OK”。", 0, 2},
                          {"按 ‘E’ 键 “OK”", 0, 4},
                          {"他说“it’s OK”", 1, 2},
                          {"<b>“</b>龙<b>”</b>", 0, 2},
                          {"龙\n“Dragon”", 2, 0},
                          {"”", 0, 1}})
        EXPECT_EQ(count(c.text), std::pair(c.latin, c.chinese)) << c.text;
}

TEST_F(TextTest, AFallbackThatComesLaterIsAskedToo) {
    Font latin{"Latin", {"DejaVuSans.ttf", 0, 32, 4, 256}};
    FontCharacter character;
    ASSERT_TRUE(latin.TryGetCharacter(U'龙', character));
    ASSERT_EQ(character.code, U' ');
    {
        Font chinese{"Chinese", {"NotoSansCJK-Regular.ttc", 2, 32, 4, 256}};
        latin.fallbacks.push_back(chinese);
        ASSERT_TRUE(latin.TryGetCharacter(U'龙', character));
        EXPECT_EQ(character.code, U'龙');
    }
    // And one that is gone isn't.
    ASSERT_TRUE(latin.TryGetCharacter(U'龙', character));
    EXPECT_EQ(character.code, U' ');
}

TEST_F(TextTest, AFontWithoutItsFileIsToldOnceAndItsFallbacksDraw) {
    LogCapture log;
    Font lost;
    lost.EditRecipe().file = "NoSuchFile.ttf";
    lost.OnAssetEnabled();
    EXPECT_EQ(log.Count(LogType::Warning), 1);
    lost.fallbacks.push_back(font);
    style.font = lost;
    layout.Set("龙 Go", style, {500, 100});
    EXPECT_EQ(layout.Quads().size(), 3u);
    EXPECT_GT(layout.Size().y, style.size);
}

}  // namespace
}  // namespace engine
