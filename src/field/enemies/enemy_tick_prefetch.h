#pragma once

#include "core/prelude.h"
#include "engine/base/ref.h"

#include <span>

namespace game {

class EnemyBase;

// Enough to keep the memory busy, and few enough that what was fetched is still near when its turn comes.
constexpr std::size_t kEnemiesPerPrefetch = 32;

// Brings what the fixed ticks of these enemies will read into the cache, and changes nothing. An enemy is a
// dozen objects that point to each other: in a large crowd, a tick that follows the pointers by itself does
// little but wait.
void PrefetchEnemyTicks(std::span<const Ref<EnemyBase>> enemies);

}  // namespace game
