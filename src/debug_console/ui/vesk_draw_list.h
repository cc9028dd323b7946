#pragma once

#include "core/prelude.h"
#include "engine/base/color.h"
#include "engine/base/rect.h"
#include "engine/render/draw_list.h"

#include <vector>

namespace game {

// The plain rectangles of one layer of the interface, for one frame. They come in pixels from the top left
// corner, and are kept as the screen counts them, from the bottom left.
class VeskDrawList {
public:
    void AddRect(const Rect& rect, Color32 color);
    // The fill lies over a whole quad of the border's colour, which shows through a translucent one.
    void AddRectFilled(const Rect& rect, Color32 fillColor, Color32 borderColor, float borderWidth = 1);
    // Two pixels wide, and not clipped.
    void AddLine(Vector2 from, Vector2 to, Color32 color);

    // Clips inside each other only shrink.
    void PushClipRect(const Rect& rect);
    void PopClipRect();

    Rect ConvertToScreenRect(const Rect& rect) const;
    static Rect RectIntersect(const Rect& a, const Rect& b);

    // For a new frame on a screen of this size; keeps its memory.
    void Clear(Vector2 screenSize);
    // Hands what was added to the render pass, which may come at any time until the next call.
    void BuildMesh();
    // Four corners for each quad: top left, top right, bottom right, bottom left.
    std::span<const Vertex> Mesh() const { return mesh_; }

private:
    static constexpr float kEndless = std::numeric_limits<float>::max();

    Vector2 screenSize_;
    std::vector<Vertex> vertices_, mesh_;
    std::vector<Rect> clipRectStack_;
    Rect currentClipRect_{0, 0, kEndless, kEndless};
};

// Both rectangles count upwards: `place` on the screen, `uv` in the texture.
void AppendVeskQuad(std::vector<Vertex>& vertices, const Rect& place, const Rect& uv, Color32 color,
                    float glyphScale = 0);

}  // namespace game
