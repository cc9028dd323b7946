#pragma once

#include "engine/base/ref.h"
#include "engine/ui/layout/layout_source.h"

#include <vector>

namespace engine {

class SceneObject;
class World;

// Which layouts are out of date, and their rebuilding: `world.Module<Layouts>()`. Changed texts, sprites,
// active flags, children and layout values mark the groups above them by themselves.
class Layouts {
public:
    explicit Layouts(World& world);

    // The outermost group that the object's size matters to is rebuilt before the next drawing.
    void Mark(SceneObject& object);
    // Rebuilds this rectangle and all below it, inside the call, also while it is inactive. Groups above stay
    // as they are.
    static void RebuildNow(SceneObject& root);
    // Rebuilds all that is marked.
    void RebuildMarked();
    bool HasMarked() const { return !marked_.empty(); }

    // What an object asks of the group above it; without a say it is 0. The preferred size is at least the
    // minimum.
    static LayoutSizes SizesOf(const SceneObject& object, LayoutAxis axis);
    static float MinSize(const SceneObject& object, LayoutAxis axis) { return SizesOf(object, axis).min; }
    static float PreferredSize(const SceneObject& object, LayoutAxis axis) {
        return SizesOf(object, axis).preferred;
    }

private:
    // Outermost first, so that inner ones find their final room.
    struct Due {
        Ref<SceneObject> root;
        int depth;
    };
    std::vector<Due> marked_, spare_;
    Receiver receiver_;
};

// For components that may sit on a template or a world that has ended: marks when there is somebody to tell.
void MarkLayoutOf(SceneObject& object);

}  // namespace engine
