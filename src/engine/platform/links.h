#pragma once

#include <string>
#include <string_view>

namespace engine {

// Whether the text is a whole address beginning with http:// or https://. Nothing else ever leaves the game.
bool IsWebLink(std::string_view link);

// Shows the page in the system's browser and returns at once. A link that isn't one, and a browser that can't
// be started, are logged; false when it is known at once.
bool OpenLink(const std::string& link);

// The program that is given the link as its only argument; "xdg-open" at first.
void SetLinkProgram(std::string program);

}  // namespace engine
