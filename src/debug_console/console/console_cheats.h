#pragma once

#include "debug_console/console/console_state.h"

// What the switches do in each frame, whether a window is open or not.
namespace game::console {

inline constexpr std::int32_t LockedEnemyHugeHp = 200'000'000, kDummyHp = 9999, kLockedBaseHp = 999;

void HandleRuntimeLogic(ConsoleState& state);

void SetAllGameUiHidden(ConsoleState& state, bool isHidden);
void RestoreAllGameUi(ConsoleState& state);

}  // namespace game::console
