/*
 * Copies a tree in two passes. The first makes objects and components, copies their fields and
 * notes each original beside its copy in pairs_; the second turns references within the tree
 * towards the copies. They can't be one pass, because a field may refer to an object further on
 * that has no copy yet. CopyOf answers from the same pairs, also for callers after construction.
 */
#include "engine/content/tree_copy.h"

#include "engine/registry/type_info.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace {

void CopyPose(const Transform& from, Transform& to) {
    to.SetLocalPosition(from.LocalPosition());
    to.SetLocalRotation(from.LocalRotation());
    to.SetLocalScale(from.LocalScale());
    // The cast serves only to ask; nothing is written to the original. A plain transform leaves
    // the target as it is.
    if (const RectTransform* rect = const_cast<Transform&>(from).TryRect())
        to.MakeRect().SetAll(rect->AnchorMin(), rect->AnchorMax(), rect->Pivot(), rect->AnchoredPosition(),
                             rect->SizeDelta());
}

}  // namespace

TreeCopy::TreeCopy(const SceneObject& original, SceneObject& copy) {
    CopyObject(original, copy);
    RemapReferences();
}

void TreeCopy::CopyObject(const SceneObject& original, SceneObject& copy) {
    copy.SetActive(original.IsActiveSelf());
    copy.SetLayer(original.Layer());
    copy.SetTag(original.Tag());
    CopyPose(original.Transform(), copy.Transform());
    pairs_.push_back({const_cast<SceneObject*>(&original), &copy});
    CopyComponents(original, copy);
    // Components before children, parents before children: hooks go in the order of making.
    for (int i = 0; i < original.ChildCount(); ++i) {
        const SceneObject& child = original.Child(i);
        CopyObject(child, copy.AddChild(child.Name()));
    }
}

void TreeCopy::CopyComponents(const SceneObject& original, SceneObject& copy) {
    for (std::size_t i = 0; i < original.ComponentCount(); ++i) {
        Component& source = original.ComponentAt(i);
        Component& target = copy.AttachComponent(source.Class());
        target.SetEnabled(source.IsEnabled());
        pairs_.push_back({&source, &target});
        // A class without fields in files need not be registered.
        const TypeInfo* type = TypeInfo::TryFind(source.Class());
        if (!type) continue;
        void* to = type->From(target);
        // References still point into the original here. RemapReferences visits just the
        // components noted in the next line.
        type->CopyFields(to, type->From(source));
        if (type->HoldsReferences()) withReferences_.push_back({type, to});
    }
}

void TreeCopy::RemapReferences() {
    const auto map = [this](Tracked* original) { return CopyOf(original); };
    for (const Copied& copied : withReferences_)
        for (const FieldInfo& field : copied.type->Fields()) field.Remap(copied.component, map);
}

Tracked* TreeCopy::CopyOf(Tracked* original) const {
    // Transforms have no pairs of their own and are found through their object. An object that
    // comes back unchanged lies outside the tree, so its transform stays too.
    if (const auto* transform = dynamic_cast<Transform*>(original)) {
        Tracked* object = &transform->Object();
        Tracked* copy = CopyOf(object);
        return copy == object ? original : &static_cast<SceneObject*>(copy)->Transform();
    }
    const auto precedes = [](const Pair& a, const Pair& b) { return a.original < b.original; };
    // The exchange yields the old flag, so the sort runs once. No pair may be added afterwards, or
    // the binary search would miss it.
    if (!std::exchange(isSorted_, true)) std::sort(pairs_.begin(), pairs_.end(), precedes);
    const auto found = std::lower_bound(pairs_.begin(), pairs_.end(), Pair{original, nullptr}, precedes);
    // The search may stop at a neighbour, hence the comparison. Null equals no noted original and
    // so comes back as null.
    return found != pairs_.end() && found->original == original ? found->copy : original;
}

}  // namespace engine
