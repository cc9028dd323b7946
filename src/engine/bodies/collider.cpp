/*
 * Turns the forms of the collider types into convex shapes and answers questions about them in
 * world space. A collider enters and leaves the world's Bodies as it goes live or off, and reports
 * changed properties there through NoteChange. The questions fetch placed shapes from
 * Bodies::ShapesNow and combine the answers for each shape; a collider that is nowhere yields an
 * empty list, for which each question has its own result. MakeShapes does the opposite work, from
 * the fields to shapes under a given placement.
 */
#include "engine/bodies/collider.h"

#include "engine/base/log.h"
#include "engine/base/scratch_list.h"
#include "engine/bodies/bodies.h"
#include "engine/registry/register.h"

#include <algorithm>
#include <limits>

namespace engine {

void Collider::OnLiveChanged(bool isLive) {
    Bodies& bodies = World().Module<Bodies>();
    if (isLive)
        bodies.Join(*this);
    else
        bodies.Leave(*this);
}

void Collider::NoteChange() {
    // While it is off, the changed field alone is enough, as nothing in the world stands for it.
    if (IsLive()) World().Module<Bodies>().NoteChange(*this);
}

engine::Bounds Collider::Bounds() const {
    const Vector3 position = Transform().Position();
    ScratchList<ConvexShape> shapes;
    // Nowhere, or without shapes, it is a box of no size at the object's position.
    if (!Bodies::ShapesNow(*this, *shapes) || shapes->empty()) return {position, {}};
    Rect box = BoxAround(shapes[0]);
    for (const ConvexShape& shape : shapes) {
        const Rect other = BoxAround(shape);
        box = Rect::FromMinMax({std::min(box.x, other.x), std::min(box.y, other.y)},
                               {std::max(box.XMax(), other.XMax()), std::max(box.YMax(), other.YMax())});
    }
    // The second part is half the size: a form 4 wide gives 2. Flat in z, at the object's depth.
    return {{box.Center(), position.z}, {box.Size() / 2, 0}};
}

bool Collider::Contains(Vector2 point) const {
    ScratchList<ConvexShape> shapes;
    Bodies::ShapesNow(*this, *shapes);
    return std::any_of(shapes.begin(), shapes.end(),
                       [point](const ConvexShape& shape) { return engine::Contains(shape, point); });
}

Vector2 Collider::ClosestPoint(Vector2 point) const {
    ScratchList<ConvexShape> shapes;
    Bodies::ShapesNow(*this, *shapes);
    // Remains the answer when there are no shapes. Otherwise the first finite distance beats
    // infinity, and of equally near shapes the earlier one wins.
    Vector2 best = Transform().Position().XY();
    float bestDistance = std::numeric_limits<float>::infinity();
    for (const ConvexShape& shape : shapes) {
        const Vector2 near = engine::ClosestPoint(shape, point);
        if (const float distance = Distance(near, point); distance < bestDistance) {
            best = near;
            bestDistance = distance;
        }
    }
    return best;
}

float Collider::DistanceTo(const Collider& other) const {
    ScratchList<ConvexShape> mine, theirs;
    Bodies::ShapesNow(*this, *mine);
    Bodies::ShapesNow(other, *theirs);
    // Stays infinite when either list is empty, which makes Overlaps false for a collider that is
    // nowhere.
    float distance = std::numeric_limits<float>::infinity();
    for (const ConvexShape& a : mine)
        for (const ConvexShape& b : theirs) distance = std::min(distance, DistanceBetween(a, b));
    return distance;
}

void BoxCollider::MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const {
    const Vector2 half = size_ / 2, at = Offset();
    // Each corner is placed by itself, so turned and mirrored parents show in the form. Under a
    // plain placement, size {2, 1} with offset {1, 0} runs from {0, -0.5} to {2, 0.5}.
    const Vector2 corners[] = {placement.Point(at - half), placement.Point({at.x + half.x, at.y - half.y}),
                               placement.Point(at + half), placement.Point({at.x - half.x, at.y + half.y})};
    AppendPolygon(corners, shapes);
}

void CircleCollider::MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const {
    // A radius of 0.5 under scales 2 and 3 becomes 1.5. When nothing above zero is left, there is
    // no shape at all.
    const float radius = radius_ * std::max(placement.x.Length(), placement.y.Length());
    if (radius > 0) shapes.push_back(ConvexShape::Disc(placement.Point(Offset()), radius));
}

void PolygonCollider::MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const {
    ScratchList<Vector2> corners;
    for (const Vector2 point : points_) corners->push_back(placement.Point(point + Offset()));
    // The flag is touched only after a failure, so an outline at fault is reported once, however
    // often the shapes are built, until SetPoints clears it.
    if (!AppendPolygon(*corners, shapes) && !std::exchange(wasReported_, true))
        LogWarning("The outline of the polygon collider crosses itself.", Name());
}

void EdgeCollider::MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const {
    // Three points give two edges, and fewer than two give none. Points that fall together once
    // placed are skipped, since an edge needs a length.
    for (std::size_t i = 1; i < points_.size(); ++i) {
        const Vector2 from = placement.Point(points_[i - 1] + Offset()),
                      to = placement.Point(points_[i] + Offset());
        if (!Approximately(from, to)) shapes.push_back(ConvexShape::Edge(from, to));
    }
}

// The properties go through their setters, so that a written value reaches NoteChange. The contact
// layers are a plain field, because they are read anew at each contact and aren't built into the
// fixtures.
REGISTER_TYPE(Collider)
    .Property("isTrigger", &Collider::IsTrigger, &Collider::SetTrigger)
    .Property("offset", &Collider::Offset, &Collider::SetOffset)
    .Property("friction", &Collider::Friction, &Collider::SetFriction)
    .Property("bounciness", &Collider::Bounciness, &Collider::SetBounciness)
    .Field("contactLayers", &Collider::contactLayers);
REGISTER_TYPE(BoxCollider).Base<Collider>().Property("size", &BoxCollider::Size, &BoxCollider::SetSize);
REGISTER_TYPE(CircleCollider)
    .Base<Collider>()
    .Property("radius", &CircleCollider::Radius, &CircleCollider::SetRadius);
REGISTER_TYPE(PolygonCollider)
    .Base<Collider>()
    .Property("points", &PolygonCollider::Points, &PolygonCollider::SetPoints);
REGISTER_TYPE(EdgeCollider)
    .Base<Collider>()
    .Property("points", &EdgeCollider::Points, &EdgeCollider::SetPoints);

}  // namespace engine
