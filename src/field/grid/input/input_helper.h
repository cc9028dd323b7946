#pragma once

#include "core/prelude.h"
#include "engine/input/input.h"
#include "engine/ui/pointer/pointer_event.h"

#include <vector>

namespace game {

// The one pointer that the game reads: the first finger that doesn't begin on a control of the interface, or
// the mouse while no finger is down. Positions are pixels of the screen.
class InputHelper {
public:
    static bool GetInputDown();
    static bool GetInput();
    static bool GetInputUp();
    // True when nobody let go, but the system took the finger or the mouse away: the window has lost the
    // focus. GetInputUp is true as well.
    static bool WasInputTaken();
    static Vector3 InputPosition();
    // How long the press has lasted, still to be asked when it ends: see Input::HeldSeconds.
    static float HeldSeconds();

    // −1 when no finger is followed.
    static std::int32_t ActiveFingerId() { return _activeFingerId; }
    static bool TryGetActiveTouch(Touch& touch);
    // True on a phone, and wherever a finger is down.
    static bool IsTouchInUse();
    // The pixels that a finger may wander on a screen of this size and still count as resting.
    static float TouchSlop(Vector2 screenSize);
    // Buttons, sliders and the like, usable or not, and whatever can be dragged.
    static bool IsPointerOverInteractableUI(Vector2 screenPosition);

    // Once a frame, by InputConfig alone.
    static void UpdateState();
    // Forgets the finger and the last position, as at the start of the process.
    static void Reset();

private:
    static void BeginTouch();
    static void ReleaseTouch(bool isTaken);

    static inline std::int32_t _activeFingerId = -1;
    static inline bool _activeFingerDown = false, _activeFingerUp = false, _activeFingerTaken = false;
    static inline Vector3 _lastInputPosition;
    static inline double _fingerHeldSeconds = 0;
    static std::vector<PointerHit> _uiRaycastResults;
};

}  // namespace game
