/*
 * Finds the object that lies behind an open window by testing points near the screen corners, and
 * uses it to check that Escape closes the window. The same corner test runs before and after the
 * key press, so both answers rest on what would take a click there.
 */
#include "testing/play_windows.h"

#include "engine/base/format.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/pointer/pointer_events.h"
#include "engine/window/screen.h"
#include "run/loop/transition_manager.h"

namespace game {

SceneObject* TryFindWindowGround(GameDriver& game) {
    // The dark between two scenes takes clicks, too.
    if (TransitionManager::Instance()->IsTransition()) return nullptr;
    constexpr float kFromEdge = 3;
    const Vector2 size = game.World().Module<Screen>().Size();
    SceneObject* ground = nullptr;
    std::vector<PointerHit> hits;
    for (const float x : {kFromEdge, size.x - kFromEdge})
        for (const float y : {kFromEdge, size.y - kFromEdge}) {
            game.World().Module<PointerEvents>().CollectHits({x, y}, hits);
            SceneObject* top = hits.empty() ? nullptr : hits.front().object.Get();
            // The four corners must agree on one topmost object with a rect. A corner with no hit,
            // or with something else on top, means that no window is open.
            if (!top || !top->Transform().TryRect() || (ground && ground != top)) return nullptr;
            ground = top;
        }
    return ground;
}

bool TryCloseByEscape(GameDriver& game) {
    const SceneObject* ground = TryFindWindowGround(game);
    if (!ground) return false;
    // Copied before the key press, as the object may be gone when the message needs its path.
    const std::string window = ground->Path();
    game.PressKey(key::kEscape);
    game.Run(1);
    if (const SceneObject* left = TryFindWindowGround(game))
        ThrowInvalidOperation(
            Format("Escape doesn't close the window with '{0}', and '{1}' is open then. Has it a place in "
                   "ui/widgets/windows/open_window.h?",
                   window, left->Path()));
    return true;
}

}  // namespace game
