/*
 * Delivers one text whenever its binding, arguments, enabled state or the language changes. These
 * paths meet in Refresh(), which looks the text up anew and stays silent while disabled or without
 * a key.
 */
#include "engine/language/text_binding.h"

namespace engine {

TextBinding::TextBinding(Language& language)
    : language_(language), refreshed_(language.refresh_.Subscribe([this] { Refresh(); })) {}

void TextBinding::Set(std::string table, std::string key, TextArguments arguments) {
    table_ = std::move(table);
    key_ = std::move(key);
    arguments_ = std::move(arguments);
    Refresh();
}

void TextBinding::SetArguments(TextArguments arguments) {
    arguments_ = std::move(arguments);
    Refresh();
}

void TextBinding::Refresh() {
    if (isEnabled_ && IsBound()) delivered.Raise(language_.Text(table_, key_, arguments_));
}

void TextBinding::Clear() {
    table_.clear();
    key_.clear();
    arguments_.clear();
}

void TextBinding::SetEnabled(bool isEnabled) {
    if (isEnabled == isEnabled_) return;
    isEnabled_ = isEnabled;
    // Disabling delivers nothing, since Refresh() checks the flag just set.
    Refresh();
}

}  // namespace engine
