#pragma once

#include "engine/base/color.h"

#include <string>
#include <string_view>
#include <vector>

namespace engine {

// What the tags say at one character.
struct MarkupState {
    float size = 0;
    Color color;
    bool hasColor = false;
    bool isBold = false;
    // Units upwards.
    float rise = 0;
    // Index into MarkupText::links, −1 outside of links.
    int link = -1;

    bool operator==(const MarkupState&) const = default;
};

// <sprite name="X">, <sprite="Sheet" index=0>, <sprite="Sheet" name="X" tint=1>.
struct MarkupSprite {
    std::string sheet, name;
    int index = -1;
    bool isTinted = false;
};

struct MarkupCharacter {
    // 0 for a sprite.
    char32_t code = 0;
    int sprite = -1;
    // Index into MarkupText::states.
    int state = 0;
    // Where it stands in the source, in bytes.
    int source = 0;
};

// A text with its tags read: <b>, <color=#RRGGBB>, <color=red>, <size=54>, <size=140%>, <voffset=-7px>,
// <sprite …>, <link="id">, <br>. Unknown tags draw nothing; a "<" without a later ">" is text.
struct MarkupText {
    std::vector<MarkupCharacter> characters;
    std::vector<MarkupState> states;
    std::vector<MarkupSprite> sprites;
    std::vector<std::string> links;
};

// Reuses what `out` has already allocated.
void ReadMarkup(std::string_view text, float baseSize, bool isBold, bool hasMarkup, MarkupText& out);

}  // namespace engine
