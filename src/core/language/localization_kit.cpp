/*
 * Offers texts by table and key, either bound to a component's object or returned as strings.
 * Binding goes through BindingOf, which finds or adds the LocalizedText; the string lookups and
 * the key count ask the shared Language directly.
 */
#include "core/language/localization_kit.h"

#include "core/logging/game_log.h"
#include "engine/language/localized_text.h"
#include "engine/scene/object.h"

#include <algorithm>

namespace game {
namespace {

// Adds a LocalizedText when the object has none, so callers needn't prepare it. A null target is
// logged and gives null, which makes the callers do nothing.
TextBinding* BindingOf(Component* target) {
    if (target) return &target->Object().GetOrAdd<LocalizedText>().binding;
    GameLog::LogError("Target component is null.");
    return nullptr;
}

}  // namespace

void LocalizationKit::SetLocalization(Component* target, std::string table, std::string key,
                                      TextArguments arguments) {
    if (TextBinding* binding = BindingOf(target))
        binding->Set(std::move(table), std::move(key), std::move(arguments));
}

void LocalizationKit::SetLocalVariables(Component* target, TextArguments arguments) {
    if (TextBinding* binding = BindingOf(target)) binding->SetArguments(std::move(arguments));
}

std::string LocalizationKit::GetLocalizedText(std::string_view table, std::string_view key,
                                              const TextArguments& arguments) {
    return Language::Shared().Text(table, key, arguments);
}

std::string LocalizationKit::GetLocalizedText(std::string_view table, std::string_view key,
                                              const Locale* locale) {
    return Language::Shared().Text(table, key, {}, locale);
}

std::string LocalizationKit::GetLocalizedTextOrOriginal(std::string_view table, std::string_view key) {
    // The key serves as its own fallback, so a missing text shows up as its key and an empty key
    // gives an empty string.
    return GetLocalizedTextOrFallback(table, key, key);
}

std::string LocalizationKit::GetLocalizedTextOrFallback(std::string_view table, std::string_view key,
                                                        std::string_view fallback) {
    // An empty key skips the lookup and goes straight to the fallback.
    const TextEntry entry = key.empty() ? TextEntry{} : Language::Shared().Find(table, key);
    return std::string(entry ? entry.text : fallback);
}

int LocalizationKit::GetEntryCount(std::string_view table, std::string_view keyPrefix) {
    return Language::Shared().CountKeys(table, keyPrefix);
}

float LocalizationKit::GetCharacterSpacing(float cjkSpacing) {
    constexpr std::string_view kWide[] = {"zh", "ja", "ko"};
    const Locale* selected = Language::Shared().Selected();
    // Compares the language part, not the whole code, so "zh-Hans" counts as "zh" and keeps the
    // spacing, while "en" gets 0.
    return !selected || std::ranges::find(kWide, selected->language) != std::end(kWide) ? cjkSpacing : 0;
}

}  // namespace game
