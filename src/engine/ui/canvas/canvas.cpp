/*
 * Ties a canvas to the world's list of canvases while it is live, and gives the outermost canvas
 * its size, scale and place. Fit picks the pixel size of the screen or camera view, finds how
 * large one pixel is in the world, and lets Stand turn both into a rectangle and a transform.
 * Questions of mode and camera are answered by the outermost canvas. Changes in the tree only mark
 * the lists of CanvasContent as old.
 */
#include "engine/ui/canvas/canvas.h"

#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/render/camera.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas_content.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/window/screen.h"

namespace engine {

Canvas::Canvas() : content_(std::make_unique<CanvasContent>(*this)) {}
// Stands here because the header only declares CanvasContent, and the unique_ptr needs the whole
// type to delete it.
Canvas::~Canvas() = default;

void Canvas::OnAttached() {
    Transform().MakeRect();
}

void Canvas::OnLiveChanged(bool isLive) {
    auto& canvases = World().Module<Canvases>();
    if (isLive) {
        Fit();
        canvases.Join(*this);
    } else {
        content_->Leave();
        canvases.Leave(*this);
    }
    MarkContent();
    // A canvas that draws in place is listed by the canvas above it, so that list changes when
    // this one comes or goes.
    if (SceneObject* parent = Object().Parent()) MarkCanvasOf(*parent);
}

void Canvas::MarkContent() {
    content_->MarkStructure();
}

void MarkCanvasOf(const SceneObject& object) {
    // Inner canvases that draw in place are part of the list above them.
    for (const SceneObject* at = &object; at; at = at->Parent())
        if (auto* canvas = at->TryGet<Canvas>()) {
            canvas->MarkContent();
            // An overriding canvas keeps its own list, so nothing above it lists the object.
            // Without the override both the inner canvas and those above are marked.
            if (canvas->OverridesSorting()) return;
        }
}

std::string Canvas::SortingLayerName() const {
    return std::string(sorting_layers::NameOf(sortingLayer_));
}

void Canvas::SetSortingLayerName(const std::string& name) {
    sortingLayer_ = sorting_layers::IdOf(name);
}

void Canvas::SetMode(CanvasMode mode) {
    if (mode_ == mode) return;
    mode_ = mode;
    if (IsLive()) Fit();
}

void Canvas::SetOverridesSorting(bool overrides) {
    if (overridesSorting_ == overrides) return;
    // The list above gains or loses all graphics of this canvas, since listing stops at an inner
    // canvas that overrides.
    if (SceneObject* parent = Object().Parent()) MarkCanvasOf(*parent);
    overridesSorting_ = overrides;
    MarkContent();
}

void Canvas::SetPixelPerfect(bool isPixelPerfect) {
    if (isPixelPerfect_ == isPixelPerfect) return;
    isPixelPerfect_ = isPixelPerfect;
    // Every picture finds its edges anew.
    for (Graphic* graphic : Object().GetAllBelow<Graphic>(true)) graphic->MarkMesh();
}

Canvas& Canvas::Root() const {
    const Canvas* root = this;
    // Does not stop at the first canvas found: the last one on the way up wins, whether it is live
    // or not.
    for (const SceneObject* at = Object().Parent(); at; at = at->Parent())
        if (const auto* canvas = at->TryGet<Canvas>()) root = canvas;
    return const_cast<Canvas&>(*root);
}

Camera* Canvas::EventCamera() const {
    const Canvas& root = Root();
    if (root.mode_ == CanvasMode::Overlay) return nullptr;
    if (engine::Camera* camera = root.camera_.Get()) return camera;
    class World* world = Object().TryWorld();
    // Only world canvases fall back to the main camera. A canvas in camera mode without a camera
    // gets null and so counts as an overlay.
    return root.mode_ == CanvasMode::World && world ? world->Module<Cameras>().Main() : nullptr;
}

namespace {

// Places the middle of a root canvas of `size` pixels.
void Stand(Transform& transform, Vector3 middle, const Quaternion& rotation, Vector2 size,
           float pixelsPerUnit, float worldPerPixel) {
    RectTransform& rect = transform.MakeRect();
    // With 1920 pixels and 2 pixels per unit the rectangle is 960 units wide, and the scale below
    // brings it back to 1920 pixels.
    rect.SetWidth(size.x / pixelsPerUnit);
    rect.SetHeight(size.y / pixelsPerUnit);
    const float scale = pixelsPerUnit * worldPerPixel;
    const Transform* parent = transform.Parent();
    const Vector3 outer = parent ? parent->WorldScale() : Vector3{1, 1, 1};
    // The scale of the parents is divided out on each axis, so the canvas keeps its world size
    // below a scaled object. A parent scale of 0 gives 0 and not a division by zero.
    const auto share = [scale](float parents) { return parents == 0 ? 0 : scale / parents; };
    transform.SetLocalScale({share(outer.x), share(outer.y), share(outer.z)});
    transform.SetRotation(rotation);
    // The pivot need not be the middle.
    const Vector2 offset = (rect.Pivot() - Vector2{0.5f, 0.5f}) * size * worldPerPixel;
    // With the pivot at (0, 0) and 1920 by 1080 pixels at one unit each, the place is the middle
    // minus (960, 540).
    transform.SetPosition(middle + rotation * Vector3(offset));
}

}  // namespace

void Canvas::Fit() {
    // First, since in a fight there is one for each unit. Of a canvas within another nobody asks the factor.
    if (mode_ == CanvasMode::World) {
        scaleFactor_ = 1;
        return;
    }
    if (!IsRoot()) return;
    const auto* scaler = TryGet<CanvasScaler>();
    const engine::Camera* camera = mode_ == CanvasMode::Camera ? camera_.Get() : nullptr;
    const Vector2 screen = World().Module<Screen>().Size();
    const Vector2 size = camera ? camera->PixelRect().Size() : screen;
    // A window without area keeps the last fit; the division by the height below needs it to be
    // above zero.
    if (size.x <= 0 || size.y <= 0) return;
    if (!scaler)
        scaleFactor_ = 1;
    else if (scaler->IsEnabled())
        scaleFactor_ = scaler->FactorFor(size);
    if (!camera) return Stand(Transform(), {screen.x / 2, screen.y / 2, 0}, {}, size, scaleFactor_, 1);
    // Half the height that the camera sees at the distance of the plane. With a field of view of
    // 60 degrees and a distance of 100 it is about 57.7.
    const float half = camera->isOrthographic
                           ? camera->halfHeight
                           : planeDistance_ * exact::Tan(camera->fieldOfView / 2 * kDegreesToRadians);
    const auto& eye = camera->Transform();
    const Quaternion rotation = eye.Rotation();
    // The view is 2 * half high and size.y pixels tall: a half height of 5 on 1000 pixels makes
    // 0.01 world units per pixel.
    Stand(Transform(), eye.Position() + rotation * Vector3{0, 0, planeDistance_}, rotation, size,
          scaleFactor_, 2 * half / size.y);
}

}  // namespace engine
