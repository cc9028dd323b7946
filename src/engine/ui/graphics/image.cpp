/*
 * Keeps the settings of an image, measures it for layout and answers pointer hits. Setters compare
 * first and mark the graphic only on a real change: a sprite marks everything, the other settings
 * here mark the mesh. Sizes start as sprite pixels and become canvas units through
 * `UnitsPerPixel`. `AspectRect` and `BorderUnits` also serve the filling of the mesh, so a change
 * to them moves both the picture and the places where it can be hit.
 */
#include "engine/ui/graphics/image.h"

#include "engine/base/numbers.h"
#include "engine/render/sprite.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/canvas/points.h"

namespace engine {

void Image::SetSprite(Ref<engine::Sprite> sprite) {
    if (sprite == sprite_) return;
    sprite_ = std::move(sprite);
    MarkAll();
}

// Null takes the override away, and the sprite set before shows again.
void Image::SetOverrideSprite(Ref<engine::Sprite> sprite) {
    if (sprite == override_) return;
    override_ = std::move(sprite);
    MarkAll();
}

template <class T>
void Image::Set(T& field, const T& value) {
    // Values arrive here already clamped, so a fill amount of 1.5 on a full image compares as 1
    // and marks nothing.
    if (field == value) return;
    field = value;
    MarkMesh();
}

void Image::SetKind(ImageKind kind) {
    Set(kind_, kind);
}
void Image::SetPixelsPerUnitMultiplier(float multiplier) {
    // Borders are divided by this, so it must stay above zero.
    Set(pixelsPerUnitMultiplier_, std::fmax(multiplier, 0.01f));
}
void Image::SetFillsCenter(bool fills) {
    Set(fillsCenter_, fills);
}
void Image::SetKeepsAspect(bool keeps) {
    Set(keepsAspect_, keeps);
}
void Image::SetFillMethod(engine::FillMethod method) {
    Set(fillMethod_, method);
}
void Image::SetFillAmount(float amount) {
    Set(fillAmount_, Clamp01(amount));
}
void Image::SetFillReversed(bool isReversed) {
    Set(isFillReversed_, isReversed);
}

Texture* Image::MainTexture() const {
    const engine::Sprite* sprite = ShownSprite();
    return sprite ? sprite->Texture() : nullptr;
}

// A sprite of 40 pixels per unit with the reference of 100 gives 2.5 canvas units a pixel. The
// scaler is looked for on the root canvas, and 100 stands in where there is none. Without a
// sprite, or with a density that isn't positive, the answer is 1.
float Image::UnitsPerPixel() const {
    const engine::Sprite* sprite = ShownSprite();
    const engine::Canvas* canvas = Canvas();
    const auto* scaler = canvas ? canvas->Root().TryGet<CanvasScaler>() : nullptr;
    const float reference = scaler ? scaler->Values().referencePixelsPerUnit : 100;
    return sprite && sprite->PixelsPerUnit() > 0 ? reference / sprite->PixelsPerUnit() : 1;
}

Vector4 Image::BorderUnits(Vector2 size) const {
    const engine::Sprite* sprite = ShownSprite();
    if (!sprite) return {};
    const float units = UnitsPerPixel() / pixelsPerUnitMultiplier_;
    const Vector4 border = sprite->Border();
    // `both` is the sum of two opposite borders in pixels. Where they don't fit they shrink
    // together until they just fill the room: 4 + 4 at 1 unit each in a room of 6 give 6 / 8 =
    // 0.75, so 3 + 3. Each axis shrinks on its own.
    const auto fit = [units](float both, float room) {
        return both * units > room && both > 0 ? std::fmax(room, 0) / both : units;
    };
    const float x = fit(border.x + border.z, size.x), y = fit(border.y + border.w, size.y);
    return {border.x * x, border.y * y, border.z * x, border.w * y};
}

engine::Rect Image::AspectRect(const engine::Rect& rect) const {
    const engine::Sprite* sprite = ShownSprite();
    if (!keepsAspect_ || !sprite || rect.width <= 0 || rect.height <= 0) return rect;
    const Vector2 pixels = sprite->PixelRect().Size();
    if (pixels.x <= 0 || pixels.y <= 0) return rect;
    const Vector2 pivot = Rect().Pivot();
    const float ratio = pixels.x / pixels.y;
    // A sprite wider in shape than the rectangle keeps the full width, any other the full height.
    // The pivot shares out the free room: at 0 the picture lies at the low edge, at 0.5 in the
    // middle.
    if (ratio > rect.width / rect.height) {
        const float height = rect.width / ratio;
        return {rect.x, rect.y + (rect.height - height) * pivot.y, rect.width, height};
    }
    const float width = rect.height * ratio;
    return {rect.x + (rect.width - width) * pivot.x, rect.y, width, rect.height};
}

void Image::SetNativeSize() {
    const engine::Sprite* sprite = ShownSprite();
    if (!sprite) return;
    RectTransform& rect = Rect();
    // Both anchors go to the lower one, so the size given is the whole size and doesn't add to a
    // stretched span.
    rect.SetAll(rect.AnchorMin(), rect.AnchorMin(), rect.Pivot(), rect.AnchoredPosition(),
                sprite->PixelRect().Size() * UnitsPerPixel());
}

LayoutSizes Image::Measure(LayoutAxis axis) {
    const engine::Sprite* sprite = ShownSprite();
    if (!sprite) return {0, 0, -1};
    const bool isWide = axis == LayoutAxis::Horizontal;
    // Pictures with a border may be as small as that.
    if (kind_ == ImageKind::Sliced || kind_ == ImageKind::Tiled) {
        const Vector4 border = sprite->Border();
        const float pixels = isWide ? border.x + border.z : border.y + border.w;
        return {0, pixels * UnitsPerPixel() / pixelsPerUnitMultiplier_, -1};
    }
    const Vector2 pixels = sprite->PixelRect().Size();
    return {0, (isWide ? pixels.x : pixels.y) * UnitsPerPixel(), -1};
}

// ---- hits

namespace {

// From a place along a sliced picture to a share of its sprite.
float SourceShare(float at, float length, float lowUnits, float highUnits, float low, float high,
                  float pixels) {
    if (pixels <= 0 || length <= 0) return 0;
    // Getting here with `at` from 0 up means the border has a width, so the division holds; the
    // line below is the mirror case. With borders of 4 units and 4 pixels, length 60 and 12
    // pixels, 2 gives 4 × 2 / 4 / 12 = 1/6, and 30 gives (4 + 0.5 × 4) / 12 = 1/2.
    if (at < lowUnits) return low * at / lowUnits / pixels;
    if (at > length - highUnits) return 1 - high * (length - at) / highUnits / pixels;
    const float middle = length - lowUnits - highUnits;
    const float share = middle > 0 ? (at - lowUnits) / middle : 0;
    return (low + share * (pixels - low - high)) / pixels;
}

}  // namespace

float Image::OpacityAt(Vector2 local) const {
    const engine::Sprite* sprite = ShownSprite();
    const Texture* texture = MainTexture();
    // What can't be read counts as opaque, so such images take hits over their whole rectangle.
    if (!sprite || !texture || !texture->IsReadable()) return 1;
    const engine::Rect rect = AspectRect(Rect().LocalRect());
    if (!rect.Contains(local)) return 0;
    const Vector2 at = local - rect.Min();
    const engine::Rect& pixels = sprite->PixelRect();
    Vector2 share{at.x / rect.width, at.y / rect.height};
    if (kind_ == ImageKind::Sliced) {
        const Vector4 units = BorderUnits(rect.Size()), border = sprite->Border();
        share = {SourceShare(at.x, rect.width, units.x, units.z, border.x, border.z, pixels.width),
                 SourceShare(at.y, rect.height, units.y, units.w, border.y, border.w, pixels.height)};
    }
    // The share is laid over the sprite's own part of the texture, which may hold other pictures
    // too.
    const Color32 pixel = texture->Pixel(FloorToInt(pixels.x + share.x * pixels.width),
                                         FloorToInt(pixels.y + share.y * pixels.height));
    return static_cast<float>(pixel.a) / 255;
}

bool Image::IsVisibleAt(Vector2 local) const {
    return OpacityAt(local) > 0.5f;
}

bool Image::Raycast(Vector2 screenPoint, Camera* camera) {
    // At 0 no pixel is read and the point is taken as it is.
    if (hitAlpha_ <= 0) return true;
    Vector2 local;
    return ScreenToLocal(Rect(), screenPoint, camera, local) && OpacityAt(local) >= hitAlpha_;
}

}  // namespace engine
