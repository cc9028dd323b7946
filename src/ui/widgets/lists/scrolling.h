#pragma once

#include "core/prelude.h"
#include "engine/ui/widgets/scroll_view.h"

namespace game {

// The handbook's scroll view: tips and hovers go away before anything moves beneath them.
class NoDragScrollRect : public ScrollView {
public:
    // Size, place and visibility of the bar, right now.
    void RefreshScrollbarImmediately();

    void OnScroll(PointerEvent* event) override;
    void OnBeginDrag(PointerEvent* event) override;
    void OnEndDrag(PointerEvent* event) override;
    void OnDrag(PointerEvent* event) override;
};

// Keeps a scrollbar that the view doesn't know in step with it.
class ScrollSync : public Component {
public:
    Ref<ScrollView> scrollRect;
    Ref<Scrollbar> customScrollbar;

    // After entries came or went.
    void RefreshScrollbarImmediately();

    void OnStart() override;
    void OnDestroy() override;

private:
    void OnScrollRectMoving(Vector2 position);
    void OnScrollbarMoving(float value);

    // What one side writes comes back from the other.
    bool _isUpdating = false;
};

}  // namespace game
