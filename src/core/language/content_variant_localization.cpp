/*
 * Decides which language the game starts in and which ones a player may switch to. Start passes a
 * chooser to the shared Language; the chooser looks at the variant's lock, then the saved choice,
 * the system's language and English. IsSelectable holds the rule that both the chooser and
 * ApplyPlayerLanguage obey. The component starts all this in OnCreate and checks the outcome from
 * OnStart.
 */
#include "core/language/content_variant_localization.h"

#include "core/logging/game_log.h"
#include "core/variants/content_variant.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/routine.h"
#include "engine/storage/preferences.h"
#include "engine/text/whole_words.h"
#include "engine/time/waits.h"
#include "engine/window/window.h"

#include <algorithm>

namespace game {
namespace {

constexpr std::string_view kEnglish = "en";
// Chinese that says neither script nor region starts in English, like every language that isn't listed.
constexpr std::string_view kSystemLanguages[] = {"fr", "de", "it", "ja",      "ko",
                                                 "pt", "ru", "es", "zh-Hans", "zh-Hant"};

// Compares whole codes, so "zh" doesn't find "zh-Hans". The result points into the caller's span
// and is valid only as long as its storage.
const Locale* Find(std::span<const Locale> available, std::string_view code) {
    const auto found = std::ranges::find(available, code, &Locale::code);
    return found == available.end() ? nullptr : &*found;
}

// Waits frame by frame, because the selection means nothing before the language has started. A
// start without any selection is reported too, since IsSelectable is false for null.
Routine CheckStart() {
    while (!Language::Shared().IsStarted()) co_await NextFrame();
    if (!ContentVariantLocalization::IsSelectable(Language::Shared().Selected()))
        GameLog::LogError("本地化启动语言不符合内容版本配置，请检查 Startup Locale Selector。");
}

}  // namespace

REGISTER_TYPE(LocalizationInitialization);

// The word list is set for the whole process, so a reset empties it.
REGISTER_HOOK(ProcessStage::Reset, "WholeWords", [] { KeepWordsWhole({}); });

void ContentVariantLocalization::Start() {
    // No other language of ours is written without blanks.
    if (const auto words = Load<TextAsset>("Localization/zh-Hans/Words")) KeepWordsWhole(words->Text());
    Language::Shared().Start([](std::span<const Locale> available) {
        return ContentVariantLocaleSelector::GetStartupLocale(available);
    });
}

bool ContentVariantLocalization::IsReviewedLocale(const Locale* locale) {
    return locale && locale->code == ContentVariantRuntime::FixedLocaleCode();
}

bool ContentVariantLocalization::IsSelectable(const Locale* locale) {
    // Comparing the two flags covers both cases: unlocked (false) accepts only locales that aren't
    // reviewed, locked (true) only the reviewed one.
    return locale && IsReviewedLocale(locale) == ContentVariantRuntime::IsLanguageLocked();
}

void ContentVariantLocalization::ApplyPlayerLanguage(const Locale* locale) {
    // The lock is tested on its own because IsSelectable would accept the reviewed locale while
    // locked, and that would overwrite the player's saved choice.
    if (ContentVariantRuntime::IsLanguageLocked() || !IsSelectable(locale)) return;
    Language::Shared().Select(locale);
    Preferences::Shared().SetText(LanguagePrefsKey, locale->code);
    Preferences::Shared().Flush();
}

const Locale* ContentVariantLocaleSelector::GetStartupLocale(std::span<const Locale> available) {
    return GetStartupLocale(available, SystemLanguage());
}

const Locale* ContentVariantLocaleSelector::GetStartupLocale(std::span<const Locale> available,
                                                             std::string_view systemLanguage) {
    // Comes before the preferences are read, so a saved language can't get past the lock.
    if (ContentVariantRuntime::IsLanguageLocked()) {
        const std::string& code = ContentVariantRuntime::FixedLocaleCode();
        if (const Locale* locked = Find(available, code)) return locked;
        ThrowInvalidOperation("过审 Locale '" + code + "' 缺失，禁止回退到普通语言。");
    }
    // Null when the saved code is no longer available. That and a saved reviewed locale both fail
    // the next test and lead on to the system's language.
    const Locale* saved =
        Find(available, Preferences::Shared().GetText(ContentVariantLocalization::LanguagePrefsKey));
    if (ContentVariantLocalization::IsSelectable(saved)) return saved;
    const bool isListed = std::ranges::find(kSystemLanguages, systemLanguage) != std::end(kSystemLanguages);
    const Locale* system = isListed ? Find(available, systemLanguage) : nullptr;
    // A listed language without a locale also ends in English. The result is null only if English
    // is missing as well.
    return system ? system : Find(available, kEnglish);
}

void LocalizationInitialization::OnStart() {
    StartRoutine(CheckStart());
}

}  // namespace game
