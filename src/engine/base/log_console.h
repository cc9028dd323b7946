#pragma once

namespace engine {

// Whether plain messages go to the console too, as they do at first. Warnings and failures always do, and the
// log file gets everything.
void ShowAllOnConsole(bool isShown);

// From now on warnings wait, and those that did are forgotten: a test's are worth reading only once it fails.
void HoldWarnings();
// Prints each that waits once, with how often it came; later ones wait on. So does a failure that is logged.
void ShowHeldWarnings();

}  // namespace engine
