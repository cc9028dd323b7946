/*
 * Fits the drawn picture into the window, whatever kind of window tells the two sizes, and reduces
 * the many ways of writing a locale to one language code.
 */
#include "engine/window/window.h"

namespace engine {

Rect Window::PictureRect() const {
    const Vector2Int outer = PixelSize(), inner = DrawnSize();
    if (inner.x <= 0 || inner.y <= 0) return {};
    const Vector2 room = outer.ToFloat(), picture = inner.ToFloat();
    // The tighter side decides: a picture of 400 by 200 in 800 by 600 gives min(2, 3) = 2, thus
    // 800 by 400 with 100 free above and below.
    const float scale = std::min(room.x / picture.x, room.y / picture.y);
    const Vector2 size = picture * scale;
    return {(room.x - size.x) / 2, (room.y - size.y) / 2, size.x, size.y};
}

std::string LanguageOf(std::string_view locale) {
    // Starts with one part, so parts[0] exists even for an empty locale.
    std::vector<std::string> parts(1);
    for (const char c : locale.substr(0, locale.find_first_of(".@"))) {
        if (c == '_' || c == '-')
            parts.emplace_back();
        else
            parts.back() += c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
    }
    if (parts[0] == "c" || parts[0] == "posix") return {};
    if (parts[0] != "zh") return parts[0];
    // The script is the surer sign, and stands before the region.
    for (std::size_t i = 1; i < parts.size(); ++i) {
        const std::string& part = parts[i];
        if (part == "hans" || part == "cn" || part == "sg") return "zh-Hans";
        if (part == "hant" || part == "tw" || part == "hk" || part == "mo") return "zh-Hant";
    }
    return "zh";
}

}  // namespace engine
