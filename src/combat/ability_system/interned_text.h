#pragma once

#include <compare>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace game {

// A text that is a key: a content id, a source's stable id. Equal texts share one copy for the life of the
// program, so that copying and comparing cost no more than a pointer. The default value is "none", which is
// not the empty text.
class InternedText {
public:
    constexpr InternedText() = default;
    InternedText(std::string_view text);
    InternedText(const std::string& text) : InternedText(std::string_view(text)) {}
    InternedText(const char* text) : InternedText(std::string_view(text)) {}

    bool IsSet() const { return text_ != nullptr; }
    // The empty text when there is none.
    const std::string& Text() const;

    bool operator==(const InternedText&) const = default;
    // By the characters' bytes; "none" comes first.
    std::strong_ordering operator<=>(const InternedText& other) const;

private:
    friend struct std::hash<InternedText>;
    const std::string* text_ = nullptr;
};

}  // namespace game

template <>
struct std::hash<game::InternedText> {
    std::size_t operator()(game::InternedText text) const noexcept {
        return std::hash<const std::string*>{}(text.text_);
    }
};
