#pragma once

#include "engine/language/language.h"

namespace engine {

// A text that follows the language. It is delivered when it is bound, when its arguments or the language
// change, and when it is enabled again; cleared or disabled it delivers nothing.
class TextBinding {
public:
    explicit TextBinding(Language& language = Language::Shared());
    TextBinding(const TextBinding&) = delete;

    Event<const std::string&> delivered;

    // The first delivery has the arguments in place already.
    void Set(std::string table, std::string key, TextArguments arguments = {});
    void SetArguments(TextArguments arguments);
    void Refresh();
    void Clear();
    void SetEnabled(bool isEnabled);

    bool IsBound() const { return !key_.empty(); }
    bool IsEnabled() const { return isEnabled_; }
    const std::string& Table() const { return table_; }
    const std::string& Key() const { return key_; }
    const TextArguments& Arguments() const { return arguments_; }

private:
    Language& language_;
    std::string table_, key_;
    TextArguments arguments_;
    bool isEnabled_ = true;
    Subscription refreshed_;
};

}  // namespace engine
