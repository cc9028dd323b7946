#pragma once

#include "core/prelude.h"
#include "engine/language/language.h"
#include "engine/scene/component.h"

namespace game {

// Which languages a player may choose: all but the reviewed one, or only that one while the variant locks it.
class ContentVariantLocalization {
public:
    static constexpr std::string_view LanguagePrefsKey = "SelectedLanguage";

    // For the program's start: chooses the language that the game begins with.
    static void Start();
    static bool IsReviewedLocale(const Locale* locale);
    static bool IsSelectable(const Locale* locale);
    // Selects and remembers it. Nothing happens for a locale that can't be chosen.
    static void ApplyPlayerLanguage(const Locale* locale);
};

// Chooses the language that the game starts with: the locked one, the one that the player chose last, the
// system's, or English. Hand it to Language::Start.
class ContentVariantLocaleSelector {
public:
    // A locked language that isn't there is an invalid-operation error: no other may take its place.
    static const Locale* GetStartupLocale(std::span<const Locale> available);
    // With the system's language as SystemLanguage() names it.
    static const Locale* GetStartupLocale(std::span<const Locale> available, std::string_view systemLanguage);
};

// Starts the language with the persistent scene, and tells when it is one that the content variant doesn't
// allow.
class LocalizationInitialization : public Component {
public:
    void OnCreate() override { ContentVariantLocalization::Start(); }
    void OnStart() override;
};

}  // namespace game
