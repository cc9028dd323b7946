/*
 * Looks up the set-up texts and falls back to the caller's text, or for a custom difficulty to the
 * modifier's own name with its value filled in.
 */
#include "run/setup/teleport_ui_localization.h"

#include "core/language/localization_kit.h"
#include "engine/language/language.h"
#include "run/difficulty/difficulty_profile.h"

namespace game {

std::string TeleportUILocalization::Get(std::string_view key, std::string_view fallback,
                                        const TextArguments& arguments) {
    const std::string text = LocalizationKit::GetLocalizedText("UI_Teleport", key, arguments);
    // A missing text comes as its key, but a button may really say "Confirm".
    const bool isMissing = text == key && !Language::Shared().Find("UI_Teleport", key);
    // An empty table entry counts as missing too.
    return text.empty() || isMissing ? std::string(fallback) : text;
}

std::string TeleportUILocalization::GetCustomDifficultyDescription(
    const CustomDifficultyModifierDefinition& definition, std::int32_t level) {
    const std::string value = definition.GetLocalizationParam(level);
    // An empty value gets no colour tags. Only the fallback receives the coloured form; the
    // table's text is given the bare value.
    const std::string shownValue = value.empty() ? "" : "<color=#E30000>" + value + "</color>";
    return Get("CustomDifficulty_" + definition.SelectionKey, Language::Fill(definition.Name, {shownValue}),
               {value});
}

}  // namespace game
