#include "core/hooks/game_moments.h"

namespace game {

Event<bool> GameMoments::handbookSwitched, GameMoments::unlockerListSwitched;

}  // namespace game
