/*
 * Flattens the object tree below a canvas into arrays of nodes, fades, cuts, shapes, owners and
 * elements, which point to one another by index. Parents are stored before their children, so one
 * forward pass can carry places, alpha and cut areas down the tree. Update first relists if the
 * structure is marked, then refreshes places and cuts, then fades, and last the elements, which
 * read the results of the others. UpdateItem joins the boxes of the elements into world bounds and
 * enters the canvas in the drawing list, so it relies on boxes that Update has made. Counters and
 * marks keep unchanged parts from being worked out again.
 */
#include "engine/ui/canvas/canvas_content.h"

#include "engine/base/event.h"
#include "engine/render/camera.h"
#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/graphic.h"

#include <utility>

namespace engine {

// Where the walk through the tree stands.
struct CanvasContent::Branch {
    Transform* transform = nullptr;
    // Points into the stack of the running recursion, so a branch is of no use once its ListBelow
    // call has returned.
    Branch* above = nullptr;
    // An index of -1 means none, or for the node not made yet. Fade 0 is the entry that ListAll
    // puts in first.
    int node = -1, fade = 0, cut = -1, shape = -1, owner = -1;
    std::uint8_t maskLevel = 0;
    const Graphic* graphic = nullptr;
};

CanvasContent::~CanvasContent() = default;

// ---- the list

void CanvasContent::ListAll() {
    isStructureMarked_ = false;
    // New entries have no place, tint or box yet, so everything derived from them is due as well.
    arePlacesMarked_ = areTrianglesMarked_ = areBoundsMarked_ = true;
    nodes_.clear();
    fades_.clear();
    cuts_.clear();
    shapes_.clear();
    owners_.clear();
    elements_.clear();
    // The lists stay empty then, and UpdateItem takes the canvas out of the drawing list.
    if (!canvas_.IsLive()) return;
    // The first is what all groups above the canvas make of it.
    fades_.push_back({nullptr, -1, 1});
    ListBelow(canvas_.Object(), {});
}

// Only transforms that lead to a graphic are kept: whoever ends them ends the graphic too, and that marks the
// list.
int CanvasContent::NodeOf(Branch& branch) {
    if (branch.node < 0) {
        // The parent must be made before the index is taken, because the call adds to nodes_. This
        // also gives each parent a smaller index than its child, on which PlaceNodes relies.
        const int parent = branch.above ? NodeOf(*branch.above) : -1;
        branch.node = static_cast<int>(nodes_.size());
        nodes_.push_back({.transform = branch.transform,
                          .parent = parent,
                          .carrier = branch.above ? branch.above->graphic : nullptr});
    }
    return branch.node;
}

void CanvasContent::ListBelow(SceneObject& object, Branch outer) {
    if (!object.IsActive()) return;
    Branch here = outer;
    here.transform = &object.Transform();
    // Null for the canvas itself, whose node thereby has no parent and becomes the origin of all
    // places.
    here.above = outer.transform ? &outer : nullptr;
    here.node = -1;
    const auto* graphicHere = object.TryGet<Graphic>();
    here.graphic = graphicHere && graphicHere->IsLive() ? graphicHere : nullptr;

    if (auto* canvas = object.TryGet<Canvas>()) {
        // Returning here leaves out the whole subtree: one that is not live draws nothing, and one
        // that overrides sorting lists its graphics itself.
        if (canvas != &canvas_ && (!canvas->IsLive() || canvas->OverridesSorting())) return;
        here.owner = static_cast<int>(owners_.size());
        owners_.push_back({canvas, object.TryGet<HitTester>()});
    }
    if (auto* group = object.TryGet<CanvasGroup>(); group && group->IsEnabled()) {
        // A parent of -1 starts the product of alphas anew at 1, so the groups above no longer
        // count.
        fades_.push_back({group, group->IgnoresParents() ? -1 : here.fade, 1});
        here.fade = static_cast<int>(fades_.size()) - 1;
    }

    const auto* shape = object.TryGet<ImageMask>();
    Graphic* shapeGraphic = shape && shape->IsLive() ? object.TryGet<Graphic>() : nullptr;
    if (shapeGraphic && !shapeGraphic->IsLive()) shapeGraphic = nullptr;
    const auto list = [&](Graphic& graphic, Clip::Step step) {
        graphic.listedIn_ = Ref<Canvas>(canvas_);
        Element element{
            .graphic = &graphic, .node = NodeOf(here), .fade = here.fade, .owner = here.owner, .step = step};
        // Graphics that are not maskable keep the defaults of the element and escape every cut and
        // shape above them.
        if (graphic.IsMaskable()) {
            element.cut = here.cut;
            element.shape = here.shape;
            element.maskLevel = here.maskLevel;
        }
        elements_.push_back(element);
    };
    if (shapeGraphic) {
        // Listed before the level rises, and its counterpart after the level has fallen again. For
        // an outermost mask the begin and end have level 0 and what lies between has level 1.
        list(*shapeGraphic, Clip::Step::BeginMask);
        shapes_.push_back({shapeGraphic, NodeOf(here), here.shape});
        here.shape = static_cast<int>(shapes_.size()) - 1;
        ++here.maskLevel;
    }
    // An object may carry several graphics. The one that gives the mask its shape is drawn as a
    // picture too only if the mask shows its image.
    for (std::size_t i = 0; i < object.ComponentCount(); ++i)
        if (auto* graphic = ComponentClass::Cast<Graphic>(&object.ComponentAt(i));
            graphic && graphic->IsLive())
            if (graphic != shapeGraphic || shape->ShowsImage()) list(*graphic, Clip::Step::Draw);

    // Comes after the object's own graphics, so a RectMask cuts its children but not the object it
    // sits on.
    if (auto* mask = object.TryGet<RectMask>(); mask && mask->IsLive()) {
        cuts_.push_back({mask, NodeOf(here), here.cut, {}, {}});
        here.cut = static_cast<int>(cuts_.size()) - 1;
    }
    // The branch is passed by value, so what one child adds does not reach its siblings.
    for (int i = 0; i < object.ChildCount(); ++i) ListBelow(object.Child(i), here);
    if (shapeGraphic) {
        // Level and shape go back to the outer ones first, so that the end of the mask is listed
        // under the same conditions as its beginning.
        --here.maskLevel;
        here.shape = shapes_[static_cast<std::size_t>(here.shape)].parent;
        list(*shapeGraphic, Clip::Step::EndMask);
    }
}

// ---- places and meshes

void CanvasContent::UpdatePlaces() {
    if (isStructureMarked_) ListAll();
    // A changed parent makes the list useless, so it is made anew and placed again. The fresh list
    // was built from the present parents, which is why the second result is not looked at.
    if (!PlaceNodes()) {
        ListAll();
        PlaceNodes();
    }
    UpdateCuts();
    // Cleared only now, since both PlaceNodes and UpdateCuts read it.
    arePlacesMarked_ = false;
}

void CanvasContent::Update() {
    UpdatePlaces();
    UpdateFades();
    UpdateElements();
}

// False when a transform has another parent than it was listed with.
bool CanvasContent::PlaceNodes() {
    // Subtracting the moves of the canvas keeps a moving canvas from touching its nodes: if it
    // goes from 3 to 4 and a child from 5 to 6, the difference stays 2.
    const std::uint32_t canvasMoves = canvas_.Transform().MoveCount();
    for (std::size_t i = 0; i < nodes_.size(); ++i) {
        Node& node = nodes_[i];
        if (node.parent < 0) {
            node.toCanvas = {};
            node.isMoved = false;
            continue;
        }
        const Node& parent = nodes_[static_cast<std::size_t>(node.parent)];
        // A move of anything above counts for all below it, so equal differences mean an equal place.
        const std::uint32_t moves = node.transform->MoveCount() - canvasMoves;
        const Vector2 shift = node.carrier ? node.carrier->contentShift_ : Vector2{};
        // A moved parent forces all nodes below it, and since it comes earlier in the array its
        // flag is already up to date.
        node.isMoved = parent.isMoved || moves != node.moves || shift != node.shift || arePlacesMarked_;
        if (!node.isMoved) continue;
        const Transform& transform = *node.transform;
        if (&transform.Object().Parent()->Transform() != parent.transform) return false;
        node.moves = moves;
        // Elements compare this count with the one they saw last, so each of several graphics on
        // one node notices the move for itself.
        ++node.places;
        node.shift = shift;
        node.toCanvas =
            parent.toCanvas * Matrix4::FromTransform(transform.LocalPosition() + Vector3(shift),
                                                     transform.LocalRotation(), transform.LocalScale());
    }
    return true;
}

void CanvasContent::UpdateFades() {
    const SceneObject* above = canvas_.Object().Parent();
    // Groups above the canvas are not in the list, so their joint alpha is fetched anew each time
    // and enters here.
    if (above && !fades_.empty()) fades_.front().alpha = CanvasGroup::Above(*above).alpha;
    for (Fade& fade : fades_) {
        const CanvasGroup* group = fade.group.Get();
        // The first entry has no group and keeps the alpha set above.
        if (!group) continue;
        // Group 0.5 inside group 0.5 gives 0.25; the parent's product is ready because it has a
        // smaller index.
        fade.alpha =
            group->Alpha() * (fade.parent < 0 ? 1 : fades_[static_cast<std::size_t>(fade.parent)].alpha);
    }
}

void CanvasContent::UpdateCuts() {
    // After a new listing the areas are empty, so they must be built even if no corner seems to
    // differ.
    bool isChanged = arePlacesMarked_;
    for (Cut& cut : cuts_) {
        const RectMask* mask = cut.mask.Get();
        if (!mask) continue;
        const Rect rect = mask->LocalRect();
        const Matrix4& toCanvas = nodes_[static_cast<std::size_t>(cut.node)].toCanvas;
        // All four corners are kept, since a turned mask is no upright rectangle in the space of
        // the canvas.
        const std::array<Vector2, 4> corners{toCanvas.MultiplyPoint({rect.x, rect.y}).XY(),
                                             toCanvas.MultiplyPoint({rect.x, rect.YMax()}).XY(),
                                             toCanvas.MultiplyPoint({rect.XMax(), rect.YMax()}).XY(),
                                             toCanvas.MultiplyPoint({rect.XMax(), rect.y}).XY()};
        isChanged |= corners != cut.corners;
        cut.corners = corners;
    }
    if (!isChanged) return;
    areTrianglesMarked_ = true;
    // If one cut changes, all areas are rebuilt, because those inside it depend on it. Each starts
    // from the finished area of its parent and can only shrink.
    for (Cut& cut : cuts_) {
        if (cut.parent < 0)
            cut.area.Reset();
        else
            cut.area = cuts_[static_cast<std::size_t>(cut.parent)].area;
        cut.area.Intersect(cut.corners);
    }
}

void CanvasContent::UpdateElements() {
    for (std::size_t i = 0; i < elements_.size(); ++i) {
        // One graphic that fails leaves the others alone; it is drawn as far as it got.
        try {
            // Shares its counter with the outer loop. If element 3 throws, i is still 3, the outer
            // loop steps to 4 and the rest goes on.
            for (; i < elements_.size(); ++i) UpdateElement(elements_[i]);
        } catch (...) {
            LogListenerFailure(std::current_exception());
        }
    }
}

void CanvasContent::UpdateElement(Element& element) {
    Graphic& graphic = *element.graphic;
    const Node& node = nodes_[static_cast<std::size_t>(element.node)];
    // Stores the new count and tells in the same step whether it differs from the last one seen.
    const bool isMoved = std::exchange(element.places, node.places) != node.places;
    // Whole pixels depend on the place.
    if (isMoved && canvas_.IsPixelPerfect()) graphic.MarkMesh();
    const GraphicMesh& mesh = graphic.Mesh();

    Color tint = graphic.Tint();
    tint.a *= fades_[static_cast<std::size_t>(element.fade)].alpha;
    // A change of colour or alpha needs new triangles but leaves the box as it is, so it is
    // checked before the early return.
    if (tint != element.tint) areTrianglesMarked_ = true;
    element.tint = tint;

    if (!isMoved && element.meshCount == graphic.meshCount_) return;
    element.meshCount = graphic.meshCount_;
    areTrianglesMarked_ = areBoundsMarked_ = true;
    if (mesh.Vertices().empty()) {
        element.box = {};
        return;
    }
    Vector2 low{1e30f, 1e30f}, high{-1e30f, -1e30f};
    const auto include = [&](Vector2 local) {
        const Vector2 point = node.toCanvas.MultiplyPoint(local).XY();
        low = {std::fmin(low.x, point.x), std::fmin(low.y, point.y)};
        high = {std::fmax(high.x, point.x), std::fmax(high.y, point.y)};
    };
    // The box is first found in the graphic's own space, so only four points go through the
    // matrix, however many vertices there are. For a turned graphic the result may be larger than
    // needed, but it holds every vertex.
    Vector2 least = mesh.Vertices()[0].position.XY(), most = least;
    for (const Vertex& vertex : mesh.Vertices()) {
        least = {std::min(least.x, vertex.position.x), std::min(least.y, vertex.position.y)};
        most = {std::max(most.x, vertex.position.x), std::max(most.y, vertex.position.y)};
    }
    // Under a rotation any of the four corners can become the outermost one, so two opposite ones
    // would not do.
    include(least);
    include(most);
    include({least.x, most.y});
    include({most.x, least.y});
    element.box = Rect::FromMinMax(low, high);
}

// ---- the cameras' lists

void CanvasContent::UpdateItem() {
    Canvas& root = canvas_.Root();
    // An inner canvas with a list of its own also needs a live outermost canvas, from which it
    // takes mode and camera.
    const bool isVisible = canvas_.IsLive() && (&root == &canvas_ || root.IsLive());
    if (!isVisible || elements_.empty()) return item_.Leave();
    item_.sortingLayer = canvas_.SortingLayer();
    item_.order = canvas_.SortingOrder();
    // World canvases go to all cameras, even if one is set for events. The last branch also takes
    // camera mode without a camera.
    if (root.Mode() == CanvasMode::World) {
        item_.target = DrawTarget::Cameras;
    } else if (Camera* camera = root.EventCamera()) {
        item_.target = DrawTarget::OneCamera;
        item_.camera = camera;
    } else {
        item_.target = DrawTarget::Overlay;
    }
    const std::uint32_t moves = canvas_.Transform().MoveCount();
    // The boxes are in canvas space, so a move of the canvas changes the world bounds even when no
    // element has changed.
    if (areBoundsMarked_ || moves != seenCanvasMoves_) {
        areBoundsMarked_ = false;
        seenCanvasMoves_ = moves;
        Rect box = elements_.front().box;
        for (const Element& element : elements_)
            box = Rect::FromMinMax(
                {std::fmin(box.x, element.box.x), std::fmin(box.y, element.box.y)},
                {std::fmax(box.XMax(), element.box.XMax()), std::fmax(box.YMax(), element.box.YMax())});
        const Matrix4& toWorld = canvas_.Transform().LocalToWorld();
        const Vector3 corner = toWorld.MultiplyPoint(box.Min()), other = toWorld.MultiplyPoint(box.Max());
        const Vector3 third = toWorld.MultiplyPoint({box.x, box.YMax()}),
                      last = toWorld.MultiplyPoint({box.XMax(), box.y});
        Bounds bounds = Bounds::FromMinMax(corner, corner);
        for (const Vector3 point : {other, third, last})
            bounds = bounds.Including(Bounds::FromMinMax(point, point));
        // All of a canvas lies at the depth of its own place.
        bounds.center.z = canvas_.Transform().Position().z;
        item_.bounds = bounds;
    }
    // Reached also when the bounds were kept, since layer, order and target are read anew on each
    // call and their setters mark nothing.
    item_.Enter(canvas_.Object(), canvas_.InstanceId());
}

}  // namespace engine
