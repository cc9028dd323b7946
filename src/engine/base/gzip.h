#pragma once

#include "engine/base/bytes.h"

namespace engine {

Bytes CompressGzip(ByteSpan bytes);
// Damaged data is an I/O error, and so is more than `maxSize` bytes: a small text from outside can unfold to
// gigabytes.
Bytes DecompressGzip(ByteSpan bytes, std::size_t maxSize = std::size_t{64} << 20);

}  // namespace engine
