/*
 * Fills a dropdown with the locales a player may select, marks the current one and applies the one
 * that is picked. The selectable locales are gathered once at start, and an entry's index in the
 * dropdown is its index in that vector, which is how a choice finds its locale again. The names
 * are rebuilt whenever the selected locale changes, whether the change came from here or from
 * elsewhere.
 */
#include "ui/front_end/settings/language_dropdown.h"

#include "core/language/content_variant_localization.h"
#include "core/language/localization_kit.h"
#include "core/variants/content_variant.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "ui/front_end/settings/setting_panel.h"

namespace game {

using Languages = InitializeDropdownWithLanguage;

REGISTER_TYPE(InitializeDropdownWithLanguage);

namespace {

// By ELanguage.
constexpr std::string_view kCodes[] = {"en", "zh-Hans", "zh-Hant", "ja", "ko", "ru",
                                       "es", "fr",      "de",      "it", "pt"};
constexpr std::string_view LocalizationTable = "UI_Setting", LanguageKey = "Language";

// Unknown for any other.
ELanguage LocaleCodeToLanguage(std::string_view code) {
    // For a code that isn't listed the search ends at index 11, which is ELanguage::Unknown; "ja"
    // gives 3, Japanese. So the table must keep the enum's order and have one entry for each value
    // before Unknown.
    return static_cast<ELanguage>(std::ranges::find(kCodes, code) - std::begin(kCodes));
}

}  // namespace

ELanguage Languages::CurrentLanguage() {
    return LocaleToLanguage(Language::Shared().Selected());
}

ELanguage Languages::LocaleToLanguage(const Locale* locale) {
    if (!locale) return ELanguage::Unknown;
    // Tested before the code is looked at, so a reviewed locale counts as ChineseSimplified
    // whatever its code is.
    if (ContentVariantLocalization::IsReviewedLocale(locale)) return ELanguage::ChineseSimplified;
    return LocaleCodeToLanguage(locale->code);
}

std::string Languages::GetLocalizedLanguageName(const Locale& locale) {
    if (ContentVariantLocalization::IsReviewedLocale(&locale) ||
        LocaleToLanguage(&locale) == ELanguage::Unknown)
        return locale.name;
    const std::string name = LocalizationKit::GetLocalizedText(LocalizationTable, LanguageKey, &locale);
    // An empty text or the bare key counts as untranslated, and the locale's own name takes its
    // place.
    return name.empty() || name == LanguageKey ? locale.name : name;
}

void Languages::OnStart() {
    for (const Locale& locale : Language::Shared().Locales())
        if (ContentVariantLocalization::IsSelectable(&locale)) availableLocales_.push_back(&locale);
    List().SetInteractable(!ContentVariantRuntime::IsLanguageLocked());
    RefreshDropdownOptions();
    List().valueChanged.listeners.Add(this, &Languages::OnLanguageChanged);
    Language::Shared().selectedLocaleChanged.Add(this, [this](const Locale*) { RefreshDropdownOptions(); });
    SetupItemPointerDownAudio();
}

void Languages::RefreshDropdownOptions() {
    std::vector<std::string> names;
    std::int32_t selected = 0;
    for (const Locale* locale : availableLocales_) {
        if (locale == Language::Shared().Selected()) selected = static_cast<std::int32_t>(names.size());
        names.push_back(GetLocalizedLanguageName(*locale));
    }
    List().SetOptions(names);
    // Without notice, so that a refresh after a change of language doesn't lead back into
    // OnLanguageChanged.
    List().SetValueWithoutNotice(selected);
}

void Languages::OnLanguageChanged(std::int32_t index) {
    if (index < 0 || index >= std::ssize(availableLocales_) || ContentVariantRuntime::IsLanguageLocked())
        return;
    const Locale* locale = availableLocales_[static_cast<std::size_t>(index)];
    ContentVariantLocalization::ApplyPlayerLanguage(locale);
    // The notice comes up from Japanese onwards, Unknown included; English and both kinds of
    // Chinese pass without it.
    if (SettingPanel* window = SettingPanel::Find(); window && NeedEnsurePanel(LocaleToLanguage(locale)))
        window->OpenEnsurePanel(EnsurePanelType::ChangeLanguage);
}

}  // namespace game
