#pragma once

#include "engine/base/vector.h"
#include "engine/text/font.h"

namespace engine {

// Geometry: centred on what is drawn, not on the lines' heights.
enum class HorizontalAlign { Left, Center, Right, Justified, Geometry };
enum class VerticalAlign { Top, Middle, Bottom, Geometry };

// How a whole text looks. One point of size is one unit of the interface.
struct TextStyle {
    Ref<Font> font;
    float size = 36;
    bool isBold = false;
    bool hasMarkup = true;
    HorizontalAlign horizontal = HorizontalAlign::Left;
    VerticalAlign vertical = VerticalAlign::Top;
    // Latin at blanks, Chinese and Japanese between characters.
    bool wraps = true;
    // Left, bottom, right, top.
    Vector4 margins;
    // In hundredths of the size, beside what the font asks for.
    float lineSpacing = 0, paragraphSpacing = 0, characterSpacing = 0;
    // The largest size in the range at which the text fits its area.
    bool hasAutoSize = false;
    float minSize = 18, maxSize = 72;

    bool operator==(const TextStyle&) const = default;
};

}  // namespace engine
