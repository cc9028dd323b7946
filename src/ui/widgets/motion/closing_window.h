#pragma once

#include "core/prelude.h"

namespace game {

// A window that is shrinking away lets clicks through to what lies beneath it. Only a double click that has
// closed it ends there: nobody means what he hasn't seen yet.
namespace closing_window {

void LetClicksThrough(SceneObject& ground, SceneObject& content);
// Before it opens again.
void TakeClicks(SceneObject& ground, SceneObject& content);

}  // namespace closing_window

}  // namespace game
