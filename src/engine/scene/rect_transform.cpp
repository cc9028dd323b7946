/*
 * Turns anchors, pivot, anchored position and size delta into a size and a local position. The
 * setters all go through SetAll, which stores the values and calls Refresh; that writes the
 * transform, passes a new size or pivot down to child rectangles and then raises the events. A
 * position written to the transform itself takes the other way and is turned back into an anchored
 * position.
 */
#include "engine/scene/rect_transform.h"

#include "engine/scene/object.h"
#include "engine/scene/world.h"

namespace engine {

RectTransform::RectTransform(Transform& transform) : transform_(transform) {}

Vector2 RectTransform::ParentSize() const {
    const auto* parent = transform_.Parent();
    return parent && parent->TryRect() ? parent->TryRect()->size_ : Vector2{};
}

Vector2 RectTransform::ParentPivot() const {
    const auto* parent = transform_.Parent();
    return parent && parent->TryRect() ? parent->TryRect()->pivot_ : Vector2{};
}

// Where the anchored position counts from, in the parent's local units.
Vector2 RectTransform::AnchorPoint() const {
    // For anchors 0 and 1, pivot 0.25 and a parent 200 wide with pivot 0.5, the share is 0.25 and
    // the point (0.25 - 0.5) * 200 = -50.
    const Vector2 share = anchorMin_ + (anchorMax_ - anchorMin_) * pivot_;
    return (share - ParentPivot()) * ParentSize();
}

void RectTransform::TakeUpWrittenPosition() {
    // The reverse of the sum in Refresh. Size and pivot stay, so children needn't be refreshed.
    anchoredPosition_ = transform_.LocalPosition().XY() - AnchorPoint();
    changed.RaiseLogged();
}

void RectTransform::Refresh(bool hasNewPivot) {
    const Vector2 size = sizeDelta_ + (anchorMax_ - anchorMin_) * ParentSize();
    const Vector2 position = AnchorPoint() + anchoredPosition_;
    transform_.WriteLocalPosition({position, transform_.LocalPosition().z});
    const bool isResized = size != size_;
    // Stored before the children are refreshed, since they read it through ParentSize.
    size_ = size;
    // They are measured from our pivot and size; where we lie is nothing to them.
    if (isResized || hasNewPivot)
        for (int i = 0; i < transform_.ChildCount(); ++i)
            if (RectTransform* child = transform_.Child(i).TryRect()) child->Refresh();
    // Events wait until the children are done, so listeners find the whole subtree laid out.
    if (isResized) {
        sizeChanged.RaiseLogged();
        if (World* world = transform_.Object().TryWorld())
            if (world->rectResized.HasListeners()) world->rectResized.RaiseLogged(transform_.Object());
    }
    changed.RaiseLogged();
}

void RectTransform::SetAll(Vector2 anchorMin, Vector2 anchorMax, Vector2 pivot, Vector2 anchoredPosition,
                           Vector2 sizeDelta) {
    // Equal values raise no event, which also ends the round when a listener sets the same values
    // again.
    if (anchorMin == anchorMin_ && anchorMax == anchorMax_ && pivot == pivot_ &&
        anchoredPosition == anchoredPosition_ && sizeDelta == sizeDelta_)
        return;
    const bool hasNewPivot = pivot != pivot_;
    anchorMin_ = anchorMin;
    anchorMax_ = anchorMax;
    pivot_ = pivot;
    anchoredPosition_ = anchoredPosition;
    sizeDelta_ = sizeDelta;
    Refresh(hasNewPivot);
}

void RectTransform::SetAnchorMin(Vector2 value) {
    SetAll(value, anchorMax_, pivot_, anchoredPosition_, sizeDelta_);
}
void RectTransform::SetAnchorMax(Vector2 value) {
    SetAll(anchorMin_, value, pivot_, anchoredPosition_, sizeDelta_);
}
void RectTransform::SetAnchors(Vector2 min, Vector2 max) {
    SetAll(min, max, pivot_, anchoredPosition_, sizeDelta_);
}
void RectTransform::SetPivot(Vector2 value) {
    SetAll(anchorMin_, anchorMax_, value, anchoredPosition_, sizeDelta_);
}
void RectTransform::SetAnchoredPosition(Vector2 value) {
    SetAll(anchorMin_, anchorMax_, pivot_, value, sizeDelta_);
}
void RectTransform::SetSizeDelta(Vector2 value) {
    SetAll(anchorMin_, anchorMax_, pivot_, anchoredPosition_, value);
}
void RectTransform::SetOffsets(Vector2 min, Vector2 max) {
    const Vector2 sizeDelta = max - min;
    // With anchors 0 and 1, pivot 0.5, min 10 and max -20, the size delta is -30 and the anchored
    // position 10 - 15 = -5. In a parent 200 wide the rectangle then spans 10 to 180.
    SetAll(anchorMin_, anchorMax_, pivot_, min + sizeDelta * pivot_, sizeDelta);
}

std::array<Vector3, 4> RectTransform::WorldCorners() const {
    const Rect rect = LocalRect();
    const Matrix4& matrix = transform_.LocalToWorld();
    return {matrix.MultiplyPoint({rect.x, rect.y}), matrix.MultiplyPoint({rect.x, rect.YMax()}),
            matrix.MultiplyPoint({rect.XMax(), rect.YMax()}), matrix.MultiplyPoint({rect.XMax(), rect.y})};
}

}  // namespace engine
