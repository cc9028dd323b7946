#pragma once

#include "ui/front_end/settings/dropdown_widgets.h"

namespace engine {
struct Locale;
}

namespace game {

enum class ELanguage : std::int32_t {
    English,
    ChineseSimplified,
    ChineseTraditional,
    Japanese,
    Korean,
    Russian,
    Spanish,
    French,
    German,
    Italian,
    Portuguese,
    Unknown,
};

// Lists the languages that can be chosen, each by its own name.
class InitializeDropdownWithLanguage : public DropdownInitializer {
public:
    static ELanguage CurrentLanguage();
    static ELanguage LocaleToLanguage(const Locale* locale);
    // Whether choosing it brings up the notice about translations.
    static bool NeedEnsurePanel(ELanguage language) { return language >= ELanguage::Japanese; }
    static std::string GetLocalizedLanguageName(const Locale& locale);

    void RefreshDropdownOptions();
    void OnLanguageChanged(std::int32_t index);

    void OnStart() override;

private:
    std::vector<const Locale*> availableLocales_;
};

}  // namespace game
