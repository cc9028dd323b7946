#pragma once

namespace engine {

struct PointerEvent;

// A component hears of the pointer when it also derives from one of these. Press, click, drag and wheel go to
// the nearest object at or above the hit that has a handler of that kind; enter and exit reach all ancestors.
//
// Code may call the handlers too, without an event: check for null before reading it.

class PointerEnterHandler {
public:
    virtual void OnPointerEnter(PointerEvent* event) = 0;

protected:
    ~PointerEnterHandler() = default;
};
class PointerExitHandler {
public:
    virtual void OnPointerExit(PointerEvent* event) = 0;

protected:
    ~PointerExitHandler() = default;
};
class PointerDownHandler {
public:
    virtual void OnPointerDown(PointerEvent* event) = 0;

protected:
    ~PointerDownHandler() = default;
};
class PointerUpHandler {
public:
    virtual void OnPointerUp(PointerEvent* event) = 0;

protected:
    ~PointerUpHandler() = default;
};
class PointerClickHandler {
public:
    virtual void OnPointerClick(PointerEvent* event) = 0;

protected:
    ~PointerClickHandler() = default;
};
class BeginDragHandler {
public:
    virtual void OnBeginDrag(PointerEvent* event) = 0;

protected:
    ~BeginDragHandler() = default;
};
// Who drags must handle this; begin and end alone receive nothing.
class DragHandler {
public:
    virtual void OnDrag(PointerEvent* event) = 0;

protected:
    ~DragHandler() = default;
};
class EndDragHandler {
public:
    virtual void OnEndDrag(PointerEvent* event) = 0;

protected:
    ~EndDragHandler() = default;
};
class ScrollHandler {
public:
    virtual void OnScroll(PointerEvent* event) = 0;

protected:
    ~ScrollHandler() = default;
};

class SelectHandler {
public:
    virtual void OnSelect() = 0;

protected:
    ~SelectHandler() = default;
};
class DeselectHandler {
public:
    virtual void OnDeselect() = 0;

protected:
    ~DeselectHandler() = default;
};
// Return, keypad Enter or Space went down while the object was selected.
class SubmitHandler {
public:
    virtual void OnSubmit() = 0;

protected:
    ~SubmitHandler() = default;
};

}  // namespace engine
