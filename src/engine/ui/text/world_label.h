#pragma once

#include "engine/render/renderer.h"
#include "engine/ui/graphics/graphic_mesh.h"
#include "engine/ui/text/sprite_sheet.h"

namespace engine {

// A text that stands in the world without a canvas, sorted among the sprites there. Its object is where the
// alignment says: the middle, a corner or an edge of the text.
class WorldLabel : public Renderer {
public:
    const std::string& Text() const { return text_; }
    void SetText(std::string_view text);
    const TextStyle& Style() const { return style_; }
    void SetStyle(const TextStyle& style);
    const engine::Color& Color() const { return color_; }
    void SetColor(const engine::Color& color);
    // World units for one point of size.
    float UnitsPerPoint() const { return unitsPerPoint_; }
    void SetUnitsPerPoint(float units);

    engine::Bounds Bounds() const override;
    void PrepareDraw() override;
    void Draw(DrawSink& sink) override;

private:
    Material& StandardMaterial() const override;
    void UpdateMesh() const;

    std::string text_;
    TextStyle style_{
        .horizontal = HorizontalAlign::Center, .vertical = VerticalAlign::Middle, .wraps = false};
    engine::Color color_;
    float unitsPerPoint_ = 0.1f;
    mutable bool isCurrent_ = false;
    mutable TextLayout layout_;
    mutable GraphicMesh mesh_;
};

}  // namespace engine
