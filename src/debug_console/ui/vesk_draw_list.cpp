/*
 * Collects coloured quads for one layer and holds the finished frame apart from the one being
 * filled. Clear sets the screen size, on which the flip from top-left to bottom-left places
 * depends, so it precedes the adding. Rectangles are then flipped, cut to the current clip and
 * appended; BuildMesh copies the result for drawing.
 */
#include "debug_console/ui/vesk_draw_list.h"

namespace game {

void AppendVeskQuad(std::vector<Vertex>& vertices, const Rect& place, const Rect& uv, Color32 color,
                    float glyphScale) {
    const Color tint = ToColor(color);
    for (const Vector2 corner : {Vector2{0, 1}, Vector2{1, 1}, Vector2{1, 0}, Vector2{0, 0}})
        vertices.push_back({{place.x + place.width * corner.x, place.y + place.height * corner.y, 0},
                            tint,
                            {uv.x + uv.width * corner.x, uv.y + uv.height * corner.y, 0, glyphScale},
                            corner});
}

void VeskDrawList::AddRect(const Rect& rect, Color32 color) {
    const Rect shown = RectIntersect(ConvertToScreenRect(rect), currentClipRect_);
    // The negative height turns the texture over: the upper corners get 1 - 1 = 0, the lower ones
    // 1.
    if (shown.width > 0 && shown.height > 0) AppendVeskQuad(vertices_, shown, {0, 1, 1, -1}, color);
}

void VeskDrawList::AddRectFilled(const Rect& rect, Color32 fillColor, Color32 borderColor,
                                 float borderWidth) {
    AddRect(rect, borderColor);
    AddRect({rect.x + borderWidth, rect.y + borderWidth, rect.width - 2 * borderWidth,
             rect.height - 2 * borderWidth},
            fillColor);
}

void VeskDrawList::AddLine(Vector2 from, Vector2 to, Color32 color) {
    const float length = std::hypot(to.x - from.x, to.y - from.y);
    if (length <= 0) return;
    const Vector2 side = Vector2{to.y - from.y, from.x - to.x} / length;
    // The quad is added only for its colour and texture corners; its places are overwritten below.
    // From (0, 10) to (50, 10), side is (0, -1), so the edges lie at 9 and 11.
    AppendVeskQuad(vertices_, {}, {0, 1, 1, -1}, color);
    auto vertex = vertices_.end() - 4;
    for (const Vector2 corner : {from + side, to + side, to - side, from - side})
        (vertex++)->position = {corner.x, screenSize_.y - corner.y, 0};
}

void VeskDrawList::PushClipRect(const Rect& rect) {
    clipRectStack_.push_back(currentClipRect_);
    currentClipRect_ = RectIntersect(currentClipRect_, ConvertToScreenRect(rect));
}

void VeskDrawList::PopClipRect() {
    if (clipRectStack_.empty()) {
        currentClipRect_ = {0, 0, screenSize_.x, screenSize_.y};
        return;
    }
    currentClipRect_ = clipRectStack_.back();
    clipRectStack_.pop_back();
}

Rect VeskDrawList::ConvertToScreenRect(const Rect& rect) const {
    return {rect.x, screenSize_.y - rect.y - rect.height, rect.width, rect.height};
}

Rect VeskDrawList::RectIntersect(const Rect& a, const Rect& b) {
    const float left = std::max(a.x, b.x), right = std::min(a.XMax(), b.XMax());
    const float bottom = std::max(a.y, b.y), top = std::min(a.YMax(), b.YMax());
    // Rectangles that lie apart give an empty one, which AddRect then drops, rather than one of
    // negative size.
    if (right < left || top < bottom) return {};
    return {left, bottom, right - left, top - bottom};
}

void VeskDrawList::Clear(Vector2 screenSize) {
    screenSize_ = screenSize;
    vertices_.clear();
    clipRectStack_.clear();
    currentClipRect_ = {0, 0, screenSize.x, screenSize.y};
}

void VeskDrawList::BuildMesh() {
    mesh_ = vertices_;
}

}  // namespace game
