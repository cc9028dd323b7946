#pragma once

#include <functional>
#include "engine/base/ref.h"
#include "field/grid/input/input_helper.h"

namespace game {

// On a touch screen a tap pins a tooltip in place of hovering.
struct MobileTooltipInteraction {
    static bool Enabled() { return InputHelper::IsTouchInUse(); }
    // UNBUILT: must say whether a tap has pinned this target's tooltip.
    static bool IsPinned(const Tracked* /*target*/) { return false; }
    // UNBUILT: pin the target's tooltip, or dismiss it when it is pinned already. True when it is pinned now.
    static bool Toggle(Tracked* /*target*/, std::function<void()> /*dismiss*/) { return false; }
    // UNBUILT: dismiss the pinned tooltip and forget the gesture.
    static void CancelGesture() {}
    // UNBUILT: must unpin what is pinned.
    static void Dismiss() {}
};

}  // namespace game
