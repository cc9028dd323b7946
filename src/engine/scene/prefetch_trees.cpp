#include "engine/scene/prefetch_trees.h"

#include "engine/base/prefetch.h"
#include "engine/base/scratch_list.h"
#include "engine/scene/object.h"

namespace engine {

void PrefetchTrees(std::span<const SceneObject* const> roots) {
    const ScratchList<const SceneObject*> level, below;
    level->assign(roots.begin(), roots.end());
    while (!level->empty()) {
        // A loop of its own, in which no branch waits for what is read.
        for (const SceneObject* object : level) {
            Prefetch(&object->Transform());
            Touch(object->Transform().LocalPosition().x);
            Touch(object->ChildCount());
        }
        for (const SceneObject* object : level)
            for (int i = 0; i < object->ChildCount(); ++i) below->push_back(&object->Child(i));
        level->swap(*below);
        below->clear();
    }
}

}  // namespace engine
