#pragma once

#include <compare>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

namespace game {

// A text that is a key: a content id, a source's stable id. Equal texts share one copy, so that comparing
// costs no more than a pointer; the copy goes with its last holder, since every unit brings keys of its own.
// The default value is "none", which is not the empty text. Main thread only.
class InternedText {
public:
    constexpr InternedText() = default;
    InternedText(std::string_view text);
    InternedText(const std::string& text) : InternedText(std::string_view(text)) {}
    InternedText(const char* text) : InternedText(std::string_view(text)) {}
    InternedText(const InternedText& other) noexcept : text_(other.text_) {
        if (text_) ++text_->holders;
    }
    InternedText& operator=(const InternedText& other) noexcept {
        InternedText copy(other);
        std::swap(text_, copy.text_);
        return *this;
    }
    constexpr ~InternedText() {
        if (text_ && --text_->holders == 0) Release(text_);
    }

    // How many different texts are held now.
    static std::size_t Count();

    bool IsSet() const { return text_ != nullptr; }
    // The empty text when there is none. The reference holds as long as somebody holds the text.
    const std::string& Text() const;

    bool operator==(const InternedText&) const = default;
    // By the characters' bytes; "none" comes first.
    std::strong_ordering operator<=>(const InternedText& other) const;

private:
    friend struct std::hash<InternedText>;
    struct Shared {
        std::string text;
        std::size_t holders = 0;
    };
    struct Table;
    static void Release(Shared* text) noexcept;

    Shared* text_ = nullptr;
};

}  // namespace game

template <>
struct std::hash<game::InternedText> {
    std::size_t operator()(const game::InternedText& text) const noexcept {
        return std::hash<const void*>{}(text.text_);
    }
};
