#include "engine/window/key_layout.h"

#include "engine/base/unicode.h"
#include "engine/scene/process_hooks.h"

namespace engine {
namespace {

// Latin letters end before the first, and our fonts before the second.
constexpr char32_t kOtherAlphabets = 0x370, kUndrawable = 0x700;

KeyLayout& Layout() {
    static KeyLayout layout;
    return layout;
}
REGISTER_HOOK(ProcessStage::Reset, "Key layout", [] { Layout().Set({}); });

bool IsLatinLetter(std::int32_t code) {
    return code >= 'a' && code <= 'z';
}
bool IsDigitCode(std::int32_t code) {
    return code >= '0' && code <= '9';
}
}  // namespace

KeyLayout& KeyLayout::Shared() {
    return Layout();
}

bool KeyLayout::IsUsSign(std::int32_t code) {
    constexpr std::string_view kSigns = "`-=[]\\;',./";
    return IsLatinLetter(code) || IsDigitCode(code) ||
           (code > 0 && code < 128 && kSigns.find(static_cast<char>(code)) != kSigns.npos);
}

void KeyLayout::Set(Signs signs) {
    std::erase_if(signs, [](const auto& key) { return key.second == static_cast<char32_t>(key.first); });
    if (signs == signs_) return;
    signs_ = std::move(signs);
    changed.Raise();
}

char32_t KeyLayout::SignAt(std::int32_t place) const {
    const auto found = signs_.find(place);
    return found == signs_.end() || found->second <= ' ' ? static_cast<char32_t>(place) : found->second;
}

bool KeyLayout::HasOtherAlphabet() const {
    for (std::int32_t place = 'a'; place <= 'z'; ++place)
        if (const char32_t sign = SignAt(place); sign >= kOtherAlphabets && IsLetter(sign)) return true;
    return false;
}

std::string KeyLayout::NameOf(std::int32_t place) const {
    if (!IsUsSign(place)) return {};
    char32_t sign = SignAt(place);
    // The digits stand on those keys everywhere, also where they take Shift. Keyboards of other alphabets
    // have the Latin letters too, and where a Hebrew W types an apostrophe, the letter is what one finds.
    const bool hasLatinToo = IsLatinLetter(place) && !IsLetter(sign) && HasOtherAlphabet();
    if (IsDigitCode(place) || hasLatinToo || sign >= kUndrawable) sign = static_cast<char32_t>(place);
    // Some letters share their capital: a Greek keyboard has two sigmas.
    const char32_t capital = ToUpper(sign);
    std::string name;
    AppendCharacter(name, ToLower(capital) == sign ? capital : sign);
    return name;
}

std::int32_t KeyLayout::PlaceOf(std::int32_t sign) const {
    if (SignAt(sign) == static_cast<char32_t>(sign)) return sign;
    for (const auto& [place, printed] : signs_)
        if (printed == static_cast<char32_t>(sign)) return place;
    return sign;
}

std::int32_t KeyLayout::PlaceOfPrinted(std::int32_t code) const {
    // A French 6 prints a dash, and so was known as the same key as the one with the dash on a US keyboard.
    // Who reads "-" in the list of keys means the one that prints it.
    return IsUsSign(code) ? PlaceOf(code) : code;
}

}  // namespace engine
