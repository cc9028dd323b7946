#pragma once

#include "engine/text/text_markup.h"
#include "engine/text/text_style.h"

#include <functional>

namespace engine {

// A picture that stands in a text, in units at a size of 1: it is scaled with the text around it.
struct InlinePicture {
    float width = 1, height = 1, bearingX = 0, bearingY = 0.8f, advance = 1;
    // Whatever the drawer needs to find it again.
    Ref<Tracked> picture;
};
// Null when nobody knows the picture.
using PictureSource = std::function<const InlinePicture*(const MarkupSprite&)>;

struct TextQuad {
    // Relative to the area's lower left corner. The glyph's margin is included.
    Rect place;
    // Texels of the page, margin included; unused for pictures.
    Rect texels;
    // The field's scale on the screen, for the shader's softness: units a texel.
    float fieldScale = 1;
    const Font* font = nullptr;
    int page = -1;
    // Index into TextLayout::Pictures, −1 for letters.
    int picture = -1;
    // What a tag says, else white. The text's own colour is laid over it by whoever draws, so that fading a
    // text costs no new layout.
    Color color;
    // Off for pictures in their own colours, and where a tag names one: the text's opacity alone counts.
    bool takesTextColor = true;
    // Drawn heavier, because the font has no bold face.
    bool isEmboldened = false;
    int character = 0;
    int link = -1;
};

struct TextLine {
    // Indices into the characters of the layout's markup.
    int begin = 0, end = 0;
    float width = 0;
    // Height of its baseline above the area's lower edge.
    float baseline = 0;
    float ascent = 0, height = 0;
};

// A text set into lines and quads. Keep one per label: set again, it reuses its memory.
class TextLayout {
public:
    // Lays the text out in an area of this size. A width of 0 or less never wraps.
    void Set(std::string_view text, const TextStyle& style, Vector2 area, const PictureSource& pictures = {});

    const std::vector<TextQuad>& Quads() const { return quads_; }
    // Those that stand in the text; null once they are gone.
    const std::vector<Ref<Tracked>>& Pictures() const { return pictures_; }
    const std::vector<TextLine>& Lines() const { return lines_; }
    const MarkupText& Markup() const { return markup_; }
    // Width of the widest line and height of all of them, without margins.
    Vector2 Size() const { return size_; }
    // What is really covered, without the glyphs' margins.
    Rect DrawnBounds() const { return drawn_; }
    // The size that was used, which auto sizing chooses.
    float FontSize() const { return fontSize_; }
    // The link under a point of the area; null when there is none.
    const std::string* LinkAt(Vector2 point) const;

    // The size that the text wants, margins included: in one line, or wrapped at a width.
    static Vector2 Measure(std::string_view text, const TextStyle& style, float wrapWidth = 0,
                           const PictureSource& pictures = {});

private:
    struct Placed {
        const Glyph* glyph = nullptr;
        const Font* font = nullptr;
        const InlinePicture* picture = nullptr;
        float scale = 0, advance = 0;
        bool isEmboldened = false;
    };
    void Resolve(const TextStyle& style, const PictureSource& pictures);
    void BreakLines(const TextStyle& style, float width);
    void FindBreaks(int begin, int end, float& used, int& candidate) const;
    void BringWordsDown(float limit);
    void MeasureLine(TextLine& line) const;
    void PlaceQuads(const TextStyle& style, Vector2 area);
    Rect FillLetter(TextQuad& quad, const Placed& placed, const MarkupState& state, Vector2 at) const;
    Rect FillPicture(TextQuad& quad, const Placed& placed, const MarkupState& state, Vector2 at);
    void Arrange(std::string_view text, const TextStyle& style, float size, float width,
                 const PictureSource& pictures);
    void FindFittingSize(std::string_view text, const TextStyle& style, Vector2 inner,
                         const PictureSource& pictures);

    MarkupText markup_;
    std::vector<Placed> placed_;
    std::vector<TextLine> lines_;
    std::vector<TextQuad> quads_;
    std::vector<Ref<Tracked>> pictures_;
    Vector2 size_;
    Rect drawn_;
    float fontSize_ = 0;
    // A word was longer than its line.
    bool hasCutWord_ = false;
};

}  // namespace engine
