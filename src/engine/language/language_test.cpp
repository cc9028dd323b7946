/*
 * Checks lookup, fallbacks, filling, damaged content and the order of notices against real JSON
 * files in a temporary folder. The fixture writes three locales, then makes the Language that
 * reads them; a test that needs other content overwrites a file before a Language reads it. As the
 * fixture's Language is the last one made, components that bind to the shared one get it too.
 * LogCapture counts what the code logs instead of throwing.
 */
#include "engine/base/log.h"
#include "engine/content/content_files.h"
#include "engine/language/localized_text.h"
#include "engine/scene/world.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace engine {
namespace {

using testing::ElementsAre;
using State = TextEntry::State;

struct LanguageTest : testing::Test {
    LanguageTest() {
        // The chain runs from zh-Hans-x-plain to zh-Hans to en. The first has no folder of texts,
        // the second lacks B_Name, and the last has an empty entry, so each way of missing a text
        // has its case.
        Write("locales", R"([{"code": "en", "name": "English", "language": "en"},
                             {"code": "zh-Hans", "name": "简体中文", "language": "zh", "fallback": "en"},
                             {"code": "zh-Hans-x-plain", "language": "zh", "fallback": "zh-Hans"}])");
        Write("en/Tower",
              R"({"A_Name": "Popper", "B_Name": "Wall", "Count": "{0} shots, {1:D2}", "Empty": ""})");
        Write("zh-Hans/Tower", R"({"A_Name": "啪啪枪", "Count": "{0} 发"})");
        files.emplace(std::vector<FilePath>{folder});
        language.emplace(&*files);
    }
    ~LanguageTest() override {
        language.reset();
        std::filesystem::remove_all(folder);
    }
    void Write(const std::string& name, std::string_view text) const {
        const FilePath file = folder / "Localization" / (name + ".json");
        std::filesystem::create_directories(file.parent_path());
        WriteFile(file, text);
    }
    void Select(std::string_view code) { language->Select(language->FindLocale(code)); }

    // The process id keeps test processes that run side by side out of each other's folder.
    FilePath folder = std::filesystem::temp_directory_path() / ("language_test_" + std::to_string(getpid()));
    std::optional<ContentFiles> files;
    std::optional<Language> language;
};

TEST_F(LanguageTest, LooksUpInTheSelectedLocaleAndItsFallbacks) {
    EXPECT_EQ(language->Text("Tower", "A_Name"), "A_Name");
    Select("zh-Hans");
    EXPECT_EQ(language->Text("Tower", "A_Name"), "啪啪枪");
    EXPECT_EQ(language->Text("Tower", "B_Name"), "Wall");
    EXPECT_EQ(language->Text("Tower", "A_Name", {}, language->FindLocale("en")), "Popper");
    EXPECT_EQ(language->Text("Tower", "C_Name"), "C_Name");
    // Text() has just found B_Name in en, but Find() stays with the tables of zh-Hans.
    EXPECT_EQ(language->Find("Tower", "B_Name").state, State::NoEntry);
    EXPECT_EQ(language->Find("Nothing", "B_Name").state, State::NoTable);
    EXPECT_EQ(language->CountKeys("Tower", "B_"), 1);
    EXPECT_EQ(language->CountKeys("Nothing", ""), 0);
    Select("en");
    EXPECT_EQ(language->Find("Tower", "Empty").state, State::EmptyValue);
    EXPECT_EQ(language->Find("Tower", "A_Name").text, "Popper");
}

TEST_F(LanguageTest, ALocaleWithoutTextsHasThoseOfItsFallback) {
    Select("zh-Hans-x-plain");
    EXPECT_EQ(language->Find("Tower", "A_Name").text, "啪啪枪");
    // The locale takes over the tables of zh-Hans alone, without merging those of en; it is Text()
    // that walks on to "Wall".
    EXPECT_EQ(language->Find("Tower", "B_Name").state, State::NoEntry);
    EXPECT_EQ(language->Text("Tower", "B_Name"), "Wall");
}

TEST_F(LanguageTest, FillsArgumentsAndTellsOnceWhenTheyDoNotFit) {
    Select("en");
    EXPECT_EQ(language->Text("Tower", "Count"), "{0} shots, {1:D2}");
    EXPECT_EQ(language->Text("Tower", "Count", {2.5f, 7}), "2.5 shots, 07");
    LogCapture log;
    // The place {1:D2} has no argument here. Told texts are remembered for the whole process, so
    // the count of one needs this text not to have failed earlier.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(language->Text("Tower", "Count", {1}), "{0} shots, {1:D2}");
    EXPECT_EQ(log.Count(LogType::Warning), 1);
}

TEST_F(LanguageTest, ATextHasItsOwnWordsForOneAndForSeveral) {
    constexpr std::string_view kText = "{0} {0:wound|wounds} every {1:tile|{1} tiles}";
    const struct {
        TextArguments arguments;
        // Tags are left out before the comparison, and the whole of the rest must be "1": "1 → 2"
        // and "1%" take the second form, as do 0 and 0.5. The form "{1} tiles" has a place of its
        // own, which is filled afterwards.
        std::string_view text;
    } cases[] = {{{1, 2.0f}, "1 wound every 2 tiles"},
                 {{0, "1"}, "0 wounds every tile"},
                 {{"<color=red>1</color>", 0.5f}, "<color=red>1</color> wound every 0.5 tiles"},
                 {{"<color=red>1</color> → <color=red>2</color>", 1},
                  "<color=red>1</color> → <color=red>2</color> wounds every tile"},
                 {{"11", "1%"}, "11 wounds every 1% tiles"}};
    for (const auto& one : cases) EXPECT_EQ(Language::Fill(kText, one.arguments), one.text);
    // Without its value, or without an end, a place stays as it is written.
    EXPECT_EQ(Language::ChooseForms("{1:a|b} {0:a|b", {1}), "{1:a|b} {0:a|b");
}

TEST_F(LanguageTest, StartsEvenWhenTheSelectorFails) {
    LogCapture log;
    language->Start([](auto) -> const Locale* { throw Error(ErrorKind::InvalidOperation, "none"); });
    EXPECT_TRUE(language->IsStarted());
    EXPECT_EQ(language->Selected(), nullptr);
    EXPECT_EQ(log.Count(LogType::Exception), 1);
}

TEST_F(LanguageTest, ADamagedListOfLanguagesKeepsNobodyWaiting) {
    // The fixture's language has its list already, so only the one made below meets the damage.
    // The entry before the wrong one is kept and becomes the start's choice.
    Write("locales", R"([{"code": "en"}, {"code": 5}])");
    LogCapture log;
    Language damaged(&*files);
    damaged.Start([](std::span<const Locale> locales) { return locales.empty() ? nullptr : &locales[0]; });
    EXPECT_TRUE(damaged.IsStarted());
    EXPECT_EQ(log.Count(LogType::Error), 1);
}

TEST_F(LanguageTest, AWrongEntryCostsNoOtherOfItsTable) {
    // Written before en is first selected, as its tables are read once. The number 5 is the
    // twelfth character of the first line, hence 1:12 in the fault.
    Write("en/Tower", "{\"A_Name\": 5,\n \"B_Name\": \"Wall\"}");
    LogCapture log;
    Select("en");
    EXPECT_EQ(language->Text("Tower", "B_Name"), "Wall");
    EXPECT_EQ(language->Text("Tower", "A_Name"), "A_Name");
    EXPECT_TRUE(log.Has(LogType::Error, "Localization/en/Tower.json:1:12: a text is wanted"));
}

TEST_F(LanguageTest, AListenerThatFailsKeepsTheOthersInformed) {
    LogCapture log;
    int heard = 0;
    const Subscription broken =
        language->selectedLocaleChanged.Subscribe([](const Locale*) { ThrowInvalidOperation("broken"); });
    const Subscription fine = language->selectedLocaleChanged.Subscribe([&](const Locale*) { ++heard; });
    Select("en");
    EXPECT_EQ(heard, 1);
    EXPECT_EQ(log.Count(LogType::Exception), 1);
}

TEST_F(LanguageTest, BoundTextsChangeBeforeTheEventIsRaised) {
    std::vector<std::string> heard;
    TextBinding binding(*language);
    const Subscription text = binding.delivered.Subscribe([&](const std::string& t) { heard.push_back(t); });
    const Subscription change = language->selectedLocaleChanged.Subscribe(
        [&](const Locale* locale) { heard.push_back(locale->code); });
    Select("en");
    binding.Set("Tower", "Count", {3, 4});
    Select("zh-Hans");
    Select("zh-Hans");
    // The first "en" comes alone because nothing is bound yet. Set() delivers at once, a change of
    // locale delivers before its event, and selecting zh-Hans again adds nothing.
    EXPECT_THAT(heard, ElementsAre("en", "3 shots, 04", "3 发", "zh-Hans"));

    heard.clear();
    binding.SetEnabled(false);
    binding.SetArguments({5});
    Select("en");
    binding.SetEnabled(true);
    binding.Clear();
    Select("zh-Hans");
    // While disabled, the binding keeps the new argument silently and delivers on being enabled;
    // one argument is too few for the text, so it comes unfilled. Once cleared it is silent, and
    // just the event is heard.
    EXPECT_THAT(heard, ElementsAre("en", "{0} shots, {1:D2}", "zh-Hans"));
}

struct TestLabel : Component, TextReceiver {
    std::string shown;
    void ReceiveText(const std::string& text) override { shown = text; }
};

TEST_F(LanguageTest, ComponentsFillTheLabelsOnTheirObjectWhileLive) {
    World world;
    Select("en");
    SceneObject& object = world.Create("Label");
    auto& label = object.Add<TestLabel>();
    auto& text = object.Add<LocalizedText>();
    text.binding.Set("Tower", "A_Name");
    EXPECT_EQ(label.shown, "Popper");
    // Going inactive disables the binding, so the label keeps "Popper" until the object is active
    // again and the binding delivers the current text.
    object.SetActive(false);
    Select("zh-Hans");
    EXPECT_EQ(label.shown, "Popper");
    object.SetActive(true);
    EXPECT_EQ(label.shown, "啪啪枪");

    // Listeners measure labels, so all have their new texts by then; a label that was let go keeps its own.
    auto& let = world.Create("Let go").Add<TestLabel>();
    auto& binding = let.Object().Add<LocalizedText>().binding;
    binding.Set("Tower", "B_Name");
    binding.Clear();
    let.shown = "mine";
    std::string seen;
    const Subscription change = language->selectedLocaleChanged.Subscribe(
        [&](const Locale*) { seen = label.shown + ", " + let.shown; });
    Select("en");
    EXPECT_EQ(seen, "Popper, mine");
}

}  // namespace
}  // namespace engine
