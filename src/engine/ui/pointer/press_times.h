#pragma once

namespace engine {

// Presses that follow each other so fast are a double click: the second one still means what the first has
// met. `Selectable` sees to that for all widgets.
inline constexpr double kDoubleClickSeconds = 0.4;

// Who hurries something on with clicks or keys hasn't read sooner what it ends with.
inline constexpr double kSecondsToRead = 1;

}  // namespace engine
