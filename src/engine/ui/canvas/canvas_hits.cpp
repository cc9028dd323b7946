// What lies under a point of the screen.

#include "engine/render/camera.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_content.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/graphic.h"
#include "engine/ui/pointer/pointer_events.h"

namespace engine {
namespace {

// A point of the canvas in the units of a graphic seen straight from the front; false when it shows its edge.
bool ToLocal(const Matrix4& toCanvas, Vector2 point, Vector2& local) {
    // Only the flat part of the matrix counts: its axes are (a, c) and (b, d), its origin is m[12]
    // and m[13].
    const float a = toCanvas.m[0], b = toCanvas.m[4], c = toCanvas.m[1], d = toCanvas.m[5];
    const float area = a * d - b * c;
    // Zero when both axes fall on one line: there is no inverse then, and the division below must
    // not happen.
    if (area == 0) return false;
    const Vector2 from{point.x - toCanvas.m[12], point.y - toCanvas.m[13]};
    // With axes (2, 0) and (0, 4) and origin (10, 20), the point (14, 32) gives from (4, 12), area
    // 8 and local (2, 3).
    local = {(d * from.x - b * from.y) / area, (a * from.y - c * from.x) / area};
    return true;
}

// Asks the live filters on the graphic's object and on its parents up to the root; a single
// refusal is enough.
bool AllFiltersAgree(const Graphic& graphic, Vector2 screenPoint, Camera* camera) {
    for (const SceneObject* at = &graphic.Object(); at; at = at->Parent())
        for (std::size_t i = 0; i < at->ComponentCount(); ++i) {
            Component& component = at->ComponentAt(i);
            auto* filter = ComponentClass::Cast<HitFilter>(&component);
            if (filter && component.IsLive() && !filter->IsRaycastLocationValid(screenPoint, camera))
                return false;
        }
    return true;
}

}  // namespace

bool CanvasContent::CanBeHit() {
    // The owners are part of the list, so a marked list is made anew before they are asked.
    if (isStructureMarked_) ListAll();
    for (const Owner& owner : owners_)
        if (const HitTester* tester = owner.tester.Get(); tester && tester->IsLive()) return true;
    return false;
}

// Masks nest: the point must lie on a visible spot of each shape, from the innermost outwards. A
// shape whose graphic is gone or shows its edge lets nothing through; an index of -1 means no mask
// and passes at once.
bool CanvasContent::IsShapeHit(int index, Vector2 point) const {
    for (; index >= 0; index = shapes_[static_cast<std::size_t>(index)].parent) {
        const Shape& shape = shapes_[static_cast<std::size_t>(index)];
        Graphic* graphic = shape.graphic.Get();
        Vector2 local;
        if (!graphic || !ToLocal(nodes_[static_cast<std::size_t>(shape.node)].toCanvas, point, local))
            return false;
        if (!graphic->Rect().LocalRect().Contains(local) || !graphic->IsVisibleAt(local)) return false;
    }
    return true;
}

// Turns the screen point into one point on the canvas's plane and tests the list against it from
// the end, since later graphics lie over earlier ones. The filters come last, after the stored
// places and areas have ruled out what they can.
void CanvasContent::CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits, const Canvas* only) {
    UpdatePlaces();
    Camera* const camera = canvas_.EventCamera();
    if (camera && !camera->PixelRect().Contains(screenPoint)) return;
    const RectTransform& rect = *canvas_.Transform().TryRect();
    Vector3 world;
    if (!ScreenToWorld(rect, screenPoint, camera, world)) return;
    const Vector2 point = canvas_.Transform().PointToLocal(world).XY();

    for (std::size_t i = elements_.size(); i-- > 0;) {
        // Filters are the game's code: one may ask for hits itself, and so have the list made anew.
        if (i >= elements_.size()) continue;
        const Element& element = elements_[i];
        Graphic& graphic = *element.graphic;
        if (element.step != Clip::Step::Draw || !graphic.IsPointerTarget() || element.owner < 0) continue;
        const Owner& owner = owners_[static_cast<std::size_t>(element.owner)];
        const HitTester* tester = owner.tester.Get();
        if (!tester || !tester->IsLive() || (only && owner.canvas != only)) continue;

        const Matrix4& toCanvas = nodes_[static_cast<std::size_t>(element.node)].toCanvas;
        Vector2 local;
        if (!ToLocal(toCanvas, point, local) || !graphic.Rect().LocalRect().Contains(local)) continue;
        // The graphic's z axis points against that of the canvas, as after half a turn about y.
        const bool isReversed = toCanvas.m[10] < 0;
        if (isReversed && tester->IgnoresReversed()) continue;
        if (element.cut >= 0 && !cuts_[static_cast<std::size_t>(element.cut)].area.Contains(point)) continue;
        if (!IsShapeHit(element.shape, point)) continue;
        // Asked afresh for each hit, which is why SetBlocksPointer has no canvas to mark.
        if (!CanvasGroup::Above(graphic.Object()).blocksPointer) continue;
        if (!graphic.Raycast(screenPoint, camera) || !AllFiltersAgree(graphic, screenPoint, camera)) continue;

        PointerHit hit;
        hit.object = graphic.Object();
        hit.graphic = graphic;
        hit.camera = camera;
        hit.distance = camera ? camera->WorldToScreen(world).z : 0;
        // The place in the list, greater for what lies further up. Distance and world position are
        // the same for all hits of one call and cannot order them.
        hit.depth = static_cast<std::int32_t>(i);
        hit.sortingLayer = canvas_.SortingLayer();
        hit.sortingOrder = canvas_.SortingOrder();
        hit.worldPosition = world;
        hit.index = static_cast<std::int32_t>(hits.size());
        hits.push_back(hit);
    }
}

void HitTester::OnLiveChanged(bool) {
    // From now on somebody wants to hear of pointers.
    World().Module<PointerEvents>();
    MarkCanvasOf(Object());
}

void HitTester::CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) const {
    // The content only appends, so hits of an earlier call have to go here.
    hits.clear();
    const auto* canvas = TryGet<Canvas>();
    if (!canvas) return;
    // An inner canvas that draws in place is listed by the one above it.
    const Canvas* item = canvas;
    while (!item->IsItem()) item = item->Object().Parent()->TryGetAbove<Canvas>();
    // The list may hold graphics of several canvases; passing our own keeps the others out.
    item->content_->CollectHits(screenPoint, hits, canvas);
}

}  // namespace engine
