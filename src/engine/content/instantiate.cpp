/*
 * Copies object trees so that their hooks see them complete: a copy is created dormant, filled
 * from the original, placed, and only then woken. Instantiate does this in one call. In the
 * background, a State shared by the caller's handle and the world's BackgroundCopier collects
 * dormant copies over several frames, and Complete wakes them together.
 */
#include "engine/content/instantiate.h"

#include "engine/content/tree_copy.h"
#include "engine/scene/world.h"

namespace engine {
namespace {

SceneObject& CopyDormant(const SceneObject& original, const Placement& placement) {
    // The parent's world comes first, as the copy must live where its parent does. An original
    // without a world falls back to the current one.
    World& world = placement.parent      ? placement.parent->World()
                   : original.TryWorld() ? original.World()
                                         : World::Current();
    SceneObject& copy = world.CreateDormant(original.Name() + "(Clone)", placement.parent);
    const TreeCopy fill(original, copy);
    // Placement follows the fill, which brings the original's own pose; set earlier, it would be
    // overwritten.
    if (placement.position) copy.Transform().SetPosition(*placement.position);
    if (placement.rotation) copy.Transform().SetRotation(*placement.rotation);
    if (placement.active) copy.SetActive(*placement.active);
    return copy;
}

}  // namespace

SceneObject& Instantiate(const SceneObject& original, const Placement& placement) {
    SceneObject& copy = CopyDormant(original, placement);
    copy.World().Wake(copy);
    return copy;
}

Component& InstantiateComponent(const Component& original, const Placement& placement) {
    const SceneObject& object = original.Object();
    // The copy has its components in the same order, so the original's index finds the
    // counterpart.
    std::size_t index = 0;
    while (&object.ComponentAt(index) != &original) ++index;
    SceneObject& copy = CopyDormant(object, placement);
    // Looked up before any hook can add or remove others.
    Component& component = copy.ComponentAt(index);
    copy.World().Wake(copy);
    return component;
}

// ---- in the background

struct BackgroundCopies::State {
    Ref<SceneObject> original;
    Ref<SceneObject> parent;
    int count = 0;
    bool isDone = false;
    std::vector<Ref<SceneObject>> objects;

    void MakeOne() {
        // Without original or parent there is nothing left to do.
        if (!original || !parent || static_cast<int>(objects.size()) == count) return Complete();
        // The last copy completes the work in the same call, so Finish can loop on IsDone without
        // an extra round.
        objects.emplace_back(CopyDormant(*original, {.parent = parent.Get()}));
        if (static_cast<int>(objects.size()) == count) Complete();
    }
    void Complete() {
        // Set before the hooks run, so that one that asks finds the copies done and listed.
        isDone = true;
        // Goes through a copy of the list, because a hook may call Cancel, which empties the real
        // one.
        for (const Ref<SceneObject>& object : std::vector(objects))
            if (object) object->World().Wake(*object);
    }
};

// Works on all copies of a world that are under way, within a small share of each frame.
class BackgroundCopier {
public:
    explicit BackgroundCopier(World& world) {
        world.AddToFrame(FramePlace::Begin, 0, [this, &world] { Work(world.Clock()); });
    }
    BackgroundCopies Start(const SceneObject& original, int count, SceneObject& parent) {
        BackgroundCopies copies;
        copies.state_ = std::make_shared<BackgroundCopies::State>();
        copies.state_->original = const_cast<SceneObject&>(original);
        copies.state_->parent = parent;
        copies.state_->count = count;
        // MakeOne waits for the size to equal the count, which a negative count would never allow.
        // Work drops the finished entry from the queue.
        if (count <= 0) copies.state_->isDone = true;
        waiting_.push_back(copies.state_);
        return copies;
    }

private:
    static constexpr double kBudgetSeconds = 0.001;

    // At least one copy a frame, or a slow machine would never get anywhere.
    void Work(const FrameClock& clock) {
        const double end = clock.RealTime() + kBudgetSeconds;
        while (!waiting_.empty()) {
            // Holds the state itself and not a reference into waiting_, because a hook run by
            // MakeOne may start more copies and make the vector move its elements.
            const std::shared_ptr<BackgroundCopies::State> first = waiting_.front();
            if (!first->isDone) first->MakeOne();
            if (first->isDone) std::erase(waiting_, first);
            if (clock.RealTime() >= end) return;
        }
    }
    std::vector<std::shared_ptr<BackgroundCopies::State>> waiting_;
};

bool BackgroundCopies::IsDone() const {
    // A handle that was never started counts as done, so waiting for it ends at once.
    return !state_ || state_->isDone;
}

void BackgroundCopies::Finish() {
    while (!IsDone()) state_->MakeOne();
}

void BackgroundCopies::Cancel() {
    if (!state_) return;
    state_->isDone = true;
    // The list is emptied first, so whatever DestroyNow sets off no longer finds these objects
    // here. Copies that were complete and awake are destroyed as well.
    for (const Ref<SceneObject>& object : std::exchange(state_->objects, {}))
        if (object) object->World().DestroyNow(*object);
}

const std::vector<Ref<SceneObject>>& BackgroundCopies::Objects() const {
    // Static, because a reference to it is returned.
    static const std::vector<Ref<SceneObject>> none;
    return state_ && state_->isDone ? state_->objects : none;
}

BackgroundCopies InstantiateInBackground(const SceneObject& original, int count, SceneObject& parent) {
    return parent.World().Module<BackgroundCopier>().Start(original, count, parent);
}

}  // namespace engine
