#pragma once

#include "engine/base/bytes.h"

#include <string>

namespace engine {

std::string EncodeBase64(ByteSpan bytes);
// White space is skipped; any other damage is a format error.
Bytes DecodeBase64(std::string_view text);

}  // namespace engine
