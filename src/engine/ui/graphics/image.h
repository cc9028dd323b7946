#pragma once

#include "engine/ui/graphics/graphic.h"
#include "engine/ui/layout/layout_source.h"

namespace engine {

class Sprite;

enum class ImageKind { Simple, Sliced, Tiled, Filled };
enum class FillMethod {
    // From the left.
    Horizontal,
    // From the top.
    Vertical,
    // From the top, clockwise.
    Radial,
};

// Shows a sprite, or a plain rectangle in its colour.
class Image : public Graphic, public LayoutSource {
public:
    // The sprite as it was set; an override wins while there is one.
    engine::Sprite* Sprite() const { return sprite_.Get(); }
    void SetSprite(Ref<engine::Sprite> sprite);
    engine::Sprite* OverrideSprite() const { return override_.Get(); }
    void SetOverrideSprite(Ref<engine::Sprite> sprite);
    engine::Sprite* ShownSprite() const { return override_ ? override_.Get() : sprite_.Get(); }

    ImageKind Kind() const { return kind_; }
    void SetKind(ImageKind kind);
    // Borders of sliced and tiled sprites are this many times smaller.
    float PixelsPerUnitMultiplier() const { return pixelsPerUnitMultiplier_; }
    void SetPixelsPerUnitMultiplier(float multiplier);
    bool FillsCenter() const { return fillsCenter_; }
    void SetFillsCenter(bool fills);
    bool KeepsAspect() const { return keepsAspect_; }
    void SetKeepsAspect(bool keeps);

    // For filled images: what lies beyond the amount is cut off, not squeezed.
    engine::FillMethod FillMethod() const { return fillMethod_; }
    void SetFillMethod(engine::FillMethod method);
    float FillAmount() const { return fillAmount_; }
    void SetFillAmount(float amount);
    // The other way round: from the right, from the bottom, counter-clockwise.
    bool IsFillReversed() const { return isFillReversed_; }
    void SetFillReversed(bool isReversed);

    // Takes on the sprite's own size.
    void SetNativeSize();
    // Parts of the sprite below this opacity let the pointer through. 0 takes the whole rectangle.
    float HitAlpha() const { return hitAlpha_; }
    void SetHitAlpha(float alpha) { hitAlpha_ = alpha; }

    void OnPopulateMesh(GraphicMesh& mesh) override;
    Texture* MainTexture() const override;
    bool Raycast(Vector2 screenPoint, Camera* camera) override;
    bool IsVisibleAt(Vector2 local) const override;
    LayoutSizes Measure(LayoutAxis axis) override;

private:
    template <class T>
    void Set(T& field, const T& value);
    // Canvas units for a pixel of the sprite, without the multiplier.
    float UnitsPerPixel() const;
    // The border in canvas units: left, bottom, right, top; made smaller where it doesn't fit.
    Vector4 BorderUnits(Vector2 size) const;
    engine::Rect AspectRect(const engine::Rect& rect) const;
    // 0 clear to 1, where the texture can be read; else 1.
    float OpacityAt(Vector2 local) const;

    void FillSliced(GraphicMesh& mesh, const engine::Rect& rect) const;
    void FillTiled(GraphicMesh& mesh, const engine::Rect& rect) const;
    void FillPart(GraphicMesh& mesh, const engine::Rect& rect) const;

    Ref<engine::Sprite> sprite_, override_;
    ImageKind kind_ = ImageKind::Simple;
    engine::FillMethod fillMethod_ = engine::FillMethod::Radial;
    float fillAmount_ = 1;
    float pixelsPerUnitMultiplier_ = 1;
    float hitAlpha_ = 0;
    bool fillsCenter_ = true;
    bool keepsAspect_ = false;
    bool isFillReversed_ = false;
};

}  // namespace engine
