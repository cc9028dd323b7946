/*
 * Holds the look of one graphic and puts off the work that a change causes. Setters leave early
 * when nothing changes and otherwise raise marks; Mesh refills the mesh when it is next asked for.
 * Prepare requests and tint fades are handed to the world's Canvases, which carries them out
 * before drawing.
 */
#include "engine/ui/graphics/graphic.h"

#include "engine/base/numbers.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/layout/layouts.h"

namespace engine {

void Graphic::OnAttached() {
    Transform().MakeRect();
}

void Graphic::OnLiveChanged(bool isLive) {
    // The canvas that listed the graphic is told through listedIn_, as it need not be the one
    // above the object now.
    if (engine::Canvas* before = listedIn_.Get()) before->MarkContent();
    if (isLive) {
        MarkCanvasOf(Object());
        // A request made while the graphic wasn't live only raised the flag, so it is queued here.
        if (isPrepareMarked_) World().Module<Canvases>().MarkPrepare(*this);
    }
    MarkLayoutOf(Object());
}

RectTransform& Graphic::Rect() const {
    return Transform().MakeRect();
}

Canvas* Graphic::Canvas() const {
    return Object().TryGetAbove<engine::Canvas>();
}

void Graphic::SetColor(const engine::Color& color) {
    if (color == color_) return;
    color_ = color;
    MarkMesh();
}

void Graphic::SetTint(const engine::Color& tint, float seconds) {
    if (class World* world = Object().TryWorld()) {
        // A graphic that isn't live takes the tint at once, which also ends a fade still running.
        world->Module<Canvases>().FadeTint(*this, tint, IsLive() ? seconds : 0);
    } else {
        tint_ = tint;
    }
}

void Graphic::SetMaterial(Ref<engine::Material> material) {
    if (material == material_) return;
    material_ = std::move(material);
    MarkMesh();
}

void Graphic::SetMaskable(bool isMaskable) {
    if (isMaskable_ == isMaskable) return;
    isMaskable_ = isMaskable;
    MarkCanvasOf(Object());
}

void Graphic::MarkMesh() {
    isMeshMarked_ = true;
}

void Graphic::MarkLayout() {
    MarkLayoutOf(Object());
}

void Graphic::MarkAll() {
    MarkMesh();
    MarkLayout();
}

void Graphic::RequestPrepare() {
    if (isPrepareMarked_) return;
    isPrepareMarked_ = true;
    if (IsLive()) World().Module<Canvases>().MarkPrepare(*this);
}

GraphicMesh& Graphic::Mesh() {
    const RectTransform& rect = Rect();
    if (isMeshMarked_ || meshSize_ != rect.Size() || meshPivot_ != rect.Pivot()) {
        // Lowered before filling, so a mark raised during OnPopulateMesh holds for the next call.
        isMeshMarked_ = false;
        meshSize_ = rect.Size();
        meshPivot_ = rect.Pivot();
        ++meshCount_;
        mesh_.Clear();
        mesh_.Use(MainTexture(), Material());
        OnPopulateMesh(mesh_);
    }
    return mesh_;
}

void Graphic::UploadMesh() {
    // Dropping the mark keeps the next Mesh call from overwriting the edit, though a new size or
    // pivot still refills the mesh.
    isMeshMarked_ = false;
    ++meshCount_;
}

void Graphic::OnPopulateMesh(GraphicMesh& mesh) {
    mesh.AddRect(PixelRect(), {0, 0, 1, 1}, color_);
}

bool Graphic::Raycast(Vector2, Camera*) {
    return true;
}

namespace {

// The local coordinate whose screen place is the whole pixel nearest to that of `value`.
float Snap(float value, float scale, float origin) {
    // With value 10.3, scale 2 and origin 0.5 the place is 21.1, which rounds to 21 and gives back
    // 10.25.
    return (RoundHalfToEven(value * scale + origin) - origin) / scale;
}

}  // namespace

engine::Rect Graphic::PixelRect() const {
    const engine::Rect rect = Rect().LocalRect();
    const engine::Canvas* canvas = Canvas();
    if (!canvas || !canvas->Root().IsPixelPerfect() || canvas->Root().Mode() == CanvasMode::World)
        return rect;
    const RectTransform& root = canvas->Root().Transform().MakeRect();
    // Pixels for one local unit, and where the pivot lies, both counted from the picture's corner.
    const Matrix4& outer = root.Owner().LocalToWorld();
    const Matrix4& inner = Transform().LocalToWorld();
    // A turned or skewed graphic has no edges along the pixel rows, and a scale of 0 would end up
    // as a divisor, so both keep the plain rectangle.
    if (outer.m[0] == 0 || inner.m[1] != 0 || inner.m[4] != 0 || inner.m[0] == 0 || inner.m[5] == 0)
        return rect;
    // Pixels for one world unit: a scale factor of 2 and a root scale of 0.01 give 200, so a
    // graphic with world scale 0.02 has 4 pixels to its local unit.
    const float pixels = canvas->ScaleFactor() / outer.m[0];
    const Vector2 scale{inner.m[0] * pixels, inner.m[5] * pixels};
    const Vector2 corner = root.WorldCorners()[0].XY();
    const Vector2 origin{(inner.m[12] - corner.x) * pixels, (inner.m[13] - corner.y) * pixels};
    return engine::Rect::FromMinMax(
        {Snap(rect.x, scale.x, origin.x), Snap(rect.y, scale.y, origin.y)},
        {Snap(rect.XMax(), scale.x, origin.x), Snap(rect.YMax(), scale.y, origin.y)});
}

}  // namespace engine
