#pragma once

#include "core/prelude.h"
#include "engine/scene/object.h"

#include <ranges>

namespace game {

// What the game often does with a transform, its children and its siblings, and with interface rectangles.
class TransformExtensions {
public:
    // Null for a target that is missing or destroyed.
    template <class T>
    static T* OrNull(const Ref<T>& object) {
        return object.Get();
    }

    // The direct children in their order, looked up one by one.
    static auto Children(Transform& parent) {
        return std::views::iota(0, parent.ChildCount()) |
               std::views::transform([&parent](int index) -> Transform& { return parent.Child(index); });
    }
    // The sibling `index` places further on; null outside the row, and for a root.
    static Transform* GetSibling(Transform& transform, int index);
    // World position, local rotation and local scale.
    static void Reset(Transform& transform);

    // From the last to the first: the action may destroy or move the child.
    template <class Action>
    static void ForEveryChild(Transform& parent, Action&& action) {
        for (int i = parent.ChildCount() - 1; i >= 0; --i) action(parent.Child(i));
    }
    // At the end of the frame.
    static void DestroyChildren(Transform& parent);
    static void DestroyChildrenImmediate(Transform& parent);
    static void EnableChildren(Transform& parent);
    static void DisableChildren(Transform& parent);

    static void SetPivotWithoutChangingPosition(RectTransform& rectangle, Vector2 newPivot);
    // Nothing under a parent that is no interface rectangle.
    static void SetAnchorsWithoutChangingPosition(RectTransform& rectangle, Vector2 newAnchorMin,
                                                  Vector2 newAnchorMax);
};

class SceneObjectExtension {
public:
    template <class T>
    static T& GetOrAddComponent(SceneObject& object) {
        return object.GetOrAdd<T>();
    }
    template <class T>
    static T& GetOrAddComponent(Component& component) {
        return component.Object().GetOrAdd<T>();
    }
};

}  // namespace game
