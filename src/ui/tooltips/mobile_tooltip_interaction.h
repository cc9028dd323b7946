#pragma once

#include "core/vocabulary/level_state.h"
#include "engine/base/ref.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <functional>
#include <optional>

namespace engine {
struct PointerEvent;
}

namespace game {

// A finger cannot hover, so a tap pins one tooltip, and the next touch anywhere or a window that opens takes
// it down.
class MobileTooltipInteraction : public Component {
public:
    // Before a tap of the same frame is handled.
    static constexpr int kOrder = -2000;

    static bool Enabled();
    static bool IsPinned(const Tracked* target);
    // While a tap on the target is handled, and before `Toggle`: whether its touch has taken the tooltip
    // down.
    static bool IsSecondTap(const Tracked* target);
    // For a tap on the target. True when the caller must now show its tooltip, which `onDismiss` will hide.
    static bool Toggle(Tracked* target, std::function<void()> onDismiss);
    // For a click on something that explains itself while the mouse is over it: a finger's click shows the
    // hint and pins it, or takes it down. That of a mouse does nothing, nor the end of a drag.
    static void HandleClick(Tracked& target, const PointerEvent* click, const std::function<void()>& show,
                            std::function<void()> hide);
    static void Dismiss();
    static void BeginGesture();
    static void CancelGesture();

    void OnUpdate() override;

private:
    Vector2 pressPosition;
    std::optional<LevelState> phase;
    bool isWindowOpen = false;
};

}  // namespace game
