#pragma once

#include "engine/scene/component.h"
#include "engine/ui/pointer/pointer_handlers.h"

#include <functional>
#include <vector>

namespace engine {

enum class PointerEventKind {
    Enter,
    Exit,
    Down,
    Up,
    Click,
    BeginDrag,
    Drag,
    EndDrag,
    Scroll,
    Select,
    Deselect,
    Submit
};
constexpr int kPointerEventKindCount = 12;

// Pointer callbacks that are added at run time. It handles only the kinds that have callbacks: all others go
// on to the objects above.
class EventTrigger : public Component {
public:
    using Callback = std::function<void(PointerEvent*)>;

    void Add(PointerEventKind kind, Callback callback);
    bool Handles(PointerEventKind kind) const { return !callbacks_[static_cast<std::size_t>(kind)].empty(); }
    void Run(PointerEventKind kind, PointerEvent* event);

private:
    std::vector<Callback> callbacks_[kPointerEventKindCount];
};

}  // namespace engine
