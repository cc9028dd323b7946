/*
 * Works on siblings, children and interface rectangles. The four operations on children share
 * ForEveryChild, whose backward walk stays valid while children vanish. The two rectangle setters
 * change the layout reference and then compensate, so they read the old state before they write.
 */
#include "core/helpers/transform_extensions.h"

#include "core/helpers/expanded_class.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"

namespace game {

Transform* TransformExtensions::GetSibling(Transform& transform, int index) {
    Transform* parent = transform.Parent();
    // May be negative or too large; the range check below has to come before Child.
    const int place = transform.Object().SiblingIndex() + index;
    return parent && ExpandedClass::IsValidIndexFor(place, parent->ChildCount()) ? &parent->Child(place)
                                                                                 : nullptr;
}

void TransformExtensions::Reset(Transform& transform) {
    transform.SetPosition({});
    transform.SetLocalRotation(Quaternion::Identity());
    transform.SetLocalScale({1, 1, 1});
}

void TransformExtensions::DestroyChildren(Transform& parent) {
    ForEveryChild(parent, [](Transform& child) { child.Object().World().Destroy(child.Object()); });
}
void TransformExtensions::DestroyChildrenImmediate(Transform& parent) {
    ForEveryChild(parent, [](Transform& child) { child.Object().World().DestroyNow(child.Object()); });
}
void TransformExtensions::EnableChildren(Transform& parent) {
    ForEveryChild(parent, [](Transform& child) { child.Object().SetActive(true); });
}
void TransformExtensions::DisableChildren(Transform& parent) {
    ForEveryChild(parent, [](Transform& child) { child.Object().SetActive(false); });
}

void TransformExtensions::SetPivotWithoutChangingPosition(RectTransform& rectangle, Vector2 newPivot) {
    // Needs the old pivot, so it comes before SetPivot. Going from (0, 0) to (0, 1) at size (80,
    // 40) shifts the pivot point by (0, 40), and the anchored position must follow by as much.
    const Vector2 moved = (newPivot - rectangle.Pivot()) * rectangle.Size();
    rectangle.SetPivot(newPivot);
    rectangle.SetAnchoredPosition(rectangle.AnchoredPosition() + moved);
}

void TransformExtensions::SetAnchorsWithoutChangingPosition(RectTransform& rectangle, Vector2 newAnchorMin,
                                                            Vector2 newAnchorMax) {
    Transform& owner = rectangle.Owner();
    if (!owner.Parent() || !owner.Parent()->TryRect()) return;
    // Position and size depend on the anchors, so both are saved before SetAnchors and put back
    // after it.
    const Vector3 position = owner.Position();
    const Vector2 size = rectangle.Size();
    rectangle.SetAnchors(newAnchorMin, newAnchorMax);
    owner.SetPosition(position);
    rectangle.SetWidth(size.x);
    rectangle.SetHeight(size.y);
}

}  // namespace game
