#pragma once

namespace game {

// From now on the mouse of the test driver is a finger: it hovers over nothing, its clicks are taps, and a
// unit that it drags is aimed by the copy above it. The other mouse buttons and the wheel stay those of a
// mouse.
void PlayByFinger(bool isOn);

}  // namespace game
