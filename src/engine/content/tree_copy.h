#pragma once

#include "engine/scene/object.h"

#include <utility>
#include <vector>

namespace engine {

// Copies object trees, from templates or live objects, into a template or a world. No hook runs: the copy
// must be dormant or a template's.
class TreeCopy {
public:
    // Fills the empty object `copy` with all that `original` has but its name: switches, pose, components,
    // children.
    TreeCopy(const SceneObject& original, SceneObject& copy);

    // From an object, transform or component of the original to the copy's; what lies outside stays itself.
    Tracked* CopyOf(Tracked* original) const;

private:
    void CopyObject(const SceneObject& original, SceneObject& copy);
    void CopyComponents(const SceneObject& original, SceneObject& copy);
    void RemapReferences();

    struct Pair {
        Tracked* original;
        Tracked* copy;
    };
    // Sorted by the original's address on the first question.
    mutable std::vector<Pair> pairs_;
    mutable bool isSorted_ = false;
    struct Copied {
        const class TypeInfo* type;
        void* component;
    };
    std::vector<Copied> withReferences_;
};

}  // namespace engine
