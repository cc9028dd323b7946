#pragma once

namespace engine {

// Whether plain messages go to the console too, as they do at first. Warnings and failures always do, and the
// log file gets everything.
void ShowAllOnConsole(bool isShown);

}  // namespace engine
