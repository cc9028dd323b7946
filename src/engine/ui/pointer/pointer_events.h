#pragma once

#include "engine/scene/world.h"
#include "engine/ui/pointer/pointer_event.h"

#include <memory>
#include <vector>

namespace engine {

class Canvas;

// Things in the world that the pointer can hit, behind all graphics. Bodies implement it.
class ColliderTargets {
public:
    // Appends the objects with a collider under the point, nearest first.
    virtual void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits) = 0;

protected:
    ~ColliderTargets() = default;
};

// Finds out what lies under each pointer and tells the handlers there, once a frame before the frame hooks:
// `world.Module<PointerEvents>()`. Also holds the one selected object.
class PointerEvents {
public:
    explicit PointerEvents(World& world);

    // Off: nobody is told anything, and what was pressed or hovered ends.
    void SetEnabled(bool isEnabled);
    bool IsEnabled() const { return isEnabled_; }

    // Everything under a point, topmost first: overlay canvases, then cameras from the last drawn to the first, then
    // colliders. Replaces `hits`.
    void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits);
    // Whether a graphic lies under the pointer: the mouse, or a finger by its id.
    bool IsOverInterface(int pointerId = PointerEvent::kMouseLeft) const;
    bool IsOverInterface(Vector2 screenPoint);
    void SetColliderTargets(ColliderTargets* targets) { colliders_ = targets; }

    // ---- the selected object
    SceneObject* Selected() const;
    // Null clears it.
    void Select(SceneObject* object);

    // A drag begins after this many pixels.
    float dragThreshold = 10;

private:
    struct Pointer {
        PointerEvent event;
        // Hovered objects, innermost first.
        std::vector<Ref<SceneObject>> hovered;
        bool isUsed = false;
    };
    void Update();
    void UpdateMouse();
    void UpdateFingers();
    Pointer& PointerFor(int id);
    void FindHit(Pointer& pointer, Vector2 position);
    void Hover(Pointer& pointer, SceneObject* object);
    void Press(Pointer& pointer);
    void Release(Pointer& pointer);
    void Drag(Pointer& pointer);
    void Scroll(Pointer& pointer);
    void Submit();
    void CheckSelected();
    void EndAll();

    World& world_;
    ColliderTargets* colliders_ = nullptr;
    bool isEnabled_ = true;
    std::vector<std::unique_ptr<Pointer>> pointers_;
    std::vector<PointerHit> hits_;
    std::vector<Canvas*> canvases_;
    std::vector<Ref<SceneObject>> above_;
    Ref<SceneObject> selected_;
    bool isSelecting_ = false;
};

}  // namespace engine
