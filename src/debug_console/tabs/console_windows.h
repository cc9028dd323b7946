#pragma once

#include "debug_console/console/console_state.h"

namespace game::console {

inline constexpr std::string_view kMainWindowTitle = "❄ Game Manager", kInspectorTitle = "❄ Item Inspector";

// The window with the eight tabs, and the inspector beside it.
void DrawConsoleWindows(ConsoleState& state);

}  // namespace game::console
