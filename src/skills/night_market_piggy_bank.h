#pragma once

#include "core/prelude.h"
#include "engine/scene/component.h"

namespace game {

// The night market's piggy bank, which stands on the board and can't be stored.
// UNBUILT: must grow in worth from round to round.
class NightMarketPiggyBank : public Component {};

}  // namespace game
