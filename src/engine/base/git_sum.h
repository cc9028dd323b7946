#pragma once

#include "engine/base/bytes.h"

#include <string>

namespace engine {

// The sum by which git knows a file with this content.
std::string GitSumHex(ByteSpan content);

}  // namespace engine
