/*
 * Tests the choice of the startup language, the lock of the reviewed variant, the remembered
 * choice and the text lookups. The fixture gives each test fresh preferences and the standard
 * variant. Some tests call the selector with a small list of locales, others create a Language,
 * which the code under test then reaches through Language::Shared().
 */
#include "core/language/content_variant_localization.h"
#include "core/language/localization_kit.h"
#include "core/variants/content_variant.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/scene/world.h"
#include "engine/storage/persistent_directory.h"
#include "engine/storage/preferences.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace game {
namespace {

constexpr char kKey[] = "SelectedLanguage";

struct LocalizationTest : testing::Test {
    // The folder is redirected before a test touches the preferences, so the user's own settings
    // stay out of it.
    LocalizationTest() {
        SetPersistentDirectory(folder);
        ContentVariantRuntime::Reset();
    }
    // Tests change the mode on the loaded profile itself, so it must be put back, or the lock
    // would carry over into the next test. The runtime is reset after that, and the folder goes
    // last, once the preferences are emptied.
    ~LocalizationTest() override {
        Load<ContentVariantProfile>(ContentVariantProfile::ResourcePath)->mode = ContentVariantMode::Standard;
        ContentVariantRuntime::Reset();
        Preferences::Shared().DeleteAll();
        std::filesystem::remove_all(folder);
    }
    std::string Startup(std::string_view systemLanguage) const {
        const Locale* locale = ContentVariantLocaleSelector::GetStartupLocale(locales, systemLanguage);
        return locale ? locale->code : "none";
    }
    // The process id keeps test programs that run at the same time out of each other's folder.
    FilePath folder =
        std::filesystem::temp_directory_path() / ("localization_test_" + std::to_string(getpid()));
    // Korean is left out on purpose, to have a listed system language without a locale. The
    // reviewed locale is last, so that pop_back can remove it.
    std::vector<Locale> locales{{"en"}, {"de"}, {"fr"}, {"ja"}, {"zh-Hans-x-reviewed"}};
};

TEST_F(LocalizationTest, StartsWithTheSavedLanguageElseTheSystemsElseEnglish) {
    EXPECT_EQ(Startup("de"), "de");
    // "ko" is a listed system language but has no locale here; "zh" isn't listed at all. Both end
    // in English by different ways.
    EXPECT_EQ(Startup("ko"), "en");
    EXPECT_EQ(Startup("zh"), "en");
    Preferences::Shared().SetText(kKey, "fr");
    EXPECT_EQ(Startup("ja"), "fr");
    // Reserved for the reviewed variant.
    Preferences::Shared().SetText(kKey, "zh-Hans-x-reviewed");
    // The saved code is found but isn't selectable while unlocked, so the system's language is
    // used.
    EXPECT_EQ(Startup("ja"), "ja");
}

TEST_F(LocalizationTest, ALockedLanguageHasNoSubstitute) {
    Load<ContentVariantProfile>(ContentVariantProfile::ResourcePath)->mode =
        ContentVariantMode::MainlandReviewed;
    EXPECT_EQ(Startup("de"), "zh-Hans-x-reviewed");
    Language language;
    // While locked, the call must neither select nor save anything, which the next two checks
    // confirm.
    ContentVariantLocalization::ApplyPlayerLanguage(language.FindLocale("en"));
    EXPECT_EQ(language.Selected(), nullptr);
    EXPECT_FALSE(Preferences::Shared().Has(kKey));
    locales.pop_back();
    try {
        Startup("de");
        // Reached only when no error was thrown: falling back to another language is the failure.
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.Message(), "过审 Locale 'zh-Hans-x-reviewed' 缺失，禁止回退到普通语言。");
    }
}

TEST_F(LocalizationTest, TheReviewedVariantStartsInChinese) {
    Load<ContentVariantProfile>(ContentVariantProfile::ResourcePath)->mode =
        ContentVariantMode::MainlandReviewed;
    Language language;
    ContentVariantLocalization::Start();
    ASSERT_NE(language.Selected(), nullptr);
    EXPECT_EQ(language.Selected()->code, "zh-Hans-x-reviewed");
    const std::string text = LocalizationKit::GetLocalizedTextOrOriginal("Tower", "T_Pistol_Name");
    EXPECT_EQ(text, language.Text("Tower", "T_Pistol_Name", {}, language.FindLocale("zh-Hans")));
    // Needed beside the comparison above: if the text were missing everywhere, both sides there
    // would be the same key and that check would still pass.
    EXPECT_NE(text, language.Text("Tower", "T_Pistol_Name", {}, language.FindLocale("en")));
}

TEST_F(LocalizationTest, ThePlayersChoiceIsRemembered) {
    Language language;
    ContentVariantLocalization::ApplyPlayerLanguage(language.FindLocale("zh-Hans"));
    EXPECT_EQ(Preferences::Shared().GetText(kKey), "zh-Hans");
    // With "zh-Hans" selected the given spacing comes back; after the switch to English below it
    // is 0.
    EXPECT_EQ(LocalizationKit::GetCharacterSpacing(2), 2);
    language.Select(language.FindLocale("en"));
    EXPECT_EQ(LocalizationKit::GetCharacterSpacing(2), 0);
    EXPECT_EQ(LocalizationKit::GetLocalizedTextOrOriginal("Tower", "T_Nothing"), "T_Nothing");
    EXPECT_EQ(LocalizationKit::GetLocalizedTextOrFallback("Tower", "", "fallback"), "fallback");
    EXPECT_EQ(LocalizationKit::GetEntryCount("Nothing", ""), 0);
    LogCapture log;
    LocalizationKit::SetLocalization(nullptr, "Tower", "T_Pistol_Name");
    EXPECT_TRUE(log.Has(LogType::Error, "Target component is null."));
}

TEST_F(LocalizationTest, AStartInAForbiddenLanguageIsTold) {
    World world;
    Language language;
    LogCapture log;
    // Starts the language with nothing selected before the component exists. The single error
    // expected below relies on the component's own start not replacing this one.
    language.Start([](auto) -> const Locale* { return nullptr; });
    world.Create("Check").Add<LocalizationInitialization>();
    // One step is enough for the check to report, because the language has already started and the
    // routine needn't wait.
    world.Step(0.1);
    EXPECT_EQ(log.Count(LogType::Error), 1);
}

TEST_F(LocalizationTest, ThePersistentSceneStartsTheLanguage) {
    World world;
    Language language;
    Preferences::Shared().SetText(kKey, "zh-Hans");
    LogCapture log;
    world.Create("Start").Add<LocalizationInitialization>();
    world.Step(0.1);
    EXPECT_EQ(language.Selected(), language.FindLocale("zh-Hans"));
    // No error shows that the saved language passed the check after the start.
    EXPECT_EQ(log.Count(LogType::Error), 0);
}

}  // namespace
}  // namespace game
