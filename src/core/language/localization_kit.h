#pragma once

#include "core/prelude.h"
#include "engine/language/language.h"

namespace engine {
class Component;
}

namespace game {

// Texts by table and key, in the player's language, and labels that stay bound to one.
class LocalizationKit {
public:
    // The target's object shows the text from now on, in whatever language is selected.
    static void SetLocalization(Component* target, std::string table, std::string key,
                                TextArguments arguments = {});
    static void SetLocalVariables(Component* target, TextArguments arguments);

    // The key itself when neither the language nor its fallbacks have the text.
    static std::string GetLocalizedText(std::string_view table, std::string_view key,
                                        const TextArguments& arguments = {});
    static std::string GetLocalizedText(std::string_view table, std::string_view key, const Locale* locale);
    // These two look into the selected language first: what is missing there gives the key, or the fallback.
    static std::string GetLocalizedTextOrOriginal(std::string_view table, std::string_view key);
    static std::string GetLocalizedTextOrFallback(std::string_view table, std::string_view key,
                                                  std::string_view fallback);
    static int GetEntryCount(std::string_view table, std::string_view keyPrefix);

    // Chinese, Japanese and Korean stand wider apart; without a selected language too.
    static float GetCharacterSpacing(float cjkSpacing);
};

}  // namespace game
