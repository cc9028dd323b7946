#pragma once

#include "engine/base/quaternion.h"
#include "engine/scene/object.h"

#include <memory>
#include <optional>

namespace engine {

// Where a copy goes. What is left out comes from the original.
struct Placement {
    // None: a root of the scene that new objects go to.
    SceneObject* parent = nullptr;
    // In the world, below a parent too. Without them the local pose is the original's.
    std::optional<Vector3> position;
    std::optional<Quaternion> rotation;
    // The copy's own switch.
    std::optional<bool> active;
};

// Copies a template or a live object with all below it. References between its parts lead into the copy,
// those to others stay. Its name gets "(Clone)" at the end. All created and enabled hooks run before the call
// returns, unless the copy is inactive or has an inactive parent.
SceneObject& Instantiate(const SceneObject& original, const Placement& placement = {});
inline SceneObject& Instantiate(const SceneObject& original, SceneObject& parent) {
    return Instantiate(original, Placement{.parent = &parent});
}
inline SceneObject& Instantiate(const SceneObject& original, Vector3 position,
                                const Quaternion& rotation = Quaternion::Identity(),
                                SceneObject* parent = nullptr) {
    return Instantiate(original, Placement{.parent = parent, .position = position, .rotation = rotation});
}

// Copies the component's whole object and gives the copy's component.
Component& InstantiateComponent(const Component& original, const Placement& placement);
template <class T>
requires std::is_base_of_v<Component, T> T& Instantiate(const T& original, const Placement& placement = {}) {
    return dynamic_cast<T&>(InstantiateComponent(original, placement));
}

// Copies under way, made a few in each frame. Poll it, or wait for it: `co_await Until([=] { return
// copies.IsDone(); })`.
class BackgroundCopies {
public:
    bool IsDone() const;
    // Makes the rest at once.
    void Finish();
    // Destroys what is made already. Afterwards it is done and empty.
    void Cancel();
    // All of them, once done; those destroyed meanwhile test as none.
    const std::vector<Ref<SceneObject>>& Objects() const;

private:
    friend class BackgroundCopier;
    struct State;
    std::shared_ptr<State> state_;
};

// Makes `count` copies below `parent` without holding up a frame. Their hooks run when all are there.
BackgroundCopies InstantiateInBackground(const SceneObject& original, int count, SceneObject& parent);

}  // namespace engine
