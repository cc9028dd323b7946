#pragma once

#include <cstdint>

namespace game {

// So many colliders make a piece of parallel work. Waking other threads takes as long as some hundred
// colliders do, and where other programs are busy they come late: an ordinary late wave stays on one thread.
constexpr std::int32_t kCollidersPerPiece = 2048;

}  // namespace game
