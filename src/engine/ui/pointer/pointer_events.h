#pragma once

#include "engine/scene/world.h"
#include "engine/ui/pointer/pointer_event.h"

#include <memory>
#include <vector>

namespace engine {

class Input;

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

    // Everything under a point, topmost first: overlay canvases, then those of the cameras from the last
    // drawn to the first, then colliders. Replaces `hits`.
    void CollectHits(Vector2 screenPoint, std::vector<PointerHit>& hits);
    // Whether a graphic lies under the pointer: the mouse, or a finger by its id.
    bool IsOverInterface(int pointerId = PointerEvent::kMouseLeft) const;
    bool IsOverInterface(Vector2 screenPoint);
    // How long this one's press has lasted: see Input::HeldSeconds.
    double HeldSeconds(int pointerId) const;
    // How long the player has been able to see what is under the pointer. A frame that hung counts as a short
    // one.
    double SecondsToLook() const { return secondsToLook_; }
    void SetColliderTargets(ColliderTargets* targets) { colliders_ = targets; }

    // ---- the selected object
    // Enter and Space press it, unless it was a click that selected it.
    SceneObject* Selected() const;
    // Null clears it.
    void Select(SceneObject* object);
    // Whoever was just pressed knows what is selected, and needs no look to be told.
    bool IsSelectedByPress() const { return isSelectedByPress_; }
    // It was switched off: no more selected, and hovered anew when it comes back under the pointer.
    void Forget(SceneObject& object);

    // A drag begins after this many pixels.
    float dragThreshold = 10;
    // No finger holds still. Where a drag would cost it a click, as on the rows of a list, it begins only
    // after this share of the screen's shorter side.
    float touchDragShare = 0.025f;

private:
    struct Pointer {
        PointerEvent event;
        // Innermost first.
        std::vector<Ref<SceneObject>> hovered;
        // Who takes the click, from the press on.
        Ref<SceneObject> clickable;
        // Who is dragged once the pointer has gone far enough.
        Ref<SceneObject> draggable;
        bool isSeen = false;
        double heldSeconds = 0;
        // The press before: what would have taken its click, where and when.
        Ref<SceneObject> lastClickable;
        Vector2 lastPress;
        double lastPressAt = -1;
    };
    void Update();
    void UpdateMouse(const Input& input);
    void LetGoOfMouse();
    void UpdateTouches(const Input& input);
    Pointer& PointerFor(int id, PointerButton button);
    void Reach(Pointer& pointer, Vector2 position);
    void Move(Pointer& pointer, Vector2 position);
    void FindHit(Pointer& pointer);
    void Hover(Pointer& pointer, SceneObject* object);
    void Press(Pointer& pointer);
    // Whether that has come here since the press before, which this one follows at once.
    bool HasJustCome(const Pointer& pointer, const SceneObject* clickable);
    void Release(Pointer& pointer);
    float DragThreshold(const PointerEvent& event) const;
    void Drag(Pointer& pointer);
    void Submit(const Input& input);
    void Choose(SceneObject* object, bool isByPress);

    template <class Handler>
    SceneObject* HandlerAbove(SceneObject* object) const;
    template <class Handler>
    bool Send(const Ref<SceneObject>& object, PointerEvent* event);

    World& world_;
    ColliderTargets* colliders_ = nullptr;
    std::vector<std::unique_ptr<Pointer>> pointers_;
    std::vector<PointerHit> hits_;
    std::vector<Ref<SceneObject>> line_, leaving_, entering_;
    double secondsToLook_ = 0;
    Ref<SceneObject> selected_;
    bool isSelectedByPress_ = false;
    // A finger was the last to move: the mouse, which may be no more than its shadow, hovers nothing.
    bool isMouseAsleep_ = false;
    Vector2 mousePosition_;
};

}  // namespace engine
