#pragma once

namespace engine {

// Some launchers start a program with its standard streams closed. Their numbers would go to the next files
// that are opened, and a warning for the terminal would be written into the connection to the display. Call
// it first of all.
void OpenStandardStreams();

}  // namespace engine
