#pragma once

#include "engine/base/event.h"
#include "engine/base/rect.h"

namespace engine {

class Transform;

// The rectangle of an interface element, laid out within its parent's rectangle: its pivot point lies at the
// parent's point lerp(anchorMin, anchorMax, pivot) plus the anchored position; its size is sizeDelta plus the
// anchors' share of the parent's size. Under a parent that is no rectangle the parent's size counts as 0.
class RectTransform {
public:
    explicit RectTransform(Transform& transform);

    Transform& Owner() const { return transform_; }

    Vector2 AnchorMin() const { return anchorMin_; }
    Vector2 AnchorMax() const { return anchorMax_; }
    Vector2 Pivot() const { return pivot_; }
    Vector2 AnchoredPosition() const { return anchoredPosition_; }
    Vector2 SizeDelta() const { return sizeDelta_; }
    // Anchored position and size delta stay: the rectangle moves.
    void SetAnchorMin(Vector2 value);
    void SetAnchorMax(Vector2 value);
    void SetAnchors(Vector2 min, Vector2 max);
    void SetPivot(Vector2 value);
    void SetAnchoredPosition(Vector2 value);
    void SetSizeDelta(Vector2 value);
    void SetAll(Vector2 anchorMin, Vector2 anchorMax, Vector2 pivot, Vector2 anchoredPosition,
                Vector2 sizeDelta);

    // Distance of the lower left corner from the lower left anchor, and of the upper right ones.
    void SetOffsets(Vector2 min, Vector2 max);

    Vector2 Size() const { return size_; }
    // Under the current anchors: changes the size delta.
    void SetWidth(float width) { SetSizeDelta({width - size_.x + sizeDelta_.x, sizeDelta_.y}); }
    void SetHeight(float height) { SetSizeDelta({sizeDelta_.x, height - size_.y + sizeDelta_.y}); }

    // Measured from the pivot, in local units.
    Rect LocalRect() const { return {-pivot_.x * size_.x, -pivot_.y * size_.y, size_.x, size_.y}; }
    // Bottom left, top left, top right, bottom right.
    std::array<Vector3, 4> WorldCorners() const;

    // Raised inside the call that changed the size.
    Event<> sizeChanged;
    // Raised inside the call that changed anything of the rectangle, its position included.
    Event<> changed;

private:
    friend class Transform;
    friend class SceneObject;

    Vector2 ParentSize() const;
    Vector2 ParentPivot() const;
    // Takes up new values, or a new parent size. Children follow when our size or pivot is another one.
    void Refresh(bool hasNewPivot = false);
    void TakeUpWrittenPosition();
    Vector2 AnchorPoint() const;

    Transform& transform_;
    Vector2 anchorMin_{0.5f, 0.5f}, anchorMax_{0.5f, 0.5f}, pivot_{0.5f, 0.5f};
    Vector2 anchoredPosition_, sizeDelta_{100, 100}, size_{100, 100};
};

}  // namespace engine
