#pragma once

#include <string>

namespace engine {

// A random id (version 4): 32 lower-case digits, or 36 characters with hyphens.
std::string NewGuid();
std::string NewGuidWithHyphens();

}  // namespace engine
